import { createListeners } from '@/basics/listeners';
import { silencePlayback } from '@/basics/playback-claim';
import { appState } from '@/platform/app-state';
import { files } from '@/platform/files';
import { watchMicrophoneLoss } from '@/platform/microphone-loss';
import { newCacheFile } from '@/platform/new-cache-file';
import { notices } from '@/platform/notices';
import { periodicWork } from '@/platform/periodic-work';
import type { AndroidRuntime, AndroidRuntimeEvents } from '../android-runtime';
import { createCallService } from './call-service';
import { createMessageNotices } from './message-notices';
import { createPhoneSounds } from './phone-sounds';
import { sizeOf } from './preparations';

const listeners = new Map<string, ReturnType<typeof createListeners<[never]>>>();
const sounds = createPhoneSounds(() => emit('changed'));
/** By owner: the watch over the microphone of each recording under way. */
const recordings = new Map<string, () => void>();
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
  async beginRecordingAudio(owner) {
    // What is heard would be recorded, too.
    silencePlayback();
    recordings.get(owner)?.();
    recordings.set(
      owner,
      watchMicrophoneLoss(() => emit('recordingAudioLost', { owner })),
    );
  },
  async endRecordingAudio(owner) {
    recordings.get(owner)?.();
    recordings.delete(owner);
  },

  async copyPickedMedia(uri, name, mostBytes) {
    const size = await sizeOf(uri);
    if (size > mostBytes) throw new Error('Максимальный размер одного файла — 20 МБ.');
    const copy = newCacheFile('picked', name);
    await files.copy(uri, copy);
    return { uri: copy, size };
  },
  async retainPickedVideo(uri, name, mostBytes) {
    const size = await sizeOf(uri);
    if (size > mostBytes) throw new Error('Для сжатия выберите видео не больше 2 ГБ.');
    const copy = newCacheFile('picked', name);
    await files.borrow(uri, copy);
    return { uri: copy, size, owned: true, needsCopy: false };
  },
  async measurePickedVideo(uri, cap) {
    return Math.min(await sizeOf(uri), cap);
  },
};
