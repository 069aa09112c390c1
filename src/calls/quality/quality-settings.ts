/*
 * Keeps the user's choice for voice and picture in the key-value store and gives it out only as
 * far as the server allows. Both come from one factory, whose `current` checks the right at each
 * call, so a lapsed right hides the stored choice without erasing it. `current` doesn't wait for
 * the store: until `load` or a save has read it, the usual mode is given.
 */
import { createListeners } from '@/basics/listeners';
import { createSerialQueue } from '@/basics/serial-queue';
import { keyValueStore } from '@/platform/key-value-store';
import type { VideoQualityMode, VoiceQualityMode } from '../session/peer-session';
import {
  dedicatedClient,
  effectiveCallQualityLimits,
  qualityAccessScopeToken,
  watchQualityAccess,
} from './quality-access';
import { isQualityMode, isVideoQualityMode, videoQualityOptions } from './quality-choices';

/**
 * What the user has chosen on this device, for all profiles. It holds for those whom the server lets choose; for the others
 * it is "auto".
 */
function createChoice<Mode extends string>(key: string, isMode: (value: unknown) => value is Mode, usual: Mode) {
  const listeners = createListeners();
  const saves = createSerialQueue();
  let stored = usual;
  // One read shared by all callers. A failed one isn't repeated, and `stored` keeps its value.
  let reading: Promise<void> | undefined;

  const current = () => (dedicatedClient() ? stored : usual);
  const load = () => {
    reading ??= keyValueStore.getItem(key).then(
      text => {
        if (isMode(text)) stored = text;
        listeners.notify();
      },
      // Calls go on as usual.
      () => {},
    );
    return reading;
  };
  watchQualityAccess(listeners.notify);
  return {
    current,
    load,
    watch: (changed: () => void) => listeners.add(changed),
    save(mode: Mode): Promise<void> {
      // Taken at the call and not when the queue gets there, so a choice can't pass to a server
      // that came meanwhile.
      const scope = qualityAccessScopeToken();
      const isAllowed = () => dedicatedClient() && qualityAccessScopeToken() === scope;
      return saves.run(key, async () => {
        // A read that ended after the save would put the older text back into `stored`.
        await load();
        if (!isAllowed()) throw new Error('Ручной выбор качества недоступен.');
        await keyValueStore.setItem(key, mode);
        // The write takes time, in which the right may have lapsed; then `stored` and the watchers
        // are left alone.
        if (!isAllowed()) return;
        stored = mode;
        listeners.notify();
      });
    },
  };
}

const voice = createChoice<VoiceQualityMode>('roda.voice-quality.v1', isQualityMode, 'auto');
const video = createChoice<VideoQualityMode>('roda.video-quality.v1', isVideoQualityMode, 'auto');

export const {
  current: voiceQuality,
  /** Calls `changed` also when the server allows something else. */
  watch: watchVoiceQuality,
  save: saveVoiceQuality,
} = voice;

export async function loadVoiceQuality(): Promise<VoiceQualityMode> {
  await voice.load();
  return voice.current();
}

/** `ceiling` in kbit/s. */
export function effectiveVoiceSelection(): { mode: VoiceQualityMode; ceiling: number } {
  return { mode: voice.current(), ceiling: effectiveCallQualityLimits().audioKbps };
}

export const {
  current: videoQuality,
  load: loadVideoQuality,
  watch: watchVideoQuality,
  save: saveVideoQuality,
} = video;

/** The most that the picture may take, in bit/s. */
export function videoQualityLimit(mode: VideoQualityMode = video.current()): number {
  // Without the right, `mode` is ignored. With it, "standard" under a grant of 250 kbit/s gives
  // min(500_000, 250_000) = 250_000.
  const { ceiling } = videoQualityOptions[dedicatedClient() ? mode : 'auto'];
  return Math.min(ceiling, 1000 * effectiveCallQualityLimits().videoKbps);
}
