/*
 * Calls the hooks that a real dialog from createDialog hands to its conversation, and checks what
 * they change in the hub: unread counts, toasts, sounds, the call log and the reservation of
 * calls. No server takes part; where a hook needs one, a small api object is assigned to the hub.
 * Most hooks act on the hub at once, but sounds and stored records follow later, so tests wait
 * before they check those. Expected texts are the Russian ones that the user sees.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { badgeDeliveries } from '@/android/push/badge/delivered-list';
import { type CallState, emptyCall } from '@/calls/state/call-state';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { person } from '@/model/contacts/contacts.fixture';
import { LOCATION_TEXT, type SharedLocation } from '@/model/messages/live-location';
import type { ChatMessage } from '@/model/messages/message-records';
import { idOf } from '../conversation/conversation.fixture';
import { createDialog } from './conversation-events';
import { readLocalRecord } from './local-record';
import { startedHub } from './messenger.fixture';

beforeEach(() => resetDevice());

/** A loaded chat of a hub whose loop stands still. */
async function openDialog(letter = 'a') {
  const hub = await startedHub();
  // createDialog leaves a chat uninitialized, and news in such a chat is not announced.
  // Object.assign returns the same object, so the hub's map sees the flag as well.
  const add = (name: string) => {
    const dialog = createDialog(hub, person(name));
    hub.dialogs.set(dialog.contact.publicKey, dialog);
    return Object.assign(dialog, { initialized: true });
  };
  const dialog = add(letter);
  return { hub, add, dialog, peer: dialog.contact.publicKey, hooks: dialog.conversation.hooks };
}

/**
 * Higher numbers are received later, by a millisecond each, which gives messages made in the same
 * instant a firm order.
 */
const message = (number: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: idOf(number),
  from: 'peer',
  text: `Text ${number}`,
  status: 'delivered',
  time: Date.now(),
  receivedAt: Date.now() + number,
  ...more,
});

/** The device is asked first what it has announced. */
const decided = () => new Promise(resolve => setTimeout(resolve, 10));

const location = { stoppedAt: 1 } as SharedLocation;

test.each<[string, Partial<ChatMessage>, { unread: number; isHeard: boolean }]>([
  ['a text', {}, { unread: 1, isHeard: true }],
  ['a recording', { voice: {} as ChatMessage['voice'] }, { unread: 0, isHeard: true }],
  ['a location that was stopped', { location, text: LOCATION_TEXT }, { unread: 0, isHeard: false }],
  ['words with such a location', { location }, { unread: 1, isHeard: true }],
  ['a message that is deleted already', { deleted: true }, { unread: 0, isHeard: false }],
  ['an own message from another device', { from: 'me' }, { unread: 0, isHeard: false }],
])('%s', async (_name, more, { unread, isHeard }) => {
  const { hub, dialog, peer, hooks } = await openDialog();
  // A read mark of 1 lies before every receivedAt used here, so a row with no unread message owes
  // that to its kind and not to its time.
  hub.seen.noteRead(peer, 1);
  hooks.messages([message(1, more)]);
  expect(dialog.unread).toBe(unread);
  // Without this wait, the expectation of no sound would hold for every row, as the sound is
  // decided later.
  await decided();
  expect(hub.sound).toHaveBeenCalledTimes(isHeard ? 1 : 0);
  expect([hub.toast.text, hub.toast.messagePeer]).toEqual(isHeard ? ['Новое сообщение: a', peer] : ['', undefined]);
});

test('after the clock was ahead and is right again, news count as before', async () => {
  const { hub, peer, hooks } = await openDialog();
  const ahead = Date.now() + 3_600_000;
  const seen = { ...hub.seen.record(), homeAlertsSeenAt: ahead, homeCallAlertsSeenAt: ahead };
  // All marks are put an hour ahead of the clock. Compared with them as they stand, each of the
  // news below would look seen already.
  for (const marks of [seen.reads, seen.homePeerSeenAt, seen.homeVoiceSeenAt]) marks.set(peer, ahead);
  hub.seen.load(seen);
  hooks.messages([message(1), message(2, { voice: {} as ChatMessage['voice'] })]);
  hooks.missed(idOf(3), Date.now());
  expect(hub.alerts.homeAlerts(peer)).toEqual({ text: 1, voice: 1, missed: 1 });
});

