/*
 * Tests the draft session of one chat against an in-memory store: typing, storing, leftover words,
 * sending, failed writes and a change of profile. Each test signs in a new owner and opens
 * sessions through `openChat`, then compares what the session shows with what the store holds.
 * Saving runs in the background, so several tests wait for a result instead of reading it at once.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import { signInSomebodyNew } from '@/net/test-server/signed-in-client';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { createComposerDraft } from './composer-draft';

const target = `personal:${'b'.repeat(64)}` as const;
let owner: string;
/**
 * Opens at once, because a session ignores `setText` until it is open.
 */
const openChat = () => {
  const draft = createComposerDraft(owner, target);
  return { draft, close: draft.open() };
};
const stored = () => composerDrafts.load({ owner, target });

beforeEach(async () => {
  resetDevice();
  owner = await signInSomebodyNew();
});

test('what was typed is there again, also right after leaving the chat', async () => {
  // No timer has fired when the chat closes, so closing itself must save. The second session is
  // read before its load can end: its text comes from `peek`.
  const first = openChat();
  first.draft.setText('Hel');
  first.draft.setText('Hello');
  first.close();
  expect(openChat().draft.current().text).toBe('Hello');
  expect(await stored()).toMatchObject({ text: 'Hello' });
});

test('what somebody types without a pause is stored meanwhile', async () => {
  vi.useFakeTimers();
  const { draft } = openChat();
  // Nine edits, 100 ms apart. The first starts the 350 ms timer and later ones don't restart it,
  // so it fires with 'Who ' in the field; a timer begun anew by each edit would never fire here.
  for (let length = 1; length <= 9; length++) {
    draft.setText('Who types'.slice(0, length));
    await vi.advanceTimersByTimeAsync(100);
  }
  vi.useRealTimers();
  expect(await stored()).toMatchObject({ text: expect.stringMatching(/^Who/) });
});

test('words that were left for the chat come below what stands there, also when it opens later', async () => {
  composerDrafts.leaveWords({ owner, target }, 'How lovely');
  const { draft } = openChat();
  // The first words arrive with the load, which takes a while; the next ones come through a
  // watcher, at once.
  await vi.waitFor(() => expect(draft.current().text).toBe('How lovely'));
  composerDrafts.leaveWords({ owner, target }, 'Where is it?');
  expect(draft.current().text).toBe('How lovely\nWhere is it?');
});

test('words that have no room below a long text wait until that has left', async () => {
  const { draft } = openChat();
  // Gives the session's own load time to end: until then it takes no words, whether there is room
  // or not.
  await stored();
  // 17 × 230 = 3910 characters. With a line break the first words need 201 more and the second
  // only 7, yet both wait, and come later in the order they were left.
  const long = 'Once upon a time '.repeat(230);
  draft.setText(long);
  for (const words of ['How lovely'.repeat(20), 'Where?']) composerDrafts.leaveWords({ owner, target }, words);
  expect(draft.current().text).toBe(long);
  const checkpoint = draft.checkpoint();
  draft.clearAccepted(checkpoint);
  await draft.sent(checkpoint);
  expect(draft.current().text).toBe(`${'How lovely'.repeat(20)}\nWhere?`);
});

test('a text that is being sent leaves the field, and one typed since stays', async () => {
  const { draft } = openChat();
  draft.setText('One');
  const checkpoint = draft.checkpoint();
  draft.clearAccepted(checkpoint, () => true);
  expect(draft.current().text).toBe('');
  draft.setText('Two');
  // The checkpoint names the version of 'One'. 'Two' has a stamp of its own, so this late call
  // must not empty the field.
  draft.clearAccepted(checkpoint);
  await draft.preserveAccepted(
    checkpoint,
    async () => {},
    async () => {},
  );
  await draft.sent(checkpoint);
  expect(draft.current().text).toBe('Two');
  // Called only because it saves at once, without waiting for the timer.
  draft.checkpoint();
  await vi.waitFor(async () => expect(await stored()).toMatchObject({ text: 'Two' }));
});

test('a full disk is told, and the text stays', async () => {
  const { draft } = openChat();
  keyValueStore.beforeWrite = () => {
    throw new Error('SQLITE_FULL');
  };
  draft.setText('Hello');
  draft.checkpoint();
  await vi.waitFor(() => expect(draft.current().error).toContain('Не удалось сохранить черновик.'));
  keyValueStore.beforeWrite = undefined;
  // The failed save left the draft marked as unsaved, so this tries the same text again; success
  // clears the error.
  draft.checkpoint();
  await vi.waitFor(() => expect(draft.current()).toEqual({ text: 'Hello', error: '' }));
});

test('nothing typed for one profile is shown to the next', () => {
  const { draft } = openChat();
  draft.setText('Secret');
  // Revokes the open session: from then on it shows and reads as empty, though nobody closed it.
  nativeProfile.changed();
  expect([draft.current().text, draft.read()]).toEqual(['', '']);
});
