import { beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import type { ChatMessage } from '@/model/messages/message-records';
import { appState } from '@/platform/app-state.memory';
import { addDialog, startedHub } from './messenger.fixture';

beforeEach(() => {
  resetDevice();
  appState.change('active');
  vi.useRealTimers();
});

test('who waits to be heard comes first, then the chat on screen, and a damaged history costs its own chat alone', async () => {
  const hub = await startedHub();
  hub.server = 'online';
  const loaded: string[] = [];
  let stored = 'damaged';
  const chats = ['a', 'b', 'c', 'd'].map(letter =>
    addDialog(hub, letter, {
      async load() {
        loaded.push(letter);
        // A message comes for somebody further back while this history is read.
        if (letter === 'c') hub.histories.pendingIncomingPeers.add(chats[3]!.peer);
        if (letter === 'a') JSON.parse(stored).messages.at(-1);
      },
    }),
  );
  hub.markRead(chats[1]!.peer);
  hub.histories.pendingIncomingPeers.add(chats[2]!.peer);

  await hub.histories.hydrateDialogs();
  expect(loaded).toEqual(['c', 'd', 'b', 'a']);
  expect(hub.histories.pendingIncomingPeers.size).toBe(0);
  expect(hub.wakeInbox).toHaveBeenCalledTimes(2);
  expect(chats.map(({ dialog }) => dialog.initialized)).toEqual([false, true, true, true]);
  const error = 'Не удалось открыть сохранённую переписку.';
  expect(chats[0]!.dialog.error).toBe(error);

  expect(hub.histories.hydrateDialogs()).toBeUndefined();
  vi.useFakeTimers({ now: Date.now() + 7000 });
  stored = '{}';
  await hub.histories.hydrateDialogs();
  expect(loaded.at(-1)).toBe('a');
  expect(chats[0]!.dialog.error).toBe(error);
  // The clock is set right, backwards.
  vi.setSystemTime(Date.now() - 3_600_000);
  await hub.histories.hydrateDialogs();
  expect(loaded).toHaveLength(6);
});

test('while a call is being set up only histories with waiting messages are read', async () => {
  const hub = await startedHub();
  hub.server = 'online';
  const caller = addDialog(hub, 'a', { call: { phase: 'ringing', session: '1', voice: true }, initialized: true });
  const [waiting, other] = [addDialog(hub, 'b'), addDialog(hub, 'c')];
  hub.calls.enter(caller.peer);
  hub.histories.pendingIncomingPeers.add(waiting.peer);
  await hub.histories.hydrateDialogs();
  expect([waiting, other].map(({ dialog }) => dialog.initialized)).toEqual([true, false]);
});

test('the chat that somebody opens does not wait for the others', async () => {
  const hub = await startedHub();
  hub.server = 'online';
  let finish = () => {};
  const slow = addDialog(hub, 'a', { load: () => new Promise(resolve => (finish = resolve)) });
  const opened = addDialog(hub, 'b');
  const pass = hub.histories.hydrateDialogs();
  const release = hub.histories.prioritizeChatHistory(opened.peer);
  await vi.waitFor(() => expect(opened.dialog.initialized).toBe(true));
  expect(slow.dialog.initialized).toBe(false);
  release();
  finish();
  await pass;
  expect(opened.load).toHaveBeenCalledOnce();
});

test.each<[string, (hub: Awaited<ReturnType<typeof startedHub>>, peer: string) => void]>([
  ['the hub was closed', hub => hub.close()],
  ['the contact was blocked', (hub, peer) => (hub.blocked = new Set([peer]))],
  ['the chat was replaced', hub => addDialog(hub, 'a')],
])('a history that was read in vain leaves nothing open: %s', async (_case, change) => {
  const hub = await startedHub();
  const chat = addDialog(hub, 'a', { load: async () => change(hub, 'a'.repeat(64)) });
  await hub.histories.initializeDialog(chat.dialog);
  expect(chat.close).toHaveBeenCalled();
  expect(chat.connectServer).not.toHaveBeenCalled();
  expect(chat.dialog).toMatchObject({ initialized: false, error: '' });
});

test('what was never announced as unread counts as read when a history is first loaded', async () => {
  const hub = await startedHub();
  const message = {
    id: '1'.repeat(32),
    from: 'peer',
    text: 'Hello',
    time: 9,
    receivedAt: 12,
    status: 'delivered',
  } as const;
  const messages: ChatMessage[] = [message];
  const known = addDialog(hub, 'a', { messages });
  await hub.histories.initializeDialog(known.dialog);
  expect(hub.seen.readAt(known.peer)).toBe(12);
  await hub.savedRecord.writes;
  expect((await startedHub()).seen.readAt(known.peer)).toBe(12);

  const announced = addDialog(hub, 'b', { messages });
  hub.alerts.load({ ...hub.alerts.record(), homeMessageAlerts: new Map([[announced.peer, { text: 1, voice: 0 }]]) });
  await hub.histories.initializeDialog(announced.dialog);
  expect(hub.seen.readAt(announced.peer)).toBe(0);
});
