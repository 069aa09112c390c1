/*
 * Exercises the camera control against a fake camera, in-memory platform modules and fake timers,
 * so that a recording of several seconds takes no real time. The fake's record stays pending until
 * stopRecording calls the resolver kept in end, and then writes a small file whose presence shows
 * whether the control kept or deleted the video. Before each test a control is created and opened;
 * tests drive it through its methods or through platform events, settle, and compare its state.
 * The variables at the top are shared, so the setup resets those that a test may have changed.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { provideNativeModule } from '@/native/find-module.memory';
import { appState } from '@/platform/app-state.memory';
import type { CameraHandle } from '@/platform/camera-view';
import { devicePermissions } from '@/platform/device-permission.memory';
import { files } from '@/platform/files';
import { microphoneLoss } from '@/platform/microphone-loss.memory';
import { type CameraControl, createCameraControl } from './camera-control';

const VIDEO = `${files.cache}video.mp4`;
/**
 * The control gets this through a function, so a test can change it after the control has been
 * created.
 */
let isCallBusy = false;
/**
 * Replaced by each recording with its own resolver; before the first one, stopping does nothing.
 */
let end = () => {};
const camera: CameraHandle = {
  takePicture: async () => ({ uri: VIDEO, width: 4, height: 3 }),
  // Writes the file only after the stop, so nothing is there while filming. The text 'video' has 5
  // bytes, which is the size the preview is expected to report.
  async record() {
    await new Promise<void>(resolve => {
      end = resolve;
    });
    await files.write(VIDEO, 'video');
    return VIDEO;
  },
  // Looks end up when called; passing end itself would fix the empty function it holds at first.
  stopRecording: () => end(),
};

let control: CameraControl;
let close = () => {};
/**
 * Advancing by 0 ms runs timers that are already due and lets pending promises continue, without
 * adding to the recorded time.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const isLeft = async () => (await files.info(VIDEO)) !== null;

/** The camera has recorded for so long. */
async function record(milliseconds: number) {
  // markReady receives the session read at this moment, since reopening the camera can replace it.
  control.markReady(control.state().session);
  // Not awaited, because the fake recording ends only when a test stops it; waiting here would
  // hang before the clock moves.
  void control.capture();
  await vi.advanceTimersByTimeAsync(milliseconds);
}

beforeEach(async () => {
  // Must precede creating the control, so that timers started by it use the fake clock.
  vi.useFakeTimers();
  isCallBusy = false;
  devicePermissions.willGrant = true;
  appState.change('active');
  control = createCameraControl(() => ({ isCallBusy, camera }), 'front', false);
  close = control.open();
  await settle();
});
afterEach(() => {
  // Closes while the fake clock is still in place, before real timers return.
  close();
  vi.useRealTimers();
});

test('a recorded video is looked at, and goes with the screen unless somebody has taken it over', async () => {
  await record(5200);
  expect(control.state()).toMatchObject({ phase: 'recording', elapsed: 5200 });
  control.finish();
  await settle();
  expect(control.state()).toMatchObject({ phase: 'preview', file: { kind: 'video', size: 5 } });
  // The only difference between the two halves: after take the file survives close, without it the
  // file is deleted.
  control.take();
  close();
  await settle();
  expect(await isLeft()).toBe(true);

  close = control.open();
  await settle();
  await record(2000);
  control.finish();
  await settle();
  close();
  await settle();
  expect(await isLeft()).toBe(false);
});

test('a short recording stays one, however long a busy phone takes to end it', async () => {
  await record(800);
  // The stop takes effect 3000 ms late. About 3800 ms pass in all, yet the video is refused as
  // shorter than a second, so the time up to finish is what counts.
  vi.spyOn(camera, 'stopRecording').mockImplementationOnce(() => void setTimeout(end, 3000));
  control.finish();
  await vi.advanceTimersByTimeAsync(3000);
  expect(control.state()).toMatchObject({ phase: 'error', error: expect.stringContaining('хотя бы одну секунду') });
  expect(await isLeft()).toBe(false);
});

