import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { connectPhones, newPhone, type Phone, restartableServer, startPhone } from '../phones.fixture';

type Server = Awaited<ReturnType<typeof restartableServer>>;
type CallingPhone = Awaited<ReturnType<typeof withCalls>>;

let folder: string;
let server: Server;
let anna: CallingPhone;
let boris: CallingPhone;

/** To be called before the next phone loads modules of its own. */
async function withCalls(phone: Phone) {
  const { recordSessions } = await import('./call-sessions.fixture');
  const { leave } = await import('@/platform/app-leaving.memory');
  const { provideCallAlerts } = await import('@/calls/state/system-call-host');
  const silent = { sound: false, vibration: false, incomingCalls: false, ringtone: '' };
  provideCallAlerts(() => ({
    current: () => silent,
    load: async () => {},
    ringtone: async () => '',
    look: () => ({ colors: {}, scale: 1 }),
  }));
  return Object.assign(phone, { leave, sessions: recordSessions() });
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  server = await restartableServer(folder);
  anna = await withCalls(await newPhone('Anna', server));
  boris = await withCalls(await newPhone('Boris', server));
  await connectPhones(anna, boris);
  await Promise.all([anna.dialog(boris), boris.dialog(anna)]);
});

afterAll(async () => {
  anna.hub.close();
  boris.hub.close();
  await server.close();
  await rm(folder, { recursive: true });
});

const other = (phone: Phone) => (phone === anna ? boris : anna);
const callOf = (phone: Phone) => phone.hub.dialogs.get(other(phone).key)!.call;

async function phasesBecome(ofAnna: string, ofBoris: string): Promise<void> {
  await vi.waitFor(() => expect([callOf(anna).phase, callOf(boris).phase]).toEqual([ofAnna, ofBoris]));
}

/** The newest line in the list of calls. */
const logged = (phone: Phone) => phone.hub.callLog.entries[0]!.reason;

const LOST = 'Не удалось восстановить соединение. Позвоните ещё раз.';

test.each([
  ['one of them hangs up', () => boris.hub.hangup(anna.key), 'Звонок завершён'],
  ['the connection is lost', () => boris.sessions.at(-1)!.callbacks.ended(LOST), LOST],
])('two people talk until %s', async (_what, end, ofBoris) => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  await boris.hub.accept(anna.key);
  await phasesBecome('connecting', 'connecting');
  for (const { sessions } of [anna, boris]) sessions.at(-1)!.callbacks.connected();
  await phasesBecome('active', 'active');
  await end();
  await phasesBecome('ended', 'ended');
  expect([logged(anna), logged(boris)]).toEqual(['Собеседник завершил звонок', ofBoris]);
  // Otherwise the call would just vanish.
  if (ofBoris === LOST) expect(boris.hub.toast.text).toBe(LOST);
  for (const { sessions } of [anna, boris]) expect(sessions.at(-1)!.close).toHaveBeenCalled();
});

test.each([-20, 0, 20])('two who call each other at the same moment get one call (%i ms apart)', async apart => {
  const known = [...anna.hub.callLog.entries, ...boris.hub.callLog.entries].length;
  const [first, second] = apart < 0 ? [boris, anna] : [anna, boris];
  const earlier = first.hub.call(second.key);
  await new Promise(resolve => setTimeout(resolve, Math.abs(apart)));
  await Promise.all([earlier, second.hub.call(first.key)]);
  await vi.waitFor(() => {
    expect([callOf(anna).phase, callOf(boris).phase].sort()).toEqual(['incoming', 'ringing']);
    expect(callOf(anna).session).toBe(callOf(boris).session);
  });
  const called = callOf(anna).phase === 'incoming' ? anna : boris;
  await called.hub.accept(other(called).key);
  await phasesBecome('connecting', 'connecting');
  // Nothing is told any more of the call before.
  expect(boris.hub.toast.text).toBe('');
  expect([...anna.hub.callLog.entries, ...boris.hub.callLog.entries]).toHaveLength(known);
  await anna.hub.hangup(boris.key);
  await phasesBecome('ended', 'ended');
});

