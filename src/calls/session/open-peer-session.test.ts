import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import type { SessionDescription } from '@/model/calls/session-description';
import { provideNativeModule } from '@/native/find-module.memory';
import { appState } from '@/platform/app-state.memory';
import { devicePermissions } from '@/platform/device-permission.memory';
import { captureDevice, createMemoryTrack, type MemoryTrack } from '@/platform/media-stream.memory';
import { type MemoryConnection, peerConnections } from '@/platform/peer-connection.memory';
import { openPeerSession } from './open-peer-session';
import type { PeerSession, PeerSessionCallbacks } from './peer-session';

const id = 'a'.repeat(32);
const RELAY = { urls: ['turn:relay.example:3478'], username: 'anna', credential: 'secret' };

/** How often a call's audio was begun on the phone, and not yet ended. */
let audioSessions = 0;
const phone = {
  async beginAudio() {
    audioSessions++;
  },
  async endAudio() {
    audioSessions--;
  },
  outputs: async () => ({ supported: true, selected: 'receiver', devices: [] }),
  select: async (selected: string) => ({ supported: true, selected, devices: [] }),
  addListener: () => ({ remove() {} }),
};

type Told = { [Name in keyof PeerSessionCallbacks]: ReturnType<typeof vi.fn> };
let told: Told;
let session: PeerSession;

function open(routing: 'relay' | 'direct-preferred' = 'relay'): PeerSession {
  const spies: Partial<Told> = {};
  // Makes a spy when a callback is first looked up and keeps it, so the session and the test see
  // the same one. Each answers with a relay, which serves the callback that is asked for fresh
  // servers.
  told = new Proxy(spies, { get: (_, name: keyof Told) => (spies[name] ??= vi.fn(async () => [RELAY])) }) as Told;
  const callbacks = told as unknown as PeerSessionCallbacks;
  session = openPeerSession({ mode: 'vps-relay', iceServers: [RELAY], qualityMode: 'auto', routing, callbacks });
  return session;
}

const connection = (): MemoryConnection => peerConnections.at(-1)!;
/**
 * Ended tracks stay in the list, in the order they were opened: the length counts the microphones
 * or cameras so far, and the last is the newest.
 */
const tracks = (kind: 'audio' | 'video') =>
  captureDevice.opened.flatMap(stream => stream.getTracks() as MemoryTrack[]).filter(track => track.kind === kind);
const last = (name: keyof Told) => told[name].mock.lastCall?.[0];
const passTime = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);

async function describe(type: 'offer' | 'answer', video = false): Promise<SessionDescription> {
  const other = openPeerSession({
    mode: 'vps-relay',
    iceServers: [RELAY],
    qualityMode: 'auto',
    routing: 'relay',
    callbacks: new Proxy({}, { get: () => () => {} }) as PeerSessionCallbacks,
  });
  // Asks for an offer even when an answer is wanted, and only the type is changed below. Both
  // sides use the same `id`, without which the answer would be refused.
  const description = await other.offer(id, true, video, true);
  other.close();
  // Forgets the contact's devices, so that `tracks` finds those of the session under test alone.
  captureDevice.opened.length = 0;
  return { ...description, type };
}

function become(state: string): void {
  connection().connectionState = state;
  connection().report('connectionstatechange');
}

/** Anna's call that Boris has taken. */
async function talk(video = false): Promise<void> {
  const answer = await describe('answer', video);
  await open().offer(id, true, video, true);
  await session.applyAnswer(answer);
  // The statistics are in place before `connected` is reported, so that a look at the route finds
  // a relayed one.
  choosePath('relay');
  become('connected');
  await passTime();
}

/**
 * The transport names the pair, and the pair names both ends. Only the type of the local end
 * changes, while the contact's stays `host`.
 */
function choosePath(type: string, currentRoundTripTime?: number): void {
  connection().statistics = [
    { id: 'T', type: 'transport', selectedCandidatePairId: 'P' },
    { id: 'P', type: 'candidate-pair', localCandidateId: 'L', remoteCandidateId: 'R', currentRoundTripTime },
    { id: 'L', type: 'local-candidate', candidateType: type },
    { id: 'R', type: 'remote-candidate', candidateType: 'host' },
  ] as never;
}

