import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CallAudioOutputs } from '@/native/android-runtime';
import { provideNativeModule } from '@/native/find-module.memory';
import { appState } from '@/platform/app-state.memory';
import { devicePermissions } from '@/platform/device-permission.memory';
import { captureDevice, createMemoryStream, createMemoryTrack } from '@/platform/media-stream.memory';
import { getCamera, getMicrophone } from './capture';
import { attachAudio } from './remote-audio';

/** A phone that counts how often a call's audio was begun and not yet ended. */
const phone = {
  sessions: 0,
  notice: undefined as string | undefined,
  failure: undefined as Error | undefined,
  changed: () => {},
  async beginAudio() {
    if (phone.failure) throw phone.failure;
    phone.sessions++;
  },
  async endAudio() {
    phone.sessions--;
  },
  outputs: async () => ({ supported: true, selected: '', devices: [], notice: phone.notice }) as CallAudioOutputs,
  addListener(_event: string, listener: () => void) {
    phone.changed = listener;
    return { remove() {} };
  },
};

const settled = () => new Promise(resolve => setTimeout(resolve));

beforeEach(() => provideNativeModule('RuzeZivuvorIzovera', phone));
afterEach(() => {
  expect(phone.sessions).toBe(0);
  Object.assign(phone, { notice: undefined, failure: undefined });
  Object.assign(devicePermissions, { granted: new Set(), willGrant: true });
  captureDevice.failure = undefined;
  appState.change('active');
});

test('the call holds the audio until its microphone is stopped or pulled out', async () => {
  for (const end of ['stop', 'end'] as const) {
    const microphone = await getMicrophone();
    expect(phone.sessions).toBe(1);
    const track = microphone.getTracks()[0] as ReturnType<typeof createMemoryTrack>;
    track[end]();
    track.stop();
    expect(phone.sessions).toBe(0);
    expect(captureDevice.opened.at(-1)!.isReleased).toBe(true);
  }
});

test.each([1, 2, 3])('a call that is over at question %i leaves neither audio nor microphone on', async questions => {
  const isCancelled = vi.fn(() => isCancelled.mock.calls.length >= questions);
  await expect(getMicrophone('receiver', isCancelled)).rejects.toThrow('Вызов отменён.');
  expect(captureDevice.opened.every(({ isReleased }) => isReleased)).toBe(true);
});

test('a device that is missing or not allowed is named in words for people', async () => {
  captureDevice.failure = new DOMException('Requested device not found', 'NotFoundError');
  await expect(getMicrophone()).rejects.toThrow('Микрофон не предоставил звук.');
  await expect(getCamera()).rejects.toThrow('Камера не предоставила изображение.');
  Object.assign(devicePermissions, { granted: new Set(), willGrant: false });
  await expect(getMicrophone()).rejects.toThrow('Разрешите доступ к микрофону в настройках устройства.');
  devicePermissions.willGrant = true;
  appState.change('background');
  await expect(getCamera()).rejects.toThrow('Разрешите доступ к камере в настройках устройства.');
});

test('the contact is heard once the own microphone is in place, and not after the end', async () => {
  let captured = () => {};
  const captureReady = new Promise<void>(resolve => {
    captured = resolve;
  });
  const attach = () => attachAudio(createMemoryStream([createMemoryTrack('audio')]), { captureReady, blocked() {} });
  const [early, late] = [attach(), attach()];
  await settled();
  expect(phone.sessions).toBe(0);
  early.close();
  captured();
  await settled();
  expect(phone.sessions).toBe(1);
  late.close();
  late.close();
  const last = attach();
  await Promise.resolve();
  // The phone has begun, but hasn't said so yet.
  expect(phone.sessions).toBe(1);
  last.close();
  await settled();
});

test('what keeps the contact from being heard is told, and when it is over', async () => {
  phone.failure = new Error('Звук занят другим приложением.');
  const blocked = vi.fn();
  const audio = attachAudio(createMemoryStream([]), { captureReady: Promise.resolve(), blocked });
  await settled();
  expect(blocked).toHaveBeenLastCalledWith(true);
  phone.failure = undefined;
  await audio.recover();
  expect(blocked).toHaveBeenLastCalledWith(false);
  for (const notice of ['Звук разговора приостановлен системой.', undefined]) {
    phone.notice = notice;
    phone.changed();
    await settled();
    expect(blocked).toHaveBeenLastCalledWith(notice !== undefined);
  }
  audio.close();
});
