import { beforeEach, expect, test } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import type { ChatMessage } from '@/model/messages/message-records';
import { appState } from '@/platform/app-state.memory';
import { addDialog, startedHub } from './messenger.fixture';

const message = (receivedAt: number): ChatMessage => ({
  id: '1'.repeat(32),
  from: 'peer',
  text: 'Hello',
  time: 1,
  receivedAt,
  status: 'delivered',
});

beforeEach(() => {
  resetDevice();
  appState.change('active');
});

test('a chat counts as read only where somebody can see its messages', async () => {
  const hub = await startedHub();
  const { dialog, peer } = addDialog(hub, 'a', { messages: [message(Date.now())], unread: 1 });
  hub.seen.noteRead(peer, 0);
  hub.markRead(peer);
  dialog.initialized = true;
  appState.change('background');
  hub.markRead(peer);
  expect([dialog.unread, hub.seen.readAt(peer), hub.isForegroundChat(peer)]).toEqual([1, 0, false]);

  appState.change('active');
  hub.toast.say('Новое сообщение: a', peer);
  hub.markRead(peer);
  expect([dialog.unread, hub.alerts.homeAlerts(peer).text, hub.toast.text]).toEqual([0, 0, '']);
  expect(hub.isForegroundChat(peer)).toBe(true);
  hub.markRead();
  expect(hub.isForegroundChat(peer)).toBe(false);
});

test('a message that came while the clock was ahead is read like the others', async () => {
  const hub = await startedHub();
  const ahead = Date.now() + 3_600_000;
  const { dialog, peer } = addDialog(hub, 'a', { messages: [message(ahead)], unread: 1, initialized: true });
  hub.seen.noteRead(peer, 0);
  hub.markRead(peer);
  expect([hub.seen.readAt(peer), dialog.unread, hub.alerts.homeAlerts(peer).text]).toEqual([ahead, 0, 0]);
});