beforeEach(() => {
  vi.useFakeTimers();
  applyLanguage('ru');
  provideNativeModule('RuzeZivuvorIzovera', phone);
  captureDevice.opened.length = 0;
  devicePermissions.granted.clear();
  devicePermissions.willGrant = true;
});
afterEach(async () => {
  session.close();
  // Lets what `close` has set going come to its end, before the tracks and audio sessions are
  // counted.
  await passTime();
  // Whatever has happened, nobody listens or watches any longer.
  expect([...tracks('audio'), ...tracks('video')].filter(({ readyState }) => readyState === 'live')).toEqual([]);
  expect(audioSessions).toBe(0);
  appState.change('active');
  vi.useRealTimers();
});

test('a call that is over at any moment of its opening leaves no device on', async () => {
  const offer = await describe('offer', true);
  // Both functions read `session` when they are called, so each round works on the one that `open`
  // has just made.
  for (const begin of [() => session.offer(id, true, true, true), () => session.accept(offer)]) {
    for (let moment = 0; moment < 80; moment++) {
      open();
      // Both outcomes are taken at once, so a refusal that comes during the turns below isn't
      // reported as unhandled.
      const agreed = begin().then(
        () => 'agreed',
        (failure: Error) => failure.message,
      );
      // Each await lets one turn of the promise queue pass. With 0 to 79 turns, the call is closed
      // at 80 different moments of its opening, for the caller and for the called.
      for (let turn = 0; turn < moment; turn++) await Promise.resolve();
      session.close();
      await passTime();
      expect(await agreed).toMatch(/^(agreed|Вызов отменён\.)$/);
      expect([...tracks('audio'), ...tracks('video')].every(({ readyState }) => readyState === 'ended')).toBe(true);
      expect(audioSessions).toBe(0);
    }
  }
});

test('"mute" holds before there is a microphone, and for the one that replaces it', async () => {
  open().mute(true);
  await session.offer(id, true, false, true);
  expect(tracks('audio').map(({ enabled }) => enabled)).toEqual([false]);
  expect(last('microphone')).toBe('muted');
  session.mute(false);
  const recovery = session.recoverMicrophone();
  // Comes while the second microphone is still being opened: it must start muted, although sound
  // was on when the recovery began.
  session.mute(true);
  await recovery;
  expect(tracks('audio').map(({ enabled, readyState }) => [enabled, readyState])).toEqual([
    [false, 'ended'],
    [false, 'live'],
  ]);
});

test('a microphone that is lost is replaced by itself, once', async () => {
  await talk();
  tracks('audio')[0]!.end();
  expect(last('microphone')).toBe('interrupted');
  captureDevice.failure = new Error('busy');
  // The 900 ms are the delay before a lost microphone is replaced by itself. That attempt meets
  // the failure, and the 10 seconds after it show that no other follows, though the device would
  // work again.
  await passTime(900);
  captureDevice.failure = undefined;
  await passTime(10_000);
  expect(last('microphone')).toBe('interrupted');
  await session.recoverMicrophone();
  expect(last('microphone')).toBe('ready');
  // The recovery by hand has ended with a working track, which gives the automatic attempt back.
  tracks('audio').at(-1)!.mute(true);
  await passTime(900);
  // The first, the one opened by hand and the one that replaced it. The failed attempt has added
  // none.
  expect(tracks('audio')).toHaveLength(3);
  expect(last('microphone')).toBe('ready');
});

test.each([
  ['relay', 0.0456, 'turn', 'Через VPS · RTT 46 мс'],
  ['unheard-of', undefined, 'unknown', 'Соединение установлено · маршрут уточняется'],
  ['srflx', undefined, 'unknown', 'Соединение остановлено: маршрут не соответствует выбранному режиму.'],
])('a relayed call over "%s" is %s', async (type, roundTrip, route, status) => {
  await talk();
  expect(told.connected).toHaveBeenCalledOnce();
  become('disconnected');
  // Changes the route of a call that is already connected. The round trip is in seconds: 0.0456
  // becomes 46 ms.
  choosePath(type, roundTrip);
  become('connected');
  await passTime();
  expect([last('route'), last('status')]).toEqual([route, status]);
  expect(told.connected).toHaveBeenCalledOnce();
  // A type that isn't known leaves the call up with its route unclear, while `srflx` is a direct
  // way and ends a relayed call.
  expect(last('ended')).toBe(type === 'srflx' ? 'Выбранный способ связи недоступен.' : undefined);
});