test.each([
  ['the caller gives up', () => anna.hub.hangup(boris.key), 'Звонок завершён', 'Пропущенный звонок'],
  ['the other one declines', () => boris.hub.hangup(anna.key), 'Звонок отклонён', 'Вы отклонили звонок'],
])('a call ends on both sides when %s', async (_who, hangUp, ofAnna, ofBoris) => {
  await anna.hub.call(boris.key, true, true);
  await phasesBecome('ringing', 'incoming');
  await hangUp();
  await phasesBecome('ended', 'ended');
  await vi.waitFor(() => expect([logged(anna), logged(boris)]).toEqual([ofAnna, ofBoris]));
  expect(callOf(boris)).toMatchObject({ video: true, endReason: expect.stringMatching('declined|cancelled') });
});

test('a call that is given up before the server has answered leaves no trace but its own line', async () => {
  const [api, known] = [anna.hub.api!, anna.hub.callLog.entries];
  let answer = () => {};
  const asked = new Promise<void>(resolve => {
    answer = resolve;
  });
  vi.spyOn(api, 'claimCall').mockReturnValueOnce(asked.then(() => ({ ok: true })));
  const release = vi.spyOn(api, 'releaseCall');
  const calling = anna.hub.call(boris.key);
  await anna.hub.hangup(boris.key);
  release.mockClear();
  answer();
  await calling;
  // Otherwise the server would take the two for busy.
  expect(release).toHaveBeenCalledWith(callOf(anna).session, anna.hub.instance);
  expect(callOf(anna).phase).toBe('ended');
  expect(anna.hub.callLog.entries).toEqual([expect.objectContaining({ incoming: false, duration: 0 }), ...known]);
});

test.each([
  ['talks', () => vi.spyOn(anna.hub.api!, 'claimCall').mockResolvedValueOnce({ ok: false, busy: true, party: 'peer' })],
  ['is being called', () => boris.hub.calls.enter('c'.repeat(64))],
])('whoever %s with somebody else finds the call among the missed ones', async (_what, occupy) => {
  occupy();
  await anna.hub.call(boris.key);
  await vi.waitFor(() => expect(logged(anna)).toBe('Абонент разговаривает'));
  const { id } = anna.hub.callLog.entries[0]!;
  await vi.waitFor(() => expect(boris.hub.callLog.entries[0]).toMatchObject({ id, reason: 'Пропущенный звонок' }));
  boris.hub.calls.leave('c'.repeat(64));
});

test('whoever answers just as the caller gives up has missed the call', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  await anna.hub.api!.releaseCall(callOf(anna).session, anna.hub.instance);
  await boris.hub.accept(anna.key);
  expect([callOf(boris).reason, logged(boris)]).toEqual(['Собеседник отменил звонок', 'Пропущенный звонок']);
  await anna.hub.hangup(boris.key);
  await phasesBecome('ended', 'ended');
});

test.each([
  ['does not reach the server', () => Promise.reject(new Error('No network')), 'No network'],
  ['gets no answer', () => new Promise(() => {}), undefined],
])('the phone stops ringing when the decline %s', async (_what, decline, failure) => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  vi.spyOn(boris.hub.api!, 'nativeCallEnd').mockImplementationOnce(decline);
  const hangup = boris.hub.hangup(anna.key);
  if (failure) await expect(hangup).rejects.toThrow(failure);
  await phasesBecome('ended', 'ended');
  expect([logged(anna), logged(boris)]).toEqual(['Звонок отклонён', 'Вы отклонили звонок']);
});

