/*
 * Lets the user choose who joins a challenge and, in the ordered mode, line the chosen ones up.
 * Both views work on one list, `people` in the draft's form, where the index of a key is that
 * person's place. The page itself holds only which view is open and the search text. Each change
 * hands `edit` a new array at once, so the done button has nothing left to save and just goes
 * back.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { ChallengeButton } from '../look/button';
import { useChallengeLook } from '../look/challenge-look';
import { Face } from '../look/face';
import { ChallengeField } from '../look/field';
import { Glyph } from '../look/glyph';
import { ChallengeRow } from '../look/row';
import { Words } from '../look/words';
import { SessionPage, type SessionProps } from './session-page';
import { AT_ONCE, usePaged } from './use-paged';

/** Who takes part, and in which order. The user is always the first. */
export function OrderPage({ session }: SessionProps) {
  const { isLocked, participants, own, back } = session;
  const { form, edit } = session.draft;
  const { people, mode } = form;
  // Counts only on the first render: a draft in the ordered mode with at least two people opens on
  // the order, any other on the check boxes. Later changes of the draft don't switch the view; the
  // row under the list does.
  const [isOrdering, setOrdering] = useState(people.length > 1 && mode === 'ordered');
  const [query, setQuery] = useState('');
  const wanted = query.trim().toLowerCase();
  // An empty search finds everyone, as every string includes the empty one. A name may match
  // anywhere, a key only from its beginning.
  const found = participants.filter(
    ({ name, publicKey }) => name.toLowerCase().includes(wanted) || publicKey.startsWith(wanted),
  );
  const { shown, pager } = usePaged(found, 'challenge-members');
  // The own key goes in front and is filtered out of the rest, so it can't appear twice: with A as
  // the user and participants B, A, C this gives A, B, C. Select all compares lengths only. When
  // they are equal it goes back to the user alone; otherwise this list replaces the whole choice,
  // its order included.
  const everybody = [own, ...participants.map(({ publicKey }) => publicKey).filter(key => key !== own)];
  // A key that is added goes to the end: from A, B, C, taking B out and choosing it again gives A,
  // C, B. The user can't be taken out, because the own row is disabled.
  const toggle = (key: string) =>
    edit({ people: people.includes(key) ? people.filter(each => each !== key) : [...people, key] });
  return (
    <SessionPage
      session={session}
      scene="order"
      title={t('Кто участвует?')}
      subtitle={t('Порядок шагов')}
      actions={[{ id: 'challenge-roster-done', label: t('Готово'), primary: true, onPress: back }]}
    >
      {!isOrdering && (
        <>
          <Words testID="challenge-participant-count" bold>{`${t('Кто участвует?')} · ${people.length}`}</Words>
          <ChallengeButton
            id="challenge-select-all"
            label={t('Все участники')}
            isSmall
            disabled={isLocked}
            onPress={() => edit({ people: people.length === everybody.length ? [own] : everybody })}
          />
          {participants.length > AT_ONCE && (
            <ChallengeField
              id="challenge-member-search"
              label={t('Поиск')}
              value={query}
              onChange={setQuery}
              maxLength={100}
            />
          )}
          {participants.length === 1 && (
            <Words centred>
              {t('Кроме вас, в чате пока никого нет. Челендж можно начать, когда кто-то присоединится.')}
            </Words>
          )}
          {shown.map(({ publicKey, name, photo }) => (
            <ChallengeRow
              key={publicKey}
              id={`challenge-member-${publicKey}`}
              title={name}
              leading={<Face name={name} photo={photo} size={18} />}
              choice="checkbox"
              isSelected={people.includes(publicKey)}
              disabled={isLocked || publicKey === own}
              onPress={() => toggle(publicKey)}
            />
          ))}
          {pager}
        </>
      )}
      {mode === 'ordered' && people.length > 1 && (
        <ChallengeRow
          id="challenge-edit-order"
          title={isOrdering ? t('По очереди') : `${t('Изменить')} · ${t('По очереди')}`}
          leading={<Glyph name="list" />}
          isCompact
          disabled={isLocked}
          onPress={() => setOrdering(!isOrdering)}
        />
      )}
      {isOrdering && <Order session={session} />}
    </SessionPage>
  );
}

/**
 * Place 0 shows a lock instead of arrows, and the up arrow of place 1 is disabled. Together they
 * keep the user first.
 */
function Order({ session }: SessionProps) {
  const { isLocked, nameOf, photoOf } = session;
  const { form, edit } = session.draft;
  const { people } = form;
  const { ink, muted } = useChallengeLook();
  const { shown, place: first, pager } = usePaged(people, 'challenge-order');
  // Copies the list with two places exchanged: from A, B, C, D, `swap(2, 1)` gives A, C, B, D.
  // Both places have to exist, as the `!` relies on it; the arrows disabled at either end see to
  // that.
  const swap = (place: number, other: number) =>
    edit({ people: people.map((key, at) => (at === place ? people[other]! : at === other ? people[place]! : key)) });
  return (
    <>
      {shown.map((key, at) => {
        // The place in the whole list, not on the page: if the page begins at 20, its second row
        // has place 21 and is titled 22. With `at` alone, `swap` would move other people than the
        // ones shown.
        const place = first + at;
        const name = nameOf(key);
        return (
          <ChallengeRow
            key={key}
            id={`challenge-order-${place}`}
            title={`${place + 1}. ${name}`}
            leading={<Face name={name} photo={photoOf(key)} size={18} />}
            trailing={
              place === 0 ? (
                <Glyph name="lock" size={9} colour={muted} />
              ) : (
                <View style={styles.arrows}>
                  <IconButton
                    testID={`challenge-up-${place}`}
                    icon="chatBottom"
                    color={ink}
                    label={t('Раньше в цепочке')}
                    disabled={isLocked || place === 1}
                    style={[styles.up, place === 1 && styles.faded]}
                    onPress={() => swap(place, place - 1)}
                  />
                  <IconButton
                    testID={`challenge-down-${place}`}
                    icon="chatBottom"
                    color={ink}
                    label={t('Позже в цепочке')}
                    disabled={isLocked || place === people.length - 1}
                    style={place === people.length - 1 && styles.faded}
                    onPress={() => swap(place, place + 1)}
                  />
                </View>
              )
            }
          />
        );
      })}
      {pager}
    </>
  );
}

/**
 * Both arrows share one icon; `up` turns it by half a circle so that they point opposite ways.
 */
const styles = StyleSheet.create({
  up: { transform: [{ rotate: '180deg' }] },
  faded: { opacity: 0.3 },
  arrows: { flexDirection: 'row' },
});
