/*
 * Lists the unopened letters as cards, each with a status worked out from the live session state.
 * A card opens its letter, and a long press starts the selection of opened ones.
 */
import { useRef } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { sharedTime } from '@/basics/shared-time';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { t } from '@/core/i18n/language';
import { useContact } from '@/model/contacts/use-account';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { EnvelopeActions } from '../../actions/envelope-actions';
import { useEnvelopeSeen } from '../../actions/seen-tracking';
import { useEnvelopeAppearance } from '../../look/appearance';
import { JointWaitingCard } from '../../look/joint/waiting-card';
import { useSupportMailboxMetrics } from '../../look/mailbox-sizes';
import { nameOf } from '../name-of';
import { togetherMailboxStatus } from './joint-status';
import type { JointMailbox } from './use-together-mailbox';

/** The letters that wait until both are there. */
export function WaitingLetters({ joint, letters }: { joint: JointMailbox; letters: readonly SocialLetter[] }) {
  // Returning null keeps an empty view from adding another gap to the page.
  if (!letters.length) return null;
  return (
    <View style={styles.letters}>
      {letters.map(letter => (
        <WaitingLetter key={socialLetterRef(letter)} joint={joint} letter={letter} />
      ))}
    </View>
  );
}

function WaitingLetter({ joint, letter }: { joint: JointMailbox; letter: SocialLetter }) {
  const { mailbox, selection, list } = joint;
  const { id } = useEnvelopeAppearance('together');
  const { contentWidth } = useSupportMailboxMetrics();
  const { fontScale } = useWindowDimensions();
  const contact = useContact(letter.peer);
  // The own key must be present by the time cards are drawn; the assertion doesn't check it.
  const me = mailbox.hub.publicKey!;
  // The shared time is read within the selector, so each run judges readiness by the time of that
  // run.
  const status = useSocialRuntime(({ state, online }) =>
    togetherMailboxStatus(letter, { state, online, me, now: sharedTime() }),
  );
  // The ref is for the tracking of seen envelopes. With collapsable off, the native view stays in
  // place on Android and isn't flattened away.
  const card = useRef<View>(null);
  useEnvelopeSeen(card, letter, true);
  /** Only opened letters can be chosen. */
  const beginSelection = () => {
    if (selection.busy) return;
    // The filter 'closed' holds no letters that could be chosen, so the list moves to the opened
    // ones before the selection starts. Other filters stay as they are.
    if (list.filter === 'closed') list.choose(list.side, 'opened');
    selection.start();
  };
  return (
    <View ref={card} collapsable={false}>
      <JointWaitingCard
        lookId={id}
        letter={letter}
        width={contentWidth}
        scale={fontScale}
        peer={nameOf(contact)}
        status={t(status)}
        disabled={selection.refs !== undefined}
        onOpen={() => mailbox.open(socialLetterRef(letter))}
        onLongPress={beginSelection}
        actions={
          <EnvelopeActions
            letter={letter}
            onFavorite={() => mailbox.toggleFavorite(letter, true)}
            onDraftSaved={mailbox.refreshSavedDrafts}
          />
        }
      />
    </View>
  );
}

const styles = StyleSheet.create({ letters: { gap: 14 } });
