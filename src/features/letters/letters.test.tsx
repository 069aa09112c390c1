/*
 * Tests letters from the store up to what is on screen. `showLetters` puts letters in place and
 * renders a piece of interface; the tests then change the circumstances through `change`, and read
 * the outcome from `socialRuntime`, from the stored letters or from the page. Rules without
 * interface, such as those for removal and visibility, are called directly with tables of cases.
 * Much of the work is asynchronous, hence the many `waitFor` and `act`.
 */
import { act, cleanup, screen, waitFor } from '@testing-library/react';
import { type ReactNode, useRef } from 'react';
import { AccessibilityInfo, View } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import type { CallState } from '@/calls/state/call-state';
import { closeSocial, socialRuntime } from '@/chat/letters/social-runtime';
import type { DeviceCalls } from '@/chat/personal/calls/device-calls';
import { device } from '@/core/crypto/profile/device.fixture';
import { claimCelebration } from '@/model/letters/celebration-marks';
import { listSocialLettersFor } from '@/model/letters/letter-store';
import { letter, peer } from '@/model/letters/letters.fixture';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { EnvelopeViewport } from '@/ui/theme/envelope-viewport';
import { deleteConfirmation, mailboxRemovalAction } from './actions/removal-rules';
import { halfVisible, useEnvelopeSeen } from './actions/seen-tracking';
import { useEnvelopeActions } from './actions/use-envelope-actions';
import { EnvelopeCelebration, justOpened } from './celebration/envelope-celebration';
import { SupportChatCard } from './chat/letter-card';
import { showLetters } from './shown-letters.fixture';

// Unmounts what a test has rendered, so that the next one doesn't find its buttons or confetti in
// the document.
afterEach(cleanup);

/**
 * A joint letter from the other person, as yet unopened. Several tests share it, so none should
 * modify it.
 */
const gift = letter('1', { mode: 'together', from: 'peer' });

test('screens have the letters of people who are not blocked, and the home screen how many are news', async () => {
  const other = 'b'.repeat(64);
  const { change, me, unmount } = await showLetters(
    [gift, letter('2'), letter('3', { peer: other, from: 'peer' }), letter('4', { senderCopyHidden: true })],
    null,
  );
  // The first character of an id is enough to tell the letters apart, since each is made with a
  // different digit.
  const shown = () => socialRuntime.current().letters.map(({ id }) => id[0]);
  // The fourth letter stays out because its sender's copy is hidden.
  await waitFor(() => expect(shown()).toEqual(['1', '2', '3']));
  // Only the received letters count as news: the first for `peer` and the third for `other`. The
  // second is listed but adds nothing to the count of `peer`.
  expect([...socialRuntime.current().envelopeCounts]).toEqual([
    [peer, 1],
    [other, 1],
  ]);
  // Blocking takes away both the letter and the count of that person, while the rest stays as it
  // was.
  await change({ blocked: new Set([other]) });
  expect(shown()).toEqual(['1', '2']);
  expect(socialRuntime.current()).toMatchObject({ letterOwner: me.publicKey, envelopeCounts: new Map([[peer, 1]]) });
  unmount();
  // Unmounting empties the shared runtime, so no letters or owner linger for whoever comes next.
  expect(socialRuntime.current()).toMatchObject({ letters: [], letterOwner: undefined });
});

test('a call from a letter opens that letter once, and any other call that covers the chats closes the letters', async () => {
  // Builds just the fields of a call that these checks need, which is why it casts. `session`
  // tells calls apart; `id` names the letter a call belongs to.
  const call = (session: string, id = gift.id) => {
    const togetherEnvelope = { owner: peer, id };
    const current = { phase: 'incoming', session, voice: true, incoming: true, togetherEnvelope } as CallState;
    return { calls: { active: peer, current } as DeviceCalls };
  };
  const { change } = await showLetters([gift], null);
  await waitFor(() => expect(socialRuntime.current().letters).toHaveLength(1));
  await change(call('first'));
  expect(socialRuntime.current()).toMatchObject({ visible: true, selectedLetter: socialLetterRef(gift) });
  // Covering the chats doesn't close a letter that its own call has opened.
  await change({}, { chatCovered: true });
  expect(socialRuntime.current().visible).toBe(true);
  await act(async () => closeSocial());
  // The session `first` has already opened the letter, so after closing it the same session must
  // not bring it back. A new session, `second`, does.
  await change(call('first'));
  expect(socialRuntime.current().visible).toBe(false);
  await change(call('second'));
  expect(socialRuntime.current().visible).toBe(true);
  // The other one hasn't taken it.
  await change({ calls: {} as DeviceCalls });
  expect(socialRuntime.current().visible).toBe(true);
  // No letter here has this id, so the call counts as any other call and the letters close.
  await change(call('third', 'f'.repeat(32)));
  expect(socialRuntime.current().visible).toBe(false);
});

// After the name come the changes to the letter, whether it is shown in the mailbox, the expected
// question and the expected kind of removal. The same answer 'delete' ends as 'hide' in the
// mailbox but as 'legacy' in a chat.
test.each<[string, Partial<SocialLetter>, boolean, string, string]>([
  ['an own closed one', {}, true, 'recall-delete', 'recall-delete'],
  ['an own one that was declined', { declinedAt: 5 }, true, 'delete', 'hide'],
  ['an own one that was opened', { openedAt: 5, recipientOpenedAt: 5 }, true, 'delete', 'hide'],
  ['a received one', { from: 'peer' }, true, 'delete', 'hide'],
  ['an own one in a chat', {}, false, 'delete', 'legacy'],
])('to delete a letter means something else for %s', (_, more, isMailbox, step, mode) => {
  // The question found first is handed on to the second function, so each row checks the two rules
  // as a chain.
  const asked = deleteConfirmation(letter('1', { mode: 'together', ...more }), isMailbox);
  expect([asked, mailboxRemovalAction(asked, isMailbox)]).toEqual([step, mode]);
});