test.each([
  [{ busy: true, party: 'peer' }, 'Абонент разговаривает', '', 1],
  [{ busy: true, party: 'self' }, 'Звонок уже открыт на другом экране', 'Звонок уже открыт на другом экране', 0],
])('a call that the server refuses says who is busy (%o)', async (claim, reason, toast, lines) => {
  const known = anna.hub.callLog.entries.length;
  anna.hub.toast.say('');
  vi.spyOn(anna.hub.api!, 'claimCall').mockResolvedValueOnce({ ok: false, ...claim });
  await anna.hub.call(boris.key);
  expect(callOf(anna)).toMatchObject({ phase: 'ended', reason });
  expect(anna.hub.toast.text).toBe(toast);
  expect(anna.hub.callLog.entries).toHaveLength(known + lines);
  expect(anna.hub.calls.busyFeedback?.session).toBe(lines ? callOf(anna).session : undefined);
  expect(anna.hub.calls.active).toBeUndefined();
});

test('a call that the phone itself declines ends everywhere', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  const { key: owner, hub } = boris;
  const { session } = callOf(boris);
  const terminal = { owner, instance: hub.instance, session, peer: anna.key, terminalReason: 'declined' };
  await hub.endNativeCall(terminal);
  await phasesBecome('ended', 'ended');
  expect([logged(anna), logged(boris)]).toEqual(['Звонок отклонён', 'Вы отклонили звонок']);
  await expect(hub.endNativeCall({ ...terminal, owner: anna.key })).rejects.toThrow('другому профилю');
});

test('a session without sound makes way for a call', async () => {
  const { conversation } = anna.hub.dialogs.get(boris.key)!;
  conversation.calls.setCall({ phase: 'active', session: 'c'.repeat(32), voice: false });
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  expect(callOf(boris).voice).toBe(true);
  expect([anna.hub.calls.upgrading, anna.hub.toast.text]).toEqual([undefined, '']);
  await anna.hub.hangup(boris.key);
  await phasesBecome('ended', 'ended');
});

test('whoever was called while the app was dead hears of it, once', async () => {
  boris.hub.alerts.dismissHomeAlerts(anna.key);
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  const left = boris.kill();
  await anna.hub.hangup(boris.key);
  boris = await withCalls(await startPhone('Boris', server, left));
  await boris.dialog(anna);
  await vi.waitFor(() => {
    expect(logged(boris)).toBe('Пропущенный звонок');
    expect(boris.hub.alerts.missedHomeCalls(anna.key)).toBe(1);
  });
  boris.hub.alerts.dismissHomeAlerts(anna.key);
  expect(boris.hub.alerts.missedHomeCalls(anna.key)).toBe(0);
});

test('a call rings on when the app is started anew, and on all devices until one of them answers', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  const left = boris.kill();
  const tablet = await withCalls(await startPhone('Tablet', server, left));
  boris = await withCalls(await startPhone('Boris', server, left));
  await phasesBecome('ringing', 'incoming');
  const ofTablet = () => tablet.hub.dialogs.get(anna.key)!.call.phase;
  await vi.waitFor(() => expect(ofTablet()).toBe('incoming'));

  await boris.hub.accept(anna.key);
  await phasesBecome('connecting', 'connecting');
  await vi.waitFor(() => expect(ofTablet()).toBe('idle'));
  expect(logged(tablet)).toBe('Вы ответили на другом устройстве');
  // What belongs to the call is left to the device that has it.
  await anna.hub.hangup(boris.key);
  await phasesBecome('ended', 'ended');
  tablet.hub.close();
});

