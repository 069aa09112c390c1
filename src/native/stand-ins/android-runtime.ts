import { bytesToHex } from '@noble/ciphers/utils.js';
import { createListeners } from '@/basics/listeners';
import { appState } from '@/platform/app-state';
import { files } from '@/platform/files';
import { randomBytes } from '@/platform/random';
import type { AndroidRuntime } from '../android-runtime';
import { createCallService } from './call-service';
import { createPhoneSounds } from './phone-sounds';

const listeners = new Map<string, ReturnType<typeof createListeners<[never]>>>();
const sounds = createPhoneSounds(() => listeners.get('changed')?.notify(undefined as never));
let running = false;

/**
 * The runtime where there is no phone's service to talk to. Reception runs as long as the app's own process does. Calls
 * and messages ring and show inside the app only: no notification is posted.
 */
export const androidRuntimeStandIn: AndroidRuntime = {
  addListener(event, listener) {
    let held = listeners.get(event);
    if (!held) {
      held = createListeners<[never]>();
      listeners.set(event, held);
    }
    return { remove: held.add(listener) };
  },

  notificationStatus: async () => ({
    permission: false,
    running,
    callScreen: false,
    appForeground: appState.current === 'active',
  }),
  startBackground: async () => {
    running = true;
  },
  stopBackground: async () => {
    running = false;
  },

  requestNotifications: async () => false,
  notifyMessage: async () => {},
  clearMessage: async () => {},
  consumeAction: async () => null,

  ...createCallService(sounds.playAlert),
  ...sounds,
  beginRecordingAudio: async () => {},
  endRecordingAudio: async () => {},

  async copyPickedMedia(uri, name, mostBytes) {
    const source = await files.info(uri);
    if (!source) throw new Error('Файл отсутствует на этом устройстве.');
    if (source.size > mostBytes) throw new Error('Максимальный размер одного файла — 20 МБ.');
    const id = bytesToHex(randomBytes(16));
    const extension = /\.[0-9A-Za-z]{1,8}$/.exec(name)?.[0] ?? '';
    const copy = `${files.cache}picked-${id}${extension}`;
    await files.copy(uri, copy);
    return { uri: copy, size: source.size };
  },
  async measurePickedVideo(uri, cap) {
    const source = await files.info(uri);
    if (!source) throw new Error('Файл отсутствует на этом устройстве.');
    return Math.min(source.size, cap);
  },
};