/**
 * Lets a test reach what the hook returned inside `Card`. Each render replaces it, so it has to be
 * read anew after every `act`; a copy kept from before would hold the old step.
 */
let actions: ReturnType<typeof useEnvelopeActions> | undefined;

/**
 * The smallest component that can be both removed and seen: one empty view, whose ref is what gets
 * measured.
 */
function Card({ of }: { of: SocialLetter }) {
  actions = useEnvelopeActions(of);
  const view = useRef<View>(null);
  useEnvelopeSeen(view, of, true);
  return <View ref={view} />;
}

/**
 * Supplies the viewport against which a letter is measured, with nothing covering its edge.
 */
function Room({ children }: { children: ReactNode }) {
  const ref = useRef<View>(null);
  return (
    <EnvelopeViewport value={{ ref, enabled: true, covers: 0 }}>
      <View ref={ref}>{children}</View>
    </EnvelopeViewport>
  );
}

// The last column says whether the press selects the letter itself. For a new one nothing is
// selected, though the button can still be pressed.
test.each<[string, Partial<SocialLetter>, boolean]>([
  ['a new one leads to the mailbox', { from: 'peer' }, false],
  ['an opened one to itself', { from: 'peer', openedAt: 5 }, true],
  ['so does an own one of which the other has heard', { recipientSeenAt: 5 }, true],
])('what a chat tells of a letter can be pressed: %s', async (_, more, isLetter) => {
  const told = letter('1', { mode: 'together', ...more });
  await showLetters([told], <SupportChatCard letter={told} news="seen" name="Anna" />);
  await act(async () => screen.getByRole('button', { name: /For you$/ }).click());
  expect(socialRuntime.current().selectedLetter).toBe(isLetter ? socialLetterRef(told) : undefined);
});

test('an own gift in a chat goes after a second question, also offline', async () => {
  const own = letter('1', { mode: 'together' });
  const { me } = await showLetters([own], <Card of={own} />);
  const steps = [];
  // The first two presses only raise questions, 'delete' and then 'valuable'. The third carries
  // the removal out and leaves no step behind.
  for (let press = 0; press < 3; press++) {
    await act(async () => actions!.advance());
    steps.push(actions!.step);
  }
  expect(steps).toEqual(['delete', 'valuable', undefined]);
  await waitFor(async () => expect(await listSocialLettersFor(me)).toEqual([]));
  expect(actions!.notice).toBeUndefined();
});

const place = (x: number, y: number, width = 100, height = 100) => ({ x, y, width, height });

// The frame is 100 high. An item at 50 shows 50 of its 100, which is just enough; at 51 it shows
// 49. An item without width and a position that is no number must both count as unseen.
test.each([
  [place(0, 50), true],
  [place(0, 51), false],
  [place(0, 0, 0), false],
  [place(Number.NaN, 0), false],
])('half of a letter must be in sight (%#)', (item, isSeen) => {
  expect(halfVisible(item, place(0, 0))).toBe(isSeen);
});

test('a gift that was in sight is no news any more, and its sender will hear of it', async () => {
  // Without a real layout elements have no size and would count as unseen. Now each one reports
  // the same box, so the card lies wholly within its room.
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 100, 100));
  const { me } = await showLetters(
    [gift],
    <Room>
      <Card of={gift} />
    </Room>,
  );
  // Being seen leaves two marks on the stored letter: one ends the notice at home, the other keeps
  // the message to the sender pending.
  await waitFor(async () =>
    expect(await listSocialLettersFor(me)).toMatchObject([{ homeNoticeSeen: true, seenPending: true }]),
  );
});

test('an opening is celebrated once in each place, while it is news', async () => {
  await showLetters([], null);
  const opened = [letter('1', { mode: 'together', openedAt: 5 }), letter('2', { mode: 'together', openedAt: 7 })];
  // At 20006 the first letter was opened 20001 ago and the second 19999 ago, so only the second is
  // still news. One later it reaches 20000 and drops out too.
  const event = justOpened(opened, 20_006);
  expect([event, justOpened(opened, 20_007)]).toEqual([socialLetterRef(opened[1]!), undefined]);
  // A claim whose condition says no fails without using up the celebration: the next claim still
  // gets it.
  expect(await claimCelebration('letter', event!, () => false)).toBe(false);
  // Of two claims made at once exactly one wins. The chat keeps its own mark and can celebrate the
  // same event afterwards.
  expect(await Promise.all([claimCelebration('letter', event!), claimCelebration('letter', event!)])).toEqual([
    true,
    false,
  ]);
  expect(await claimCelebration('chat', event!)).toBe(true);
});

test.each([true, false])('confetti fly, but not for those who want less motion (%s)', async isStill => {
  vi.spyOn(AccessibilityInfo, 'isReduceMotionEnabled').mockResolvedValue(isStill);
  const event = socialLetterRef(gift);
  await showLetters([], <EnvelopeCelebration event={event} surface="letter" />);
  // Waits until the claim has been written. Otherwise a count of 0 would hold before the component
  // had done anything, and prove nothing about reduced motion.
  await waitFor(() => expect([...device.disk.keys()].join()).toContain(event));
  const confetti = () => document.querySelectorAll('[aria-hidden] > div').length;
  await waitFor(() => expect(confetti()).toBe(isStill ? 0 : 48));
});
