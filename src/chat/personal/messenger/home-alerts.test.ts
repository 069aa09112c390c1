import { beforeEach, expect, test, vi } from 'vitest';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { pairStateKey, setPairState } from '@/core/storage/history/pair-state';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { createExperiment } from '@/model/activities/experiment/steps';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { createSharedLocation } from '@/model/messages/live-location';
import { ChatHistory } from '@/model/messages/local/chat-history';
import type { ChatMessage } from '@/model/messages/message-records';
import { idOf, text } from '../conversation/conversation.fixture';
import type { Messenger } from './messenger';
import { addDialog, startedHub } from './messenger.fixture';

const MINUTE = 60_000;
const epoch = 'e'.repeat(32);
const voice = { mime: 'audio/mp4', duration: 2, bytes: 3 } as const;
const attachment = { name: 'photo.jpg' } as ChatMessage['attachment'] & object;

let running: Messenger | undefined;

beforeEach(() => {
  vi.useRealTimers();
  running?.close();
  resetDevice();
});

async function startHub() {
  running?.close();
  const hub = await startedHub();
  running = hub;
  return hub;
}

/** A message that came at `time`. */
const news = (time: number, more: Partial<ChatMessage> = {}) => text(time, { from: 'peer', ...more });

const missedCall = (peer: string, time: number): CallLogEntry => ({
  id: idOf(time),
  peer,
  name: '',
  time,
  incoming: true,
  video: false,
  reason: 'Пропущенный звонок',
  duration: 0,
});

test.each<[what: string, message: ChatMessage, text: number, voice: number]>([
  ['a text up to the read mark', news(100), 0, 0],
  ['a text after it', news(101), 1, 0],
  ['a text that was long on its way', news(20, { receivedAt: 101 }), 1, 0],
  ['a photo from before the read mark', news(60, { attachment }), 1, 0],
  ['a photo from before the chat was opened', news(50, { attachment }), 0, 0],
  ['a recording', news(51, { voice }), 0, 1],
  ['a recording from before the chat was opened', news(50, { voice }), 0, 0],
  ['a read message', news(101, { readAt: 102 }), 0, 0],
  ['a deleted message', news(101, { deleted: true }), 0, 0],
  ['an own message', text(101), 0, 0],
])('the home screen counts what is new: %s', async (_, message, texts, voices) => {
  const hub = await startHub();
  const { peer } = addDialog(hub, 'a', { initialized: true, messages: [message] });
  hub.seen.load({ ...hub.seen.record(), homePeerSeenAt: new Map([[peer, 50]]) });
  hub.seen.noteRead(peer, 100);
  expect(hub.alerts.homeAlerts(peer)).toEqual({ text: texts, voice: voices, missed: 0 });
});

test('a live location counts as long as it is shown, and what was written with it until it is read', async () => {
  vi.useFakeTimers({ now: 1e12, toFake: ['Date'] });
  const hub = await startHub();
  const point = { latitude: 1, longitude: 1, accuracy: 5, updatedAt: Date.now() };
  const location = createSharedLocation(point, 15 * MINUTE);
  const { dialog, peer } = addDialog(hub, 'a', { initialized: true });
  dialog.messages = ['📍 Геопозиция', 'The key is here'].map(text => news(Date.now(), { location, text }));
  hub.seen.noteRead(peer, 1);
  const counts = [0, 24 * MINUTE, MINUTE].map(later => {
    vi.setSystemTime(Date.now() + later);
    return hub.alerts.homeAlerts(peer).text;
  });
  expect(counts).toEqual([2, 2, 1]);
});

test('the steps of a surprise do not count, its start does', async () => {
  const hub = await startHub();
  const { dialog, peer } = addDialog(hub, 'a', { initialized: true });
  const people = [hub.publicKey!, peer].map(publicKey => ({ publicKey, name: '' }));
  const start = news(1, { text: encodeExperiment(createExperiment('surprise', 'Party', '', ['Cake'], people, peer)) });
  const root = { author: peer, id: start.id };
  const claim = { v: 1, kind: 'action', root, previous: null, action: 'claim', index: 0, text: '' } as const;
  const replyTo = { ...root, text: start.text.slice(0, 500) };
  dialog.messages = [start, news(2, { text: encodeExperiment(claim), replyTo })];
  hub.seen.noteRead(peer, 0);
  expect(hub.alerts.homeAlerts(peer).text).toBe(1);
});