test.each([
  [{ session: 'b'.repeat(32) }, 'Ответ относится к другому соединению.'],
  [{ iceProtocol: undefined }, 'Версия звонка изменилась. Обновите «RUVI» у собеседника и повторите вызов.'],
  [{ video: true }, 'Для видеозвонка обновите «RUVI» на обоих устройствах.'],
])('an answer to something else ends the call (%o)', async (change, message) => {
  const answer = await describe('answer');
  await open().offer(id, true, false, true);
  await expect(session.applyAnswer({ ...answer, ...change } as SessionDescription)).rejects.toThrow(message);
  expect(connection().connectionState).toBe('closed');
});

test('whoever takes no candidates by themselves gets all of them at once, relayed', async () => {
  // The last argument says that the contact can't take candidates one by one. The offer is then
  // relayed, although a direct way was preferred.
  const offered = open('direct-preferred').offer(id, true, false, false);
  await passTime();
  const { localDescription } = connection();
  const found = 'a=candidate:1 1 udp 1 192.0.2.1 5000 typ relay raddr 10.0.0.7 rport 9\r\n';
  // The candidate is written into the description by hand. The offer is still waiting and reads it
  // from there once the time below has passed.
  connection().localDescription = { ...localDescription!, sdp: localDescription!.sdp + found };
  await passTime(15_000);
  const offer = await offered;
  expect(offer).toMatchObject({ callRouting: 'relay', sdp: expect.stringContaining('typ relay raddr 0.0.0.0') });
  expect(offer).not.toHaveProperty('iceProtocol');
  // An answer without `iceProtocol` is right here, as the offer had none either. After an offer
  // that has it, the same answer is refused.
  await session.applyAnswer({ ...(await describe('answer')), iceProtocol: undefined } as never);
});

test('a camera that is overtaken or out of sight is off', async () => {
  await talk(true);
  expect(last('camera')).toBe('on');
  const switching = session.switchCamera();
  await expect(session.setCameraEnabled(true)).rejects.toThrow('Камера ещё включается.');
  await session.setCameraEnabled(false);
  // The switch that was overtaken settles without an error, and it must not turn the camera on
  // again after the user has turned it off.
  await switching;
  expect(last('camera')).toBe('off');
  expect(session.videoStreams().local).toBeUndefined();

  await session.setCameraEnabled(true);
  appState.change('background');
  // Checked before any time passes: the camera has to stop at the change itself, not in a later
  // step.
  expect(tracks('video').every(({ readyState }) => readyState === 'ended')).toBe(true);
  appState.change('active');
  await passTime();
  // Coming back doesn't turn on a camera that was on before. Only a call whose picture has yet to
  // begin starts it by itself, as the next test shows.
  expect(last('camera')).toBe('off');
  await session.setCameraEnabled(true);
  tracks('video').at(-1)!.end();
  expect(last('camera')).toBe('interrupted');
});

test('a video call that begins out of sight shows its picture as soon as the app is back', async () => {
  // Permissions are cleared before each test. With this one in place the microphone can open out
  // of sight without asking, while the camera waits.
  devicePermissions.granted.add('microphone');
  appState.change('background');
  await open().offer(id, true, true, true);
  expect(tracks('video')).toEqual([]);
  appState.change('active');
  await passTime();
  expect(last('camera')).toBe('on');
});

test('whoever allows no camera can take a video call and reads why they are not seen, but places none', async () => {
  const offer = await describe('offer', true);
  // The offer above was made with the camera allowed, so the permission it was given has to be
  // taken back first.
  devicePermissions.granted.delete('camera');
  devicePermissions.willGrant = false;
  const trouble = 'Разрешите доступ к камере в настройках устройства.';
  expect(await open().accept(offer)).toMatchObject({ type: 'answer', video: true });
  expect(told.camera).toHaveBeenLastCalledWith('interrupted', 'user', trouble);
  await expect(session.setCameraEnabled(true)).rejects.toThrow(trouble);
  // `open` overwrites `session`, and the check after each test closes the last one alone, so this
  // call has to be closed here.
  session.close();
  await expect(open().offer(id, true, true, true)).rejects.toThrow(trouble);
});

test('the picture of the contact is shown until it ends, and only in a video call', async () => {
  await talk();
  const unwanted = createMemoryTrack('video');
  connection().report('track', { track: unwanted });
  // In a call without video a picture from the contact is stopped on arrival, not just left
  // unshown.
  expect(unwanted.readyState).toBe('ended');
  session.close();
  await talk(true);
  const wanted = createMemoryTrack('video');
  connection().report('track', { track: wanted });
  expect(session.videoStreams().remote!.getTracks()).toEqual([wanted]);
  wanted.end();
  expect(session.videoStreams().remote).toBeUndefined();
});
