import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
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
  return Object.assign(phone, { sessions: recordSessions() });
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  server = await restartableServer(folder);
  anna = await withCalls(await newPhone('Anna', server));
  boris = await withCalls(await newPhone('Boris', server));
  await connectPhones(anna, boris);
  await Promise.all([anna.dialog(boris), boris.dialog(anna)]);
}, 30_000);

afterAll(async () => {
  anna.hub.close();
  boris.hub.close();
  await server.close();
  await rm(folder, { recursive: true });
});

const other = (phone: Phone) => (phone === anna ? boris : anna);
const callOf = (phone: Phone) => phone.hub.dialogs.get(other(phone).key)!.call;

async function phasesBecome(ofAnna: string, ofBoris: string): Promise<void> {
  await vi.waitFor(() => expect([callOf(anna).phase, callOf(boris).phase]).toEqual([ofAnna, ofBoris]), 5000);
}

/** The newest line in the list of calls. */
const logged = (phone: Phone) => phone.hub.logs[0]!.reason;

test('two people talk until one of them hangs up', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  await boris.hub.accept(anna.key);
  await phasesBecome('connecting', 'connecting');
  for (const { sessions } of [anna, boris]) sessions.at(-1)!.callbacks.connected();
  await phasesBecome('active', 'active');
  await boris.hub.hangup(anna.key);
  await phasesBecome('ended', 'ended');
  expect([logged(anna), logged(boris)]).toEqual(['Собеседник завершил звонок', 'Звонок завершён']);
  for (const { sessions } of [anna, boris]) expect(sessions.at(-1)!.close).toHaveBeenCalled();
});

test.each([-20, 0, 20])('two who call each other at the same moment get one call (%i ms apart)', async apart => {
  const known = [...anna.hub.logs, ...boris.hub.logs].length;
  const [first, second] = apart < 0 ? [boris, anna] : [anna, boris];
  const earlier = first.hub.call(second.key);
  await new Promise(resolve => setTimeout(resolve, Math.abs(apart)));
  await Promise.all([earlier, second.hub.call(first.key)]);
  await vi.waitFor(() => {
    expect([callOf(anna).phase, callOf(boris).phase].sort()).toEqual(['incoming', 'ringing']);
    expect(callOf(anna).session).toBe(callOf(boris).session);
  }, 5000);
  const called = callOf(anna).phase === 'incoming' ? anna : boris;
  await called.hub.accept(other(called).key);
  await phasesBecome('connecting', 'connecting');
  expect([...anna.hub.logs, ...boris.hub.logs]).toHaveLength(known);
  await anna.hub.hangup(boris.key);
  await phasesBecome('ended', 'ended');
});

test.each([
  ['the caller gives up', () => anna.hub.hangup(boris.key), 'Звонок завершён', 'Собеседник отменил звонок'],
  ['the other one declines', () => boris.hub.hangup(anna.key), 'Звонок отклонён', 'Вы отклонили звонок'],
])('a call ends on both sides when %s', async (_who, hangUp, ofAnna, ofBoris) => {
  await anna.hub.call(boris.key, true, true);
  await phasesBecome('ringing', 'incoming');
  await hangUp();
  await phasesBecome('ended', 'ended');
  expect([logged(anna), logged(boris)]).toEqual([ofAnna, ofBoris]);
  expect(callOf(boris)).toMatchObject({ video: true, endReason: expect.stringMatching('declined|cancelled') });
});

test('whoever was called while the app was dead hears of it, once', async () => {
  await anna.hub.call(boris.key);
  await phasesBecome('ringing', 'incoming');
  const left = boris.kill();
  await anna.hub.hangup(boris.key);
  boris = await withCalls(await startPhone('Boris', server, left));
  await boris.dialog(anna);
  await vi.waitFor(() => expect(logged(boris)).toBe('Пропущенный звонок'), 5000);
  expect(boris.hub.missedHomeCalls(anna.key)).toBe(1);
  boris.hub.dismissHomeAlerts(anna.key);
  expect(boris.hub.missedHomeCalls(anna.key)).toBe(0);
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
});
