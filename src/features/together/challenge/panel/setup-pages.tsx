/*
 * Covers what a new challenge needs before its first step: topic, task, people and mode. The first
 * page is a hub that sums up the draft and leads to the others; the second one edits the texts and
 * the optional example. Both write straight into the draft of the session, so going back and forth
 * loses nothing and no page has to hand over a result. Once the draft is locked the pages can
 * still be opened, but their inputs are disabled.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { CHALLENGE_DESCRIPTION_LIMIT, CHALLENGE_TITLE_LIMIT } from '@/model/activities/challenge/packet';
import { activityLooks } from '../../frame/looks/activity-looks';
import { ChallengeButton } from '../look/button';
import { useChallengeLook, useUnits } from '../look/challenge-look';
import { Face } from '../look/face';
import { ChallengeField } from '../look/field';
import { Glyph } from '../look/glyph';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRow, SetupIcon } from '../look/row';
import { Words } from '../look/words';
import { OwnMedium } from '../media/own-medium';
import { pickStep } from '../session/own-step';
import { peopleLine } from './counts';
import { GoneNote, SessionPage, type SessionProps } from './session-page';

/**
 * The texts are kept in Russian and double as keys for `t`, so they have to be translated where
 * they are drawn. The radio rows follow this order. `modeOf` has no fallback: a mode missing here
 * would give `undefined` in spite of its type.
 */
const modes = [
  { mode: 'ordered', title: 'По очереди', rule: 'Каждый добавляет один шаг.' },
  { mode: 'free', title: 'В любом порядке', rule: 'Участники отвечают, когда готовы.' },
] as const;

/** How a mode is called, and what it asks of people; both in Russian. */
export const modeOf = (wanted: string) => modes.find(({ mode }) => mode === wanted)!;

/**
 * The rest is only counted: seven people show four faces and +3.
 */
const SHOWN_PEOPLE = 4;

/** What a new challenge needs before its first step. */
export function ConfigPage({ session }: SessionProps) {
  const { name, isLocked, nameOf, photoOf, open } = session;
  const { form, edit } = session.draft;
  const { id, setup } = useChallengeLook();
  const unit = useUnits();
  const { people, title, description, mode } = form;
  // The main button leads to the first thing that is missing: the texts, then the people, then the
  // step. Texts of spaces alone count as missing. Fewer than two people means nobody but the user,
  // who is in the list from the start. So a title with an empty task opens 'rule' even if people
  // are chosen. Label and page are chosen together, and `as const` keeps the page names narrow
  // enough for `open`.
  const next =
    title.trim() && description.trim()
      ? people.length < 2
        ? ({ label: t('Выбрать участников'), page: 'order' } as const)
        : ({ label: t('К первому шагу'), page: 'first' } as const)
      : ({ label: t('Задать тему'), page: 'rule' } as const);
  // In the rows of the modes, the `part` of the row tells chosen from not chosen, whichever mode
  // it is, while the leading icon's `part` is the mode itself. Choosing a mode edits nothing else,
  // so the order of people survives a change to 'free' and back. Subtitles turn into `false` for a
  // look without hints.
  return (
    <SessionPage
      session={session}
      scene="config"
      title={t(activityLooks[id].name)}
      actions={[{ id: 'challenge-first-step', label: next.label, primary: true, onPress: () => open(next.page) }]}
    >
      <ChallengeRow
        id="challenge-rules"
        part="file"
        title={t(setup.rules)}
        subtitle={setup.hasHints && (description.trim() || t('Тема, задание и пример по желанию'))}
        leading={<SetupIcon part="file" />}
        onPress={() => open('rule')}
      />
      <ChallengeRow
        id="challenge-members"
        part="members"
        title={setup.isGroupNamed ? name : t('Участники')}
        subtitle={peopleLine(people.length)}
        leading={<SetupIcon part="members" />}
        onPress={() => open('order')}
      >
        {setup.hasFaces && people.length > 1 && (
          <View style={[styles.people, { gap: unit(2) }]}>
            {people.slice(0, SHOWN_PEOPLE).map(key => (
              <Face key={key} name={nameOf(key)} photo={photoOf(key)} size={16} />
            ))}
            {people.length > SHOWN_PEOPLE && <Words>{`+${people.length - SHOWN_PEOPLE}`}</Words>}
          </View>
        )}
      </ChallengeRow>
      <GoneNote session={session} />
      <Words accessibilityRole="header" size={9.4} bold>
        {t('Порядок шагов')}
      </Words>
      {modes.map(({ mode: each, title, rule }) => (
        <ChallengeRow
          key={each}
          id={`challenge-mode-${each}`}
          part={each === mode ? 'ordered' : 'free'}
          title={t(title)}
          subtitle={setup.hasHints && t(rule)}
          leading={<SetupIcon part={each} />}
          trailing={<SetupIcon isChosen={each === mode} />}
          choice="radio"
          isSelected={each === mode}
          disabled={isLocked}
          onPress={() => edit({ mode: each })}
        />
      ))}
    </SessionPage>
  );
}

/** What people are to do. */
export function RulePage({ session }: SessionProps) {
  // Each keystroke goes into the draft, which is why the done button only has to go back. It
  // doesn't check the texts either: the hub does that when it picks its next step.
  const { isLocked, back } = session;
  const { isBusy } = session.work;
  // The draft's media have separate slots: the example chosen here goes to 'example', and the
  // step's own photo or video stays in 'first'.
  const { form, media, edit } = session.draft;
  // The example waits for running work as well as for the lock, the text fields only for the lock.
  // A press on its row picks one from the gallery, also when there is one already. Calling `put`
  // with the slot's name alone empties it, and the button for removing goes away with it.
  return (
    <SessionPage
      session={session}
      scene="rule"
      title={t('Настройка челенджа')}
      actions={[{ id: 'challenge-rules-done', label: t('Готово'), primary: true, onPress: back }]}
    >
      <Words accessibilityRole="header" size={9.4} bold>
        {t('Тема челенджа')}
      </Words>
      <ChallengeField
        id="challenge-title"
        label={t('Тема челенджа')}
        example={t('Передай улыбку')}
        value={form.title}
        onChange={title => edit({ title })}
        maxLength={CHALLENGE_TITLE_LIMIT}
        disabled={isLocked}
      />
      <Words accessibilityRole="header" size={9.4} bold>
        {t('Что нужно сделать?')}
      </Words>
      <ChallengeField
        id="challenge-description"
        label={t('Что нужно сделать?')}
        example={t('Сними улыбку и передай следующему')}
        value={form.description}
        onChange={description => edit({ description })}
        maxLength={CHALLENGE_DESCRIPTION_LIMIT}
        isLong
        disabled={isLocked}
      />
      <ChallengeRow
        id="challenge-add-example"
        title={t('Пример · необязательно')}
        leading={
          media.example ? (
            <PhotoFrame size={[46, 32]}>
              <OwnMedium medium={media.example} isStill />
            </PhotoFrame>
          ) : (
            <Glyph name="photo" />
          )
        }
        disabled={isLocked || isBusy}
        onPress={() => void pickStep(session, 'gallery', 'example')}
      />
      {media.example && (
        <ChallengeButton
          id="challenge-remove-example"
          label={t('Убрать пример')}
          isSmall
          disabled={isLocked || isBusy}
          onPress={() => media.put('example')}
        />
      )}
    </SessionPage>
  );
}

const styles = StyleSheet.create({ people: { flexDirection: 'row', alignItems: 'center' } });