test('what was seen stays seen, for one contact or for all', async () => {
  vi.useFakeTimers({ now: 100, toFake: ['Date'] });
  const hub = await startHub();
  const chats = ['a', 'b'].map(letter => addDialog(hub, letter, { initialized: true, messages: [news(90)] }));
  const [anna, boris] = chats.map(({ peer }) => peer) as [string, string];
  for (const peer of [boris, anna]) hub.callLog.recordCallLog(missedCall(peer, 95));
  for (const peer of [anna, boris]) {
    hub.seen.noteRead(peer, 1);
    expect(hub.alerts.rememberHomeMessageAlerts(peer)).toBe(true);
    expect(hub.alerts.rememberHomeMessageAlerts(peer)).toBe(false);
  }
  const counts = () =>
    [anna, boris].map(peer => hub.alerts.homeAlerts(peer)).map(({ text: texts, missed }) => [texts, missed]);
  expect(counts()).toEqual([
    [1, 1],
    [1, 1],
  ]);
  hub.alerts.dismissHomeAlerts(anna);
  expect(counts()).toEqual([
    [0, 0],
    [1, 1],
  ]);
  hub.alerts.dismissHomeCallAlerts();
  expect(counts()).toEqual([
    [0, 0],
    [1, 0],
  ]);
  hub.alerts.dismissHomeAlerts();
  expect(counts()).toEqual([
    [0, 0],
    [0, 0],
  ]);
  hub.callLog.recordCallLog(missedCall(anna, 101));
  expect(counts()).toEqual([
    [0, 1],
    [0, 0],
  ]);

  const next = await startHub();
  expect([next.seen.seenAt(anna), [...next.alerts.record().homeMessageAlerts]]).toEqual([100, []]);
});

test('before its chat is loaded a contact shows what was counted last, in the same pairing only', async () => {
  const me = await openProfile();
  const hub = await startHub();
  const { dialog, peer } = addDialog(hub, 'e', { contact: person('e', { pairEpoch: epoch }) });
  await setPairState(me.publicKey, peer, { epoch, active: true, cleaned: true });
  const homeMessageAlerts = new Map([[peer, { text: 2, voice: 1, epoch }]]);
  hub.alerts.load({ homeMessageAlerts });
  hub.callLog.recordCallLog(missedCall(peer, 5));
  expect(hub.alerts.homeAlerts(peer)).toEqual({ text: 2, voice: 1, missed: 1 });
  hub.blocked = new Set([peer]);
  expect(hub.alerts.homeAlerts(peer)).toEqual({ text: 0, voice: 0, missed: 1 });
  hub.blocked = new Set();
  dialog.contact = person('e', { pairEpoch: 'f'.repeat(32) });
  expect(hub.alerts.homeAlerts(peer)).toMatchObject({ text: 0, voice: 0 });
});

test('without a server the news is counted from the disk, and a history that can not be read is tried again', async () => {
  const me = await openProfile();
  const contacts = [person('c', { pairEpoch: epoch }), person('d'), person('f')];
  await storeContacts(me, contacts);
  const [anna, boris, blocked] = contacts.map(({ publicKey }) => publicKey) as [string, string, string];
  device.disk.set(pairStateKey(me.publicKey, anna), JSON.stringify({ epoch, active: true, cleaned: true }));
  const keyOf = (peer: string) => `roda.history.v1:${me.publicKey}:${peer}:vps-relay`;
  const store = (peer: string) =>
    new ChatHistory(keyOf(peer), me).commit([
      news(10, { receivedAt: 10, readAt: 11 }),
      news(20, { receivedAt: 20 }),
      news(30, { receivedAt: 30, voice }),
    ]);
  await store(anna);
  await store(blocked);
  device.disk.set(keyOf(boris), 'damaged');

  const hub = await startHub();
  hub.blocked = new Set([blocked]);
  await hub.offlineAlerts.restoreOfflineHomeAlerts();
  expect(hub.alerts.record().homeMessageAlerts.size).toBe(0);

  hub.server = 'offline';
  await hub.offlineAlerts.restoreOfflineHomeAlerts();
  expect([...hub.alerts.record().homeMessageAlerts]).toEqual([[anna, { text: 1, voice: 1, epoch }]]);
  expect(hub.alerts.homeAlerts(anna)).toEqual({ text: 1, voice: 1, missed: 0 });

  device.disk.delete(keyOf(boris));
  await store(boris);
  await hub.offlineAlerts.restoreOfflineHomeAlerts();
  expect(hub.alerts.homeAlerts(boris).text).toBe(0);
  vi.useFakeTimers({ now: Date.now() + MINUTE, toFake: ['Date'] });
  await hub.offlineAlerts.restoreOfflineHomeAlerts();
  expect(hub.alerts.homeAlerts(boris)).toEqual({ text: 1, voice: 1, missed: 0 });
  expect([...(await startHub()).alerts.record().homeMessageAlerts.keys()]).toEqual([anna, boris]);
});
