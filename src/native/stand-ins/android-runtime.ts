import { bytesToHex } from '@noble/ciphers/utils.js';
import { createListeners } from '@/basics/listeners';
import { appState } from '@/platform/app-state';
import { files } from '@/platform/files';
import { notices } from '@/platform/notices';
import { periodicWork } from '@/platform/periodic-work';
import { randomBytes } from '@/platform/random';
import type { AndroidRuntime, AndroidRuntimeEvents } from '../android-runtime';
import { createCallService } from './call-service';
import { createMessageNotices } from './message-notices';
import { createPhoneSounds } from './phone-sounds';

const listeners = new Map<string, ReturnType<typeof createListeners<[never]>>>();
const sounds = createPhoneSounds(() => emit('changed'));
let running = false;
let language = '';

function emit<Name extends keyof AndroidRuntimeEvents>(event: Name, record?: AndroidRuntimeEvents[Name]): void {
  listeners.get(event)?.notify(record as never);
}

const { clearAll, ...messageNotices } = createMessageNotices(
  () => emit('notificationOpen'),
  () => language,
);

/**
 * The runtime where there is no phone's service to talk to. Reception runs as long as the app's own process does, and on
 * a phone every quarter of an hour without it. Calls ring and show inside the app only.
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
    permission: (await notices.permission()) === 'granted',
    running,
    callScreen: false,
    appForeground: appState.current === 'active',
  }),
  async startBackground(access) {
    language = access.language;
    if (running) return;
    running = true;
    emit('wake', { topic: 'ready' });
    await periodicWork.start();
  },
  async stopBackground() {
    running = false;
    await periodicWork.stop();
    await clearAll();
  },
  // The periodic work asks in its own process, where nothing else has been started.
  receptionWorkAllowed: async () => true,
  async prepareReceptionWork(_workId, access) {
    language = access.language;
    running = true;
  },
  // No push wakes the app here, and what it hears of calls it hears by itself.
  pushWakeAllowed: async () => false,
  signalReceptionAllowed: async () => true,

  ...messageNotices,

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
