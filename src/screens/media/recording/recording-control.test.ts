import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { VOICE_MAX_MS } from '@/core/formats/voice-message';
import { appState } from '@/platform/app-state.memory';
import { devicePermissions } from '@/platform/device-permission.memory';
import { files } from '@/platform/files';
import { microphoneLoss } from '@/platform/microphone-loss.memory';
import { microphone } from '@/platform/voice-recorder.memory';
import { recordingIsActive } from './recording-activity';
import { createRecordingControl, type RecordingHost } from './recording-control';
import { INTERRUPTED } from './recording-guards';

const place = { cancel: vi.fn() };
const onRecorded = vi.fn<RecordingHost<typeof place>['onRecorded']>();
const host: RecordingHost<typeof place> = { onRecorded, enabled: true, reserve: () => place, options: {} };
let control = createRecordingControl(() => host);

beforeEach(() => {
  vi.useFakeTimers();
  devicePermissions.willGrant = true;
  host.options = { pauseOnRelease: true };
  onRecorded.mockReset();
  control = createRecordingControl(() => host);
});
afterEach(async () => {
  control.leave();
  // Lets pending promises run, so that what `leave` set off is over before the checks.
  await vi.advanceTimersByTimeAsync(0);
  // Whatever happened, the microphone is closed and nothing is left.
  expect(microphone.held.size).toBe(0);
  expect(recordingIsActive()).toBe(false);
  expect(await files.list(files.cache)).toEqual([]);
  vi.useRealTimers();
});

async function record(ms: number) {
  control.start();
  await vi.advanceTimersByTimeAsync(ms);
}

test('what was said before and after a pause is one message', async () => {
  await record(2000);
  control.pause();
  expect(control.state().phase).toBe('paused');
  // These five seconds don't count: the message lasts 2000 + 1000 = 3000.
  await vi.advanceTimersByTimeAsync(5000);
  await record(1000);
  control.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect(onRecorded).toHaveBeenCalledExactlyOnceWith(
    { mime: 'audio/mp4', duration: 3000, bytes: 3, base64: 'AQID' },
    place,
    undefined,
  );
  expect(control.state()).toMatchObject({ phase: 'idle', error: '' });
});

test.each([
  ['before the microphone is open', 0],
  ['just after', 200],
])('a tap that ends %s leaves nothing', async (_, ms) => {
  control.start();
  // Even an advance by 0 runs pending promises, so the first case skips it to stay in `starting`.
  // In the second, 200 ms is less than `SHORTEST_MS`, and `pause` cancels as well.
  if (ms) await vi.advanceTimersByTimeAsync(ms);
  control.pause();
  await vi.advanceTimersByTimeAsync(1000);
  expect(control.state()).toMatchObject({ phase: 'idle', error: '' });
});

test('what is too short to be finished fails without a word', async () => {
  // Without `pauseOnRelease` a failure can't fall back to `paused`. `stop` doesn't check the
  // length as `pause` does, so these 200 ms do reach `handOver`.
  host.options = {};
  await record(200);
  vi.spyOn(files, 'write').mockRejectedValueOnce(new Error('Микрофон не предоставил звук.'));
  control.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect(control.state()).toMatchObject({ phase: 'idle', error: '' });
});

test.each<[string, string, () => void]>([
  ['another sound', INTERRUPTED, () => microphoneLoss.notify()],
  ['leaving the app', '', leaveApp],
])('%s pauses a recording, and ends one without pauses', async (_, error, happen) => {
  await record(2000);
  happen();
  // Only the lost microphone sets `atLimit`; after leaving the app the recording could go on.
  expect(control.state()).toMatchObject({ phase: 'paused', error, atLimit: error !== '' });
  control.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect(onRecorded).toHaveBeenCalledOnce();

  host.options = {};
  await record(2000);
  happen();
  expect(control.state()).toMatchObject({ phase: 'idle', error });
  // Finds no recording any more, so the count stays at the one from the first half.
  control.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect(onRecorded).toHaveBeenCalledOnce();
});

test.each<[string, () => { mockRestore: () => void }]>([
  ['the recorder', () => vi.spyOn(files, 'write').mockRejectedValueOnce(new Error('Нет места.'))],
  ['the chat', () => onRecorded.mockRejectedValueOnce(new Error('Нет места.'))],
])('what a full disk keeps %s from storing can be sent again', async (_, fill) => {
  await record(2000);
  control.pause();
  // Fails just once, so the second `stop` gets through with the same recording.
  const full = fill();
  control.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect(control.state()).toMatchObject({ phase: 'paused', atLimit: true, error: 'Нет места.' });
  // To make room, people leave the app.
  leaveApp();
  // Has no effect on a recording that is already finished: its own error stays, and `INTERRUPTED`
  // doesn't replace it.
  control.interrupt();
  control.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect(onRecorded.mock.lastCall![0]).toMatchObject({ duration: 2000 });
  expect(control.state()).toMatchObject({ phase: 'idle', error: '' });
  full.mockRestore();
});

test('the longest recording pauses, and can only be sent', async () => {
  // The limit pauses the recording by itself, so the extra five seconds add nothing to its
  // duration.
  await record(VOICE_MAX_MS + 5000);
  expect(control.state()).toMatchObject({ phase: 'paused', atLimit: true });
  control.start();
  expect(control.state().phase).toBe('paused');
  control.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect(onRecorded.mock.lastCall![0]).toMatchObject({ duration: VOICE_MAX_MS });
});

test('without pauses it is handed over with its waveform', async () => {
  host.options = { captureWaveform: true };
  // Nobody calls `stop` here: without `pauseOnRelease` the limit does.
  await record(VOICE_MAX_MS);
  await vi.advanceTimersByTimeAsync(0);
  const waveform = onRecorded.mock.lastCall![2];
  expect(waveform).toHaveLength(36);
  // Bars are square roots of their share of the peak, so 0.9 means at least 0.81 of the loudest. A
  // stretch without samples would be 0.
  expect(Math.min(...waveform!)).toBeGreaterThan(0.9);
});

test.each([
  ['at once', () => {}],
  ['though the question has covered the app', () => control.hold()],
])('a forbidden microphone is explained %s', async (_, cover) => {
  devicePermissions.granted.clear();
  devicePermissions.willGrant = false;
  control.start();
  cover();
  await vi.advanceTimersByTimeAsync(0);
  expect(control.state()).toMatchObject({
    phase: 'idle',
    error: 'Разрешите доступ к микрофону в настройках устройства.',
  });
});

/**
 * Comes back at once, so that the rest of a test runs with the app active.
 */
function leaveApp(): void {
  appState.change('background');
  appState.change('active');
}