test('nobody is told of a history that was just loaded, nor of a chat before their eyes', async () => {
  const { hub, dialog, peer, hooks } = await openDialog();
  hub.seen.noteRead(peer, 1);
  dialog.initialized = false;
  hooks.messages([message(1), message(2)]);
  expect([dialog.unread, hub.toast.text]).toEqual([2, '']);
  dialog.initialized = true;
  hub.markRead(peer);
  // The hook takes the whole list of messages and not just the new ones, so the earlier two are
  // passed again.
  const list = [...dialog.messages, message(3)];
  hooks.messages(list);
  expect([dialog.unread, hub.toast.text]).toEqual([0, '']);
  // The third message is stamped 3 ms after its making, so the read mark has to follow the
  // message's own time and not merely the clock.
  expect(hub.seen.readAt(peer)).toBeGreaterThanOrEqual(list[2]!.receivedAt!);
  await decided();
  expect(hub.sound).not.toHaveBeenCalled();
});

test('the server hears under its own name of a message that was dealt with', async () => {
  const { hub, peer, hooks } = await openDialog();
  await hooks.processed(idOf(1));
  expect(await badgeDeliveries(hub.identity!)).toEqual([`p:${peer}:${idOf(1)}`]);
});

test('once the file of a message has come, its envelope no longer puts off what waits behind it', async () => {
  const { hub, peer, hooks } = await openDialog();
  const envelope = { sender: peer, id: idOf(1), kind: 'message', nonce: '', ciphertext: '' } as const;
  // It comes again with every reply until the file is here.
  for (const _ of [1, 2]) hub.knownEnvelopes.noteOffer([envelope], true);
  expect(hub.knownEnvelopes.pause).toBeGreaterThan(0);
  // The envelope is settled by sender and id alone, and that takes the pause back to zero.
  await hooks.processed(envelope.id);
  expect(hub.knownEnvelopes.pause).toBe(0);
});

test('once a message has left, a call that could not be placed is no news any more', async () => {
  const { hub, dialog, peer, hooks } = await openDialog();
  hooks.call({ ...emptyCall, phase: 'ended', reason: 'Не удалось начать звонок. Попробуйте снова.' });
  dialog.error = 'Не удалось начать звонок. Попробуйте снова.';
  const own = message(1, { from: 'me', status: 'pending' });
  hooks.messages([own]);
  // A pending message has not left the device, so the failed call is still news. Only the step to
  // queued clears the error, notes the failure as dismissed and plays the sound, once for both
  // lists.
  expect(dialog.error).not.toBe('');
  hooks.messages([{ ...own, status: 'queued' }]);
  expect(dialog.error).toBe('');
  expect(hub.callLog.failuresDismissedAt(peer)).toBeGreaterThanOrEqual(dialog.failureTime!);
  expect(hub.sound).toHaveBeenCalledExactlyOnceWith('sent', expect.any(Function));
});

test('a missed call is listed once, and not for a time that is still to come', async () => {
  const { hub, peer, hooks } = await openDialog();
  const now = Date.now();
  hooks.missed(idOf(1), now + 100_000, true);
  // The same id comes again with another time and without video. The first line stays, with video
  // still true, and its time of 100 seconds ahead is brought back to the present.
  hooks.missed(idOf(1), now);
  expect(hub.callLog.entries).toMatchObject([
    { id: idOf(1), peer, incoming: true, video: true, reason: 'Пропущенный звонок' },
  ]);
  expect(hub.callLog.entries[0]!.time).toBeLessThanOrEqual(Date.now());
});

test('an incoming call rings on the device that gets it, and nowhere while another call is on', async () => {
  const { hub, add, peer, hooks } = await openDialog();
  const other = add('b');
  const offer = { type: 'offer', sdp: '', session: idOf(1), voice: false } as const;
  const api = { claimCall: vi.fn(async () => ({ ok: false })), releaseCall: vi.fn(async () => {}) };
  Object.assign(hub, { api });
  expect(await hooks.reserveIncoming(offer)).toBe('elsewhere');
  api.claimCall.mockResolvedValue({ ok: true });
  // Not awaited on purpose: the interruption has to fall between the claim and its answer. The
  // server then grants a call that the device no longer wants, so the claim must be released for
  // another device to take it.
  const late = hooks.reserveIncoming(offer);
  hub.calls.interrupt();
  expect(await late).toBe('elsewhere');
  expect(api.releaseCall).toHaveBeenCalledWith(idOf(1), hub.instance);
  expect(await hooks.reserveIncoming(offer)).toBe('ok');
  expect(hub.calls.active).toBe(peer);
  // The other dialog shares the hub's single active call, which now belongs to the first peer.
  expect(await other.conversation.hooks.reserveIncoming(offer)).toBe('busy');
});

