import { createListeners } from '@/basics/listeners';
import { silencePlayback } from '@/basics/playback-claim';
import { appState } from '@/platform/app-state';
import { prepareHiddenSounds } from '@/platform/audio-player';
import { files } from '@/platform/files';
import { watchMicrophoneLoss } from '@/platform/microphone-loss';
import { copyToCache } from '@/platform/new-cache-file';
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

const { clearAll, showRinging, endRinging, ...messageNotices } = createMessageNotices(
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
    if (!running) {
      running = true;
      prepareHiddenSounds();
    }
    // What runs may have begun without it: in the periodic work itself, or with a failure here.
    await periodicWork.start();
  },
  async stopBackground() {
    running = false;
    await Promise.all([periodicWork.stop(), clearAll()]);
  },
  // The periodic work asks in its own process, where nothing else has been started.
  receptionWorkAllowed: async () => true,
  async prepareReceptionWork(_workId, access) {
    language = access.language;
    running = true;
  },
  // The app's own process receives from its start, seen or not, and what it hears of calls it hears by itself.
  pushWakeAllowed: async () => true,
  signalReceptionAllowed: async () => true,

  ...messageNotices,

  ...createCallService(sounds.playAlert, { showRinging, endRinging }),
  ...sounds,
  async playMessageAlert(soundUri, kind) {
    // A page out of sight may be heard, as other messengers are. The notice of a message is heard by itself.
    const isAnnounced = kind === 'message' && running && appState.current !== 'active';
    if (isAnnounced && (await notices.permission()) === 'granted') return true;
    return sounds.playAlert(soundUri);
  },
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
    return { uri: await copyToCache(uri, name), size };
  },
  async retainPickedVideo(uri, name, mostBytes, requireLocalVideo) {
    const size = await sizeOf(uri);
    if (size > mostBytes) throw new Error('Для сжатия выберите видео не больше 2 ГБ.');
    // An own file counts against the room for temporary ones, which is less than a long video has.
    if (!requireLocalVideo) return { uri, size, owned: false, needsCopy: false };
    return { uri: await copyToCache(uri, name, files.borrow), size, owned: true, needsCopy: false };
  },
  async measurePickedVideo(uri, cap) {
    return Math.min(await sizeOf(uri), cap);
  },
};
