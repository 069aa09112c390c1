import { beforeEach, expect, test } from 'vitest';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { device, resetDevice, sealed } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { pairStateKey, setPairState } from '@/core/storage/history/pair-state';
import { openProfile } from '@/model/contacts/contacts.fixture';
import { loadLocalChatMessages } from '@/model/messages/local/chat-loaders';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { idleHub, signIn, startedHub } from './messenger.fixture';

const epoch = 'e'.repeat(32);
const [anna, boris] = ['a'.repeat(64), 'b'.repeat(64)];

const call = (id: string, more: Partial<CallLogEntry> = {}): CallLogEntry => ({
  id,
  peer: anna,
  name: 'Anna',
  time: 1000,
  incoming: true,
  video: false,
  reason: 'Звонок завершён',
  duration: 0,
  ...more,
});

async function stored(): Promise<{ [member: string]: unknown }> {
  const identity = await getIdentity();
  return decryptLocal(device.disk.get(`roda.calls.v1:${identity.publicKey}`)!, identity) as never;
}

beforeEach(() => {
  resetDevice();
  keyValueStore.beforeWrite = () => {};
});

test('calls, read marks and alerts are there again at the next start, damaged entries aside', async () => {
  const { publicKey } = await openProfile();
  const times = { [anna]: 5, [boris]: -1, short: 5 };
  const record = {
    logs: [call('1'), null, { id: '2' }],
    reads: times,
    homeAlertsSeenAt: 'never',
    homeMessageAlerts: { [anna]: { text: 2, voice: 1, epoch }, [boris]: { text: 1.5, voice: 0 } },
    matchNoticeSeen: { [epoch]: 7 },
  };
  device.disk.set(`roda.calls.v1:${publicKey}`, sealed(record, await getIdentity()));

  await (await startedHub()).saveLocal();
  const hub = await startedHub();
  expect(hub.callLog.entries).toEqual([call('1')]);
  expect([...hub.seen.record().reads]).toEqual([[anna, 5]]);
  expect(hub.seen.seenAt(boris)).toBe(0);
  expect([...hub.alerts.record().homeMessageAlerts]).toEqual([[anna, { text: 2, voice: 1, epoch }]]);
  expect(await stored()).toMatchObject({ matchNoticeSeen: { [epoch]: 7 } });
});

test('a record that cannot be opened is not overwritten', async () => {
  const { publicKey } = await openProfile();
  device.disk.set(`roda.calls.v1:${publicKey}`, 'damaged');
  const hub = idleHub();
  await expect(hub.start()).rejects.toThrow();
  hub.alerts.dismissHomeCallAlerts();
  await hub.saveLocal();
  expect(device.disk.get(`roda.calls.v1:${publicKey}`)).toBe('damaged');
});

test('saves that wait are one write of the newest state, and a failed one does not stop the next', async () => {
  const hub = await startedHub();
  let writes = 0;
  keyValueStore.beforeWrite = () => {
    writes += 1;
    if (writes === 1) throw new Error('The disk is full');
  };
  const saves = [1, 2, 3].map(time => {
    hub.seen.noteRead(anna, time);
    return hub.saveLocal();
  });
  expect((await Promise.allSettled(saves)).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);

  const later = hub.saveLocal();
  hub.seen.noteRead(anna, 4);
  await later;
  expect(writes).toBe(2);
  expect(await stored()).toMatchObject({ reads: { [anna]: 3 } });
});

test('a save that began before a contact was removed brings nothing of them back', async () => {
  const hub = await startedHub();
  const owner = hub.publicKey!;
  for (const peer of [anna, boris]) await setPairState(owner, peer, { epoch, active: true, cleaned: true });
  const dismissedCallFailures = new Map();
  const seen = hub.seen.record();
  for (const marks of [seen.reads, seen.homePeerSeenAt, seen.homeVoiceSeenAt, dismissedCallFailures]) {
    marks.set(anna, 1).set(boris, 1);
  }
  hub.seen.load(seen);
  hub.callLog.load({ logs: [call('1'), call('2', { peer: boris })], dismissedCallFailures });
  const homeMessageAlerts = new Map([anna, boris].map(peer => [peer, { text: 1, voice: 0, epoch }]));
  hub.alerts.load({ homeMessageAlerts });

  const removal = setPairState(owner, anna, { epoch: 'f'.repeat(32), active: true, cleaned: true });
  const save = hub.saveLocal();
  await Promise.all([removal, save]);
  const text = JSON.stringify(await stored());
  expect(text).not.toContain(anna);
  expect(text.split(boris)).toHaveLength(7);
});

test('whoever opens a chat right after the start keeps the calls with that person', async () => {
  const { publicKey } = await openProfile();
  const peer = 'd'.repeat(64);
  device.disk.set(pairStateKey(publicKey, peer), JSON.stringify({ epoch, active: true, cleaned: true }));
  const hub = await startedHub();
  hub.callLog.recordCallLog(call('1', { peer }));
  const messages = loadLocalChatMessages(peer);
  hub.alerts.dismissHomeAlerts(peer);
  await messages;
  await hub.savedRecord.writes;
  expect((await startedHub()).callLog.entries).toHaveLength(1);
});

test('what is saved once the profile was closed is not written', async () => {
  await nativeProfile.initialize();
  await signIn('anna');
  const hub = await startedHub();
  hub.seen.noteRead(anna, 1);
  await nativeProfile.signOut();
  await expect(hub.saveLocal()).rejects.toThrow();
  expect([...device.disk.keys()].filter(key => key.startsWith('roda.calls'))).toEqual([]);
});