test('a contact who is removed just as they call leaves the device free for others', async () => {
  const { hub, add, peer, hooks } = await openDialog();
  const other = add('b');
  const offer = { type: 'offer', sdp: '', session: idOf(1), voice: false } as const;
  const api = { claimCall: async () => ({ ok: true }), releaseCall: vi.fn(async () => {}) };
  Object.assign(hub, { api });
  const late = hooks.reserveIncoming(offer);
  // The removal overtakes the claim that is still under way. When the grant arrives, the
  // reservation must neither bring the removed peer back as the active call nor keep the claim, or
  // the next caller would hear 'busy'.
  await hub.removal.dropRemovedPeer(peer);
  expect([await late, hub.calls.isCalling]).toEqual(['elsewhere', false]);
  expect(api.releaseCall).toHaveBeenCalledWith(idOf(1), hub.instance);
  expect(await other.conversation.hooks.reserveIncoming(offer)).toBe('ok');
});

test('a call that has ended is listed, and the server hears of it', async () => {
  const { hub, peer, dialog, hooks } = await openDialog();
  const releaseCall = vi.fn(async () => {});
  Object.assign(hub, { api: { releaseCall } });
  hub.timetable.notePresence();
  const call: CallState = { phase: 'calling', session: idOf(1), voice: true };
  hooks.call(call);
  expect([hub.calls.active, hub.timetable.isHeartbeatDue]).toEqual([peer, true]);
  hooks.call({ ...call, phase: 'ended', reason: 'Занято', endReason: 'busy' });
  expect(hub.calls.active).toBeUndefined();
  // The peer is no longer active, but the feedback keeps peer and session, by which the busy tone
  // finds its dialog.
  expect(hub.calls.busyFeedback).toEqual({ peer, session: idOf(1) });
  // The call ended without ever having a startedAt, so its duration is 0.
  expect(hub.callLog.entries).toMatchObject([{ id: idOf(1), incoming: false, reason: 'Занято', duration: 0 }]);
  expect(releaseCall).toHaveBeenCalledExactlyOnceWith(idOf(1), hub.instance);
  expect(dialog.call.phase).toBe('ended');
});

test('a talk has its length when the page is gone before its end, and when the device falls asleep in it', async () => {
  // Only intervals and the date are faked. Timeouts stay real, so awaited work that depends on
  // them can still finish.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { hub, dialog } = await openDialog();
  const startedAt = Date.now();
  dialog.conversation.calls.setCall({ phase: 'active', session: idOf(1), voice: true, startedAt });
  vi.advanceTimersByTime(70_000);
  await hub.savedRecord.writes;
  const { logs } = await readLocalRecord(hub.identity!);
  // After 70 seconds the stored line says 60, the length at the last write. It is already marked
  // as an untold end, in case the page never gets to report one, while the call itself goes on.
  expect(logs).toMatchObject([{ duration: 60, time: startedAt + 60_000, untold: 'ended' }]);
  expect(dialog.call.phase).toBe('active');

  // Setting the clock fires no interval, which is how a sleeping device looks. The ticks that
  // follow meet a gap of eight hours and end the call at the last noted time, so the length stays
  // 60 seconds.
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  vi.advanceTimersByTime(20_000);
  expect(dialog.call.phase).toBe('ended');
  expect(hub.callLog.entries).toMatchObject([{ duration: 60, time: startedAt + 60_000, reason: 'Звонок завершён' }]);
});

test('a chat that closes while the next call is prepared leaves the line of the last one as it is', async () => {
  const { hub, dialog, hooks } = await openDialog();
  const call: CallState = { phase: 'active', session: idOf(1), voice: true, startedAt: Date.now() - 60_000 };
  hooks.call(call);
  const ended: CallState = { ...call, phase: 'ended', reason: 'Звонок завершён' };
  hooks.call(ended);
  const logs = [...hub.callLog.entries];
  expect(logs).toMatchObject([{ duration: 60 }]);
  dialog.call = { phase: 'preparing', session: idOf(2), voice: true };
  // This is the end of session 1 once more, while the dialog already holds session 2. With
  // startedAt at 0 the old length can't be worked out again, so writing the line anew would spoil
  // its 60 seconds.
  hooks.call({ ...ended, startedAt: 0 });
  expect(hub.callLog.entries).toEqual(logs);
});
