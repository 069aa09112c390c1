/*
 * Plays through the hiding of a past event with simulated touches, in a list made from two chats
 * whose messages have the same id. The steps build on each other: a swiped row is closed by a tap
 * elsewhere, swiped again, hidden after a question, and then the event of the other chat must
 * still open. `opened` collects the ids of the sources that were opened on the way.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { OpenChat } from '@/chat/open-chat';
import { getIdentity, nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import { applyLanguage } from '@/core/i18n/language';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { createExperiment } from '@/model/activities/experiment/steps';
import { InsetsProvider } from '@/platform/window-frame';
import { ActivityWindow } from '../frame/activity-screen';
import type { TogetherSource } from '../recipients/sources';
import { PastSurprises } from '../room/past-surprises';

afterEach(cleanup);

const metrics = { frame: { x: 0, y: 0, width: 412, height: 915 }, insets: { top: 0, right: 0, bottom: 0, left: 0 } };

/**
 * Takes the horizontal positions of one finger: the first is the start, the last the end, those
 * between are moves. 300, 260, 120, 120 gives a start at 300, moves to 260 and 120, and an end at
 * 120. At the end `touches` is empty and the finger is left in `changedTouches` alone, as browsers
 * report it.
 */
function touch(target: HTMLElement, ...path: readonly number[]) {
  path.forEach((pageX, place) => {
    const kind = place === 0 ? 'touchStart' : place < path.length - 1 ? 'touchMove' : 'touchEnd';
    const finger = { identifier: 0, target, pageX, pageY: 0 };
    fireEvent[kind](target, { touches: kind === 'touchEnd' ? [] : [finger], changedTouches: [finger] });
  });
}
async function swipeLeft(target: HTMLElement) {
  touch(target, 300, 260, 120, 120);
  // A click at the same moment would belong to the swipe.
  await new Promise(resolve => setTimeout(resolve));
}
/**
 * Simulated touches cause no click of their own, so it is sent separately.
 */
const tap = (target: HTMLElement) => {
  touch(target, 300, 300);
  fireEvent.click(target);
};

test('an event that the user hides leaves their list of that chat alone', async () => {
  applyLanguage('ru');
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  // The user's own key is a participant and the author of both events, which makes them events
  // that the user has had part in.
  const { publicKey } = await getIdentity();
  const people = [
    { publicKey, name: 'Anna' },
    { publicKey: 'b'.repeat(64), name: 'Boris' },
  ];
  const id = '1'.repeat(32);
  // The two sources differ in `contextKey` and title alone. The cast is needed because the chat
  // has just the few fields listed here.
  const sourceOf = (contextKey: string, title: string): TogetherSource => {
    const text = encodeExperiment(createExperiment('surprise', title, '', ['Tea'], people, publicKey));
    const messages = [{ id, from: 'me', text, status: 'sent', time: 1 }];
    const chat = { publicKey, contextKey, messages, authorOf: () => publicKey } as unknown as OpenChat;
    return { id: contextKey, name: contextKey, chat, participants: people, writable: true };
  };
  // The same message in two chats: keys of messages say nothing about the chat.
  const sources = [sourceOf('lake:1', 'Picnic'), sourceOf('lake:2', 'Concert')];
  const opened: string[] = [];
  render(
    <InsetsProvider initialMetrics={metrics}>
      <ActivityWindow service="surprise" onBack={() => {}}>
        <PastSurprises sources={sources} enabled onOpen={source => opened.push(source.id)} />
      </ActivityWindow>
    </InsetsProvider>,
  );
  await swipeLeft(await screen.findByText('Picnic'));
  // A finger anywhere else only closes the row.
  tap(screen.getByText('Concert'));
  // The tap on the other row has closed the swiped one, and that same touch must not open an event
  // as well.
  expect(screen.queryByText('Скрыть у меня')).toBeNull();
  expect(opened).toEqual([]);

  await swipeLeft(screen.getByText('Picnic'));
  // The name of the button contains the title, which tells it from the same action behind other
  // rows.
  const hide = screen.getByRole('button', { name: 'Скрыть у меня · Picnic' });
  // The list notes at the start of a touch whether it is on the swiped row. Without that note the
  // row would close before the click reaches the button.
  fireEvent.pointerDown(hide);
  tap(hide);
  // The finger leaves the screen where the question has appeared.
  fireEvent.click(screen.getByTestId('experiment-delete-confirm-cancel'), { detail: 1 });
  // Works only if the click before it, on “cancel”, was ignored and the question is still there.
  fireEvent.click(screen.getByTestId('experiment-delete-confirm-accept'));
  await waitFor(() => expect(screen.queryByText('Picnic')).toBeNull());
  tap(screen.getByText('Concert'));
  // One entry proves two things: the earlier taps opened nothing, and hiding an event in the first
  // chat did not take away the one with the same message key in the second.
  expect(opened).toEqual(['lake:2']);
});
