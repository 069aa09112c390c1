/*
 * Checks where the news strip leads and which messages the chat hides, by running the real hook on
 * photo chats from a fixture. Only the list of shared activities is replaced, by an array that a
 * test fills and empties again. The user's own key comes from the profile, which has to be ready
 * before any chat is built.
 */
import { cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import type { OpenChat } from '@/chat/open-chat';
import { getIdentity, nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import { encodeChallenge } from '@/model/activities/challenge/packet';
import { createChallengePlan } from '@/model/activities/challenge/steps';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { boris, createPhotoChat, start } from '@/model/activities/photo-point/chat.fixture';
import type { ToolChat } from '@/screens/chat/tools/chat-tool';
import type { sharedActivities } from '../shared/shared-activities';
import { type OpenPhotoPoint, usePhotoPoint } from './photo-point';

/**
 * Hoisted because vi.mock is moved above the imports, and its factory needs this to exist. Each
 * call returns the same array, so a test changes it in place and never replaces it.
 */
const shared = vi.hoisted((): ReturnType<typeof sharedActivities> => []);
vi.mock('../shared/shared-activities', () => ({ sharedActivities: () => shared }));

let publicKey: string;
// The services are provided before the profile starts, and the key can be read only after that.
// Chats are therefore built inside the tests, not beside them.
beforeAll(async () => {
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  publicKey = (await getIdentity()).publicKey;
});

// A strip left over from one test would give the next one two buttons, and findByRole accepts only
// one.
afterEach(cleanup);

const nothing = () => {};
/**
 * With nothing opened the hook makes no window, so the tests see only the strip and the hidden
 * messages.
 */
const toolOf = (entries: readonly ToolEntry[], open = nothing): ToolChat<OpenPhotoPoint> => ({
  chat: { publicKey, contextKey: 'lake' } as OpenChat,
  name: 'Lake',
  entries,
  people: [],
  nameOf: () => 'Boris',
  isFree: true,
  opened: undefined,
  open,
  // The step of a challenge would open that.
  openMessage: nothing,
  close: nothing,
  showNewest: nothing,
  afterwards: nothing,
});
/**
 * A hook has to run inside a component, and this one shows just the strip of its result.
 */
const Strip = (props: ToolChat<OpenPhotoPoint>) => usePhotoPoint(props).strip;

test('news of a photo lead to what people ask there, whatever else the photo belongs to', async () => {
  const { entries, photo, ask } = createPhotoChat();
  const root = photo(publicKey);
  ask(boris, root, start);
  const open = vi.fn();
  render(<Strip {...toolOf(entries, open)} />);
  fireEvent.click(await screen.findByRole('button'));
  // Opened by the key of the photo, and not through openMessage, which for a challenge would lead
  // elsewhere.
  expect(open).toHaveBeenCalledWith(usePhotoPoint, { root: entryKey(root) });
});

test('news of a photo in a chat of its own lead there, as its card does', async () => {
  const { entries, say, photo, ask } = createPhotoChat();
  const card = say(boris);
  const chat = { publicKey, contextKey: 'room' } as OpenChat;
  shared.push({
    entry: card,
    topic: () => 'Router',
    thread: { activity: 'point', chat, entries: [ask(boris, photo(publicKey), start)] },
  });
  // Runs even if an expectation fails, so the entry can't leak into other tests.
  onTestFinished(() => void shared.pop());
  const openMessage = vi.fn();
  // Only the card, which was said first, is in this chat. The photo and its question belong to the
  // other one, so the key isn't among the roots here and the press goes to openMessage.
  render(<Strip {...toolOf(entries.slice(0, 1))} openMessage={openMessage} />);
  fireEvent.click(await screen.findByRole('button'));
  expect(openMessage).toHaveBeenCalledWith(card);
});

test('questions about the step of a challenge stand in the chat, as that photo has no card there', () => {
  const people = { owner: publicKey, participants: [publicKey, boris] };
  const plan = createChallengePlan({
    ...people,
    groupId: idOf(9),
    title: 'Sunset',
    description: 'Show it',
    mode: 'free',
  });
  // Counts what is hidden in a chat with one photo and one question about it. The caption alone
  // decides whether the photo is the step of a challenge.
  const hiddenWith = (caption?: string) => {
    const { entries, photo, ask } = createPhotoChat();
    ask(boris, photo(publicKey, caption), start);
    return renderHook(() => usePhotoPoint(toolOf(entries)).hidden!.size).result.current;
  };
  // An ordinary photo has a card, so its one question is hidden. As a challenge step it has none,
  // and hiding the question would leave no way to see it in the chat.
  expect([hiddenWith(), hiddenWith(encodeChallenge(plan))]).toEqual([1, 0]);
});
