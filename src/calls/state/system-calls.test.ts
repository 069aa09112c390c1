import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { receptionWork } from '@/android/reception/reception-work';
import { hearServerTime, sharedTime } from '@/basics/shared-time';
import { resetDevice, sealed } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import type { AndroidAction } from '@/native/android-runtime';
import { provideNativeModule } from '@/native/find-module.memory';
import { appState } from '@/platform/app-state.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { CALL_MISSED } from './call-ends';
import type { CallLogEntry } from './call-log-entry';
import type { CallState } from './call-state';
import { provideCallAlerts, type SystemCallDialog } from './system-call-host';
import { systemCalls } from './system-calls';

const PEER = 'b'.repeat(64);
const alerts = { sound: true, vibration: true, incomingCalls: true, ringtone: 'neutral-call' };

/** A phone's service that notes what it is told. */
function newPhone() {
  const told: string[] = [];
  const actions: AndroidAction[] = [];
  const note = (name: string) => async (call: unknown) => {
    told.push(`${name} ${typeof call === 'string' ? call : (call as { session: string }).session}`);
  };
  const reportIncomingCall = vi.fn(note('ring'));
  const callVisibility = vi.fn(async () => ({ callScreen: false, appForeground: appState.current === 'active' }));
  provideNativeModule('RuzeZivuvorIzovera', {
    addListener: (event: string, listener: () => void) => {
      if (event === 'callAction') phone.look = listener;
      return { remove() {} };
    },
    notificationStatus: async () => ({}),
    callVisibility,
    consumeAction: async () => actions.shift(),
    stopBackground: async () => {},
    outgoingCall: note('hold'),
    reportIncomingCall,
    connectedCall: note('connected'),
    finishCall: note('finish'),
    notifyMissedCall: note('missed'),
  });
  const phone = { told, actions, reportIncomingCall, callVisibility, look() {} };
  return phone;
}

function newHub(call: Partial<CallState>) {
  const contact = { publicKey: PEER, name: 'Boris' };
  const conversation = {
    calls: {
      finish: vi.fn((reason: string) => change({ phase: 'ended', reason })),
      giveUpRinging: vi.fn(() => change({ phase: 'ended' })),
      leaveToOther: vi.fn(() => change({ phase: 'idle' })),
      mute: vi.fn(),
      setCameraEnabled: vi.fn(),
      videoStreams: () => ({}),
    },
  };
  const dialog = {
    contact,
    conversation,
    initialized: true,
    offer: {},
    call: { phase: 'incoming', session: 'a', voice: true, incoming: true, ...call } as CallState,
  };
  const change = (next: Partial<CallState>) => {
    dialog.call = { ...dialog.call, ...next };
  };
  const hub = {
    dialogs: new Map<string, SystemCallDialog>([[PEER, dialog]]),
    callLog: { entries: [] as CallLogEntry[] },
    calls: { active: PEER },
    api: { nativeCallStatus: vi.fn(async () => ({ active: true }) as object) },
    wake: vi.fn(),
    accept: vi.fn(async () => change({ phase: 'connecting' })),
    hangup: vi.fn(async () => change({ phase: 'ended' })),
  };
  return { hub, conversation, change };
}

let phone: ReturnType<typeof newPhone>;
let calls: ReturnType<typeof systemCalls>;
const start = async (hub: ReturnType<typeof newHub>['hub']) => {
  calls = systemCalls(hub);
  await settle();
};
const settle = async () => {
  phone.look();
  await vi.advanceTimersByTimeAsync(1);
  await receptionWork.runPhases(['notification']);
};

beforeEach(() => {
  vi.useFakeTimers();
  resetDevice();
  phone = newPhone();
  provideCallAlerts(() => ({
    current: () => alerts,
    load: async () => {},
    ringtone: async () => 'file:///ring',
    look: () => ({ colors: {}, scale: 1 }),
  }));
});
afterEach(() => {
  calls.close();
  appState.change('active');
  alerts.sound = true;
  vi.useRealTimers();
});

test('a call rings once, anew when it is to ring otherwise, and is let go of when it ends', async () => {
  const { hub, change } = newHub({});
  await start(hub);
  await settle();
  expect(phone.told).toEqual(['ring a']);
  await vi.advanceTimersByTimeAsync(3000);
  alerts.sound = false;
  await settle();
  const [first, second] = phone.reportIncomingCall.mock.calls.map(([call]) => call as { expiresAt: number });
  expect(second).toEqual({ ...first, sound: false });
  change({ phase: 'active' });
  await settle();
  change({ phase: 'ended' });
  await settle();
  expect(phone.told).toEqual(['ring a', 'ring a', 'connected a', 'finish a']);
});