test.each([
  ['100 MB where there is an encoder', 100, {}],
  ['as much as may leave where there is none', 20, null],
])('a status is filmed with up to %s', async (_, size, encoder) => {
  // The encoder is set before the new control is created, and taken away afterwards even if the
  // test fails.
  provideNativeModule('ZidaZiver', encoder);
  onTestFinished(() => provideNativeModule('ZidaZiver', null));
  // The control from the setup is closed first, as this test needs one created with different
  // arguments.
  close();
  control = createCameraControl(() => ({ isCallBusy, camera }), 'back', true);
  close = control.open();
  await settle();
  const film = vi.spyOn(camera, 'record');
  await record(2000);
  // The sizes are binary megabytes: 100 becomes 104857600 bytes and 20 becomes 20971520.
  expect(film).toHaveBeenCalledWith({ seconds: 60, bytes: size * 2 ** 20 });
});

// The interruptions are functions because the table is built before the setup has assigned
// control. Each is used twice: after 800 ms it leaves an error and no file, after 3000 ms a
// preview.
test.each<[string, string, () => void]>([
  [
    'another sound',
    'Запись остановлена другим звуком или звонком. Запишите сообщение заново.',
    () => microphoneLoss.notify(),
  ],
  ['a second that is not over', 'Запишите видео длительностью хотя бы одну секунду.', () => control.finish()],
])('%s ends the recording, of which only a longer one stays', async (_, reason, interrupt) => {
  await record(800);
  interrupt();
  await settle();
  expect(control.state()).toMatchObject({ phase: 'error', error: reason });
  expect(await isLeft()).toBe(false);

  control.start();
  await settle();
  await record(3000);
  interrupt();
  await settle();
  expect(control.state()).toMatchObject({ phase: 'preview', error: '', file: { kind: 'video' } });
});

test.each([
  ['nobody films', async () => {}],
  ['a video has just begun', () => record(800)],
  ['the camera is being opened', async () => control.start()],
])('a call that comes while %s has the camera until it is over', async (_, begin) => {
  await begin();
  // Set together with followCall, so that the control finds the same answer whether it asks or is
  // told.
  isCallBusy = true;
  control.followCall(true);
  await settle();
  const error = 'Завершите звонок перед записью видеосообщения.';
  expect(control.state()).toMatchObject({ phase: 'error', active: false, error });
  isCallBusy = false;
  control.followCall(false);
  await settle();
  expect(control.state()).toMatchObject({ phase: 'ready', active: true, error: '' });
});

test('who left the app finds what was filmed, else the camera and why there is no video', async () => {
  // Three seconds are enough to keep, so leaving gives a preview; the 800 ms recorded below are
  // not, and leave only a reason.
  await record(3000);
  appState.change('background');
  appState.change('active');
  await settle();
  expect(control.state().phase).toBe('preview');

  control.start();
  await settle();
  await record(800);
  appState.change('background');
  await settle();
  expect(control.state().phase).toBe('error');
  appState.change('active');
  await settle();
  const error = 'Запись остановлена при сворачивании приложения. Запишите сообщение заново.';
  // The reason is still there although the camera is ready again, so somebody who returns can read
  // it.
  expect(control.state()).toMatchObject({ phase: 'ready', active: true, error });
  expect(await isLeft()).toBe(false);
  // A dialog of the app's own doesn't count as leaving.
  const back = control.beginSystemUi();
  // Compared again after the round trip to the background: the same session means that the camera
  // was not opened anew.
  const { session } = control.state();
  appState.change('background');
  appState.change('active');
  back();
  expect(control.state().session).toBe(session);
});

test('without permission there is no camera, and another attempt asks again', async () => {
  // Both are needed: the setup has already obtained the permissions, so they are withdrawn, and
  // the next request must be refused as well.
  devicePermissions.granted.clear();
  devicePermissions.willGrant = false;
  control.start();
  await settle();
  expect(control.state().error).toBe('Разрешите доступ к камере и микрофону для видеосообщения.');
  devicePermissions.willGrant = true;
  control.start();
  await settle();
  expect(control.state().phase).toBe('ready');
});
