import { t } from '@/core/i18n/language';
import { appState } from '@/platform/app-state';
import { createAudioPlayer, prepareShortSounds } from '@/platform/audio-player';
import { localFile } from '@/platform/packaged-file';
import { isRinging, nativeAlertsBlocked, watchNativeAlertGate } from './alert-gate';
import { alertPreferences, loadAlertPreferences } from './alert-preferences';
import { nativeAlertAssets } from './packaged-sounds';
import { createNativeSoundPreview } from './sample-playback';
import { isToneOf } from './tones';

const samples = createNativeSoundPreview({ configure: prepareShortSounds, create: createAudioPlayer });
let latest = 0;

watchNativeAlertGate(stopPreview);
appState.watch(state => {
  if (state !== 'active') stopPreview();
});

/** Plays the chosen ringtone, or the chosen message tone, once. Fails with a text for the user. */
export function previewRingtone(message = false): Promise<void> {
  return playSample(() => alertPreferences()[message ? 'message' : 'ringtone']);
}

/** Two short signals, by which the user checks that the phone is heard. Fails with a text for the user. */
export function testSound(): Promise<void> {
  return playSample(() => 'standard');
}

export function stopPreview(): void {
  latest++;
  samples.stop();
}

/** Stops a preview that isn't allowed any more. */
export function recheckPreview(): void {
  samples.recheck();
}

async function playSample(pick: () => string): Promise<void> {
  stopPreview();
  const own = latest;
  try {
    await loadAlertPreferences();
    if (own !== latest) return;
    const tone = pick();
    const isWanted = () =>
      own === latest &&
      pick() === tone &&
      alertPreferences().sound &&
      !isRinging() &&
      !nativeAlertsBlocked() &&
      appState.current === 'active';
    await samples.play(isWanted, () => sampleFile(tone));
  } catch {
    throw new Error(t('Не удалось включить звук. Нажмите воспроизведение ещё раз.'));
  }
}

async function sampleFile(tone: string): Promise<string> {
  if (!isToneOf(nativeAlertAssets, tone)) throw new Error('missing-preview-asset');
  const file = await localFile(nativeAlertAssets[tone]!);
  if (!file) throw new Error('missing-preview-file');
  return file;
}
