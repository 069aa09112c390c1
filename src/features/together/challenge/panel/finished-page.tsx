/*
 * Presents a challenge that is over and offers to carry one of its steps into another group. The
 * look's `onward` picks the layout: 'steps' puts choosing a step first, 'groups' lists the
 * possible groups right here, and 'group' shows a single row for the chosen one. The selected step
 * and the target are read from the session, so what was picked on the other pages shows up here.
 * Answers that didn't count are listed beneath the selected step.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { canFinishChallenge } from '@/model/activities/challenge/turns';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { type ChallengeAction, ChallengeButton } from '../look/button';
import { useChallengeLook } from '../look/challenge-look';
import { GroupFace } from '../look/face';
import { Glyph } from '../look/glyph';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRow } from '../look/row';
import { Words } from '../look/words';
import { StepStill } from '../media/step-medium';
import { carryStep } from '../session/new-challenge';
import { finishEarly } from '../session/own-step';
import { Destinations } from './carry-pages';
import { answeredLine, peopleLine, stepLine } from './counts';
import { playFrom } from './play';
import { SessionPage, type SessionProps, type ThreadProps } from './session-page';

/** A challenge that has ended: its steps can be seen, and one of them can begin another one elsewhere. */
export function FinishedPage({ session, thread }: ThreadProps) {
  const { chat, own, playback, open, work, destination } = session;
  const { onward } = useChallengeLook();
  const choices = destination.targetsFrom(chat);
  // Undefined if nothing was chosen, or if the chosen group is no longer among the choices.
  const target = choices.find(({ id }) => id === destination.targetId);
  // With 'steps' there are two actions, and choosing a step is the primary one; otherwise
  // preparing the draft stands alone and is primary.
  const isByStep = onward === 'steps';
  const choose: ChallengeAction = {
    id: 'challenge-carry-choose-step',
    label: t('Выберите шаг'),
    primary: true,
    disabled: !playback.selected,
    onPress: () => open('select'),
  };
  const prepare: ChallengeAction = {
    id: 'challenge-continue',
    label: t('Подготовить черновик'),
    primary: !isByStep,
    disabled: !playback.selected || !choices.length,
    // A missing target doesn't disable the button as long as there are groups to choose from: the
    // press then leads to choosing one. With a target the draft is prepared straight away.
    onPress: () => (target ? void carryStep(session, target) : open('select', 'groups')),
  };
  // The button for finishing appears only while the thread has no completion and this person may
  // finish it. It calls finishEarly directly, without the page that asks first, and is disabled
  // while work is going on.
  return (
    <SessionPage
      session={session}
      scene="carry"
      title={t('Челендж завершён')}
      subtitle={answeredLine(thread)}
      actions={isByStep ? [choose, prepare] : [prepare]}
    >
      {isByStep && (
        <ChallengeRow
          id="challenge-finished-summary"
          title={thread.root.packet.title}
          subtitle={answeredLine(thread)}
          leading={<Glyph name="flag" />}
        />
      )}
      <SelectedStep session={session} thread={thread} />
      <LateSteps session={session} thread={thread} />
      {!thread.completion && canFinishChallenge(thread, own) && (
        <ChallengeButton
          id="challenge-retry-completion"
          label={t('Завершить')}
          primary
          disabled={work.isBusy}
          onPress={() => void finishEarly(session)}
        />
      )}
      {!isByStep && (
        <Words accessibilityRole="header" size={9.4} bold>
          {t('В другую группу')}
        </Words>
      )}
      {onward === 'groups' && <Destinations session={session} />}
      {onward === 'group' && choices.length > 0 && <Destination session={session} />}
      {!choices.length && <Words>{t('Выберите другой общий чат')}</Words>}
    </SessionPage>
  );
}

/** Answers that crossed with the end. A second one of the same person just stands in the chat. */
function LateSteps({ session: { chat, nameOf }, thread: { events, contributions } }: ThreadProps) {
  // Authors whose answers count are left out. If A and B have contributed and the events hold
  // entries of A, B and C, only C gets a row.
  const answered = new Set(contributions.map(stepAuthor));
  return events
    .filter(step => step.packet.kind === 'entry' && !answered.has(stepAuthor(step)))
    .map(step => (
      <ChallengeRow
        key={stepKey(step)}
        id="challenge-late-step"
        title={nameOf(stepAuthor(step))}
        subtitle={t('Шаг пришёл после завершения')}
        leading={
          <PhotoFrame size={[46, 34]}>
            <StepStill chat={chat} entry={step.entry} />
          </PhotoFrame>
        }
        trailing={false}
      />
    ));
}

function SelectedStep({ session, thread }: ThreadProps) {
  const { chat, playback, nameOf, open } = session;
  const { clip, selected } = playback;
  const { accent } = useChallengeLook();
  // Without a selected step the row is gone, and the actions of the page are disabled for the same
  // reason.
  if (!selected) return null;
  // Two ways on from here: the row opens the page for choosing another step, while the button
  // beside it plays from the selected one.
  return (
    <View style={styles.row}>
      <View style={styles.fill}>
        <ChallengeRow
          id="challenge-final-step"
          title={t('Выбранный шаг')}
          subtitle={`${nameOf(stepAuthor(selected))} · ${stepLine(clip, thread.contributions.length)}`}
          leading={
            <PhotoFrame size={[46, 34]}>
              <StepStill chat={chat} entry={selected.entry} />
            </PhotoFrame>
          }
          trailing={false}
          onPress={() => open('select')}
        />
      </View>
      <IconButton
        testID="challenge-play"
        icon="play"
        color={accent}
        label={t('Смотреть цепочку')}
        onPress={() => playFrom(session, clip, true)}
      />
    </View>
  );
}

/** The group that is chosen, and the way to the others. */
function Destination({ session: { chat, destination, open } }: SessionProps) {
  // The page shows this row only if there are groups to choose from, but none of them needs to be
  // chosen yet. In that case the row asks for a choice and has no subtitle.
  const target = destination.targetsFrom(chat).find(({ id }) => id === destination.targetId);
  return (
    <ChallengeRow
      id="challenge-carry-destination"
      title={target?.name ?? t('Выберите общий чат')}
      subtitle={target && peopleLine(target.participants.length)}
      leading={target ? <GroupFace name={target.name} photo={target.chat.summary?.photo} /> : <Glyph name="people" />}
      onPress={() => open('select', 'groups')}
    />
  );
}

/**
 * `minWidth: 0` lets the row shrink below the width of its content, so that a long name leaves
 * room for the play button.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center' },
  fill: { flex: 1, minWidth: 0 },
});