test.each([
  [undefined, 'giveUpRinging', []],
  ['declined', 'finish', ['Вы отклонили звонок']],
] as const)('what the server calls over doesn’t ring (%s)', async (reason, end, said) => {
  const { hub, conversation } = newHub({});
  hub.api.nativeCallStatus.mockResolvedValue({ active: false, reason });
  await start(hub);
  expect(conversation.calls[end]).toHaveBeenCalledWith(...said);
  expect(phone.told).not.toContain('ring a');
});

test.each([
  ['is slow', () => new Promise<object>(() => {})],
  ['fails', () => Promise.reject(new Error('No network'))],
])('a call rings although the server %s to say how it stands', async (_what, answer) => {
  const { hub } = newHub({});
  hub.api.nativeCallStatus.mockImplementation(answer);
  phone.look();
  calls = systemCalls(hub);
  calls.sync();
  await vi.advanceTimersByTimeAsync(1001);
  expect(phone.told).toEqual(['ring a']);
});

test('an own call that was declined at the server ends here', async () => {
  const { hub, conversation } = newHub({ phase: 'ringing', incoming: false });
  await start(hub);
  await calls.begin('a', PEER, 'Boris', false);
  expect(conversation.calls.finish).not.toHaveBeenCalled();
  hub.api.nativeCallStatus.mockResolvedValue({ active: false, reason: 'declined' });
  await vi.advanceTimersByTimeAsync(3000);
  await settle();
  // As it does when the contact's own signal comes first: then it can be placed again.
  expect(conversation.calls.finish).toHaveBeenCalledWith('Звонок отклонён', 'declined');
});

test.each([-600_000, 600_000])(
  'a phone whose clock is wrong by %i ms tells of calls missed since its start',
  async wrongBy => {
    await nativeProfile.initialize();
    const identity = await getIdentity();
    const url = 'https://rivu.test';
    await keyValueStore.setItem(`roda.server-access.v1:${identity.publicKey}`, sealed({ url }, identity));
    await keyValueStore.setItem(`roda.auth.v1:${identity.publicKey}:${url}/`, sealed('e'.repeat(64), identity));
    hearServerTime(Date.now() - wrongBy, Date.now());
    const missed = (id: string, time: number) =>
      ({
        id,
        peer: PEER,
        name: 'Boris',
        time,
        incoming: true,
        video: false,
        reason: CALL_MISSED,
        duration: 0,
      }) as const;

    const { hub } = newHub({ phase: 'idle', session: '' });
    hub.callLog.entries = [missed('earlier', sharedTime() - 60_000)];
    await start(hub);
    hub.callLog.entries = [missed('new', sharedTime()), ...hub.callLog.entries];
    await settle();
    hearServerTime(Date.now(), Date.now());
    expect(phone.told).toEqual(['missed new']);
  },
);

test('the service is asked for nothing while only messages come', async () => {
  const { hub, change } = newHub({ phase: 'active' });
  await start(hub);
  const { callVisibility } = phone;
  const looksAfter = async (happen: () => void) => {
    callVisibility.mockClear();
    happen();
    calls.sync();
    await vi.advanceTimersByTimeAsync(1);
    return callVisibility.mock.calls.length;
  };
  await looksAfter(() => {});
  expect(await looksAfter(() => {})).toBe(0);
  expect(await looksAfter(() => change({ phase: 'ended' }))).toBe(1);
});

test('a call that has ended before it was reported is let go of at once', async () => {
  const { hub } = newHub({ phase: 'ended', incoming: false, session: 'b' });
  await start(hub);
  await calls.begin('a', PEER, 'Boris', false);
  expect(phone.told.slice(-2)).toEqual(['hold a', 'finish a']);
});

test('the user answers once the app is in sight, and ends the call', async () => {
  const { hub } = newHub({});
  await start(hub);
  appState.change('background');
  const action = (id: string, kind: string, session = 'a') => ({ id, kind, session, peer: PEER });
  phone.actions.push(action('1', 'answer'), action('2', 'end', 'old'));
  await settle();
  expect(hub.accept).not.toHaveBeenCalled();
  expect(phone.told).toContain('finish old');
  appState.change('active');
  await settle();
  expect(hub.accept).toHaveBeenCalledOnce();
  phone.actions.push(action('3', 'end'));
  await settle();
  await settle();
  expect(hub.hangup).toHaveBeenCalledOnce();
});