test.each(['declines it late', 'rang on without a network'])(
  'a call that one device has answered is left to it by another one that %s',
  async what => {
    await anna.hub.call(boris.key);
    await phasesBecome('ringing', 'incoming');
    const left = boris.kill();
    const tablet = await withCalls(await startPhone('Tablet', server, left));
    const { conversation } = await tablet.dialog(anna);
    // What it has asked before, it hears while the other one starts.
    vi.spyOn(tablet.hub.api!, 'nativeCallStatus').mockResolvedValue({ active: true });
    boris = await withCalls(await startPhone('Boris', server, left));
    await vi.waitFor(() => expect(conversation.calls.call.phase).toBe('incoming'));
    await phasesBecome('ringing', 'incoming');

    await boris.hub.accept(anna.key);
    await phasesBecome('connecting', 'connecting');
    if (what === 'declines it late') await tablet.hub.hangup(anna.key);
    else {
      const send = vi.spyOn(conversation.server!, 'send').mockRejectedValue(new Error('No network'));
      await expect(conversation.calls.hangup('Пропущенный звонок')).rejects.toThrow('No network');
      send.mockRestore();
      tablet.hub.wake();
      await vi.waitFor(() => expect(tablet.hub.callLog.entries[0]).not.toHaveProperty('untold'));
    }
    await anna.hub.poll();
    await phasesBecome('connecting', 'connecting');
    // Otherwise it would take what is said in the call away from the one that has it.
    expect(conversation.calls.call.phase).toBe('idle');
    await anna.hub.hangup(boris.key);
    await phasesBecome('ended', 'ended');
    tablet.hub.close();
  },
);

test('whoever closes the app hangs up, and finds the call in the list', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  anna.leave();
  await phasesBecome('ended', 'ended');
  expect(logged(boris)).toBe('Пропущенный звонок');

  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  await boris.hub.accept(anna.key);
  await phasesBecome('connecting', 'connecting');
  const { session } = callOf(anna);
  await anna.hub.savedRecord.writes;
  // Too fast for a last word: the next start has it.
  anna = await withCalls(await startPhone('Anna', server, anna.kill()));
  await phasesBecome('idle', 'ended');
  expect(logged(boris)).toBe('Собеседник завершил звонок');
  expect(anna.hub.callLog.entries[0]).toMatchObject({ id: session, reason: 'Звонок завершён' });
});

test('whoever hangs up without a network is heard as soon as there is one', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  const { session } = callOf(anna);
  const send = vi.spyOn(anna.hub.dialogs.get(boris.key)!.conversation.server!, 'send');
  send.mockRejectedValue(new Error('No network'));
  await expect(anna.hub.hangup(boris.key)).rejects.toThrow('No network');
  expect(anna.hub.callLog.entries[0]).toMatchObject({ id: session, untold: 'missed' });
  send.mockRestore();
  anna.hub.wake();
  await phasesBecome('ended', 'ended');
  await vi.waitFor(() => expect(logged(boris)).toBe('Пропущенный звонок'));
  await vi.waitFor(() => expect(anna.hub.callLog.entries[0]).not.toHaveProperty('untold'));
});

test('a call that the server calls over was taken back, whichever of the two is heard first', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  const { session } = callOf(anna);
  await anna.hub.api!.releaseCall(session, anna.hub.instance);
  boris.hub.system!.check();
  await vi.waitFor(() => expect(callOf(boris)).toMatchObject({ phase: 'ended', endReason: 'cancelled' }));
  await anna.hub.hangup(boris.key);
  expect(callOf(boris).reason).toBe('Собеседник отменил звонок');
  expect(logged(boris)).toBe('Пропущенный звонок');
});

test('a call rings on while the server is started anew, and can be answered', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  await server.close();
  await server.start();
  for (const phone of [anna, boris]) {
    const isOn = () => phone.hub.api!.nativeCallStatus(callOf(phone).session, other(phone).key);
    await vi.waitFor(async () => expect(await isOn()).toEqual({ active: true }));
    phone.hub.system!.check();
    await phone.hub.poll();
  }
  await boris.hub.accept(anna.key);
  await phasesBecome('connecting', 'connecting');
  await anna.hub.hangup(boris.key);
  await phasesBecome('ended', 'ended');
});

test('a call that nobody took back does not keep the next one from ringing', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  const { session } = callOf(boris);
  const left = anna.kill();
  anna = await withCalls(await startPhone('Anna', server, left));
  await anna.dialog(boris);
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  expect(callOf(boris).session).not.toBe(session);
  await anna.hub.hangup(boris.key);
  await phasesBecome('ended', 'ended');
});
