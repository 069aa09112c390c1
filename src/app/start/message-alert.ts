import type { MessageAlert, NativeMessageNotice } from '@/android/push/message-notices';
import { alertPreferences, categoryEnabled, loadAlertPreferences, soundAllowed } from '@/ui/sounds/alert-preferences';
import { localAsset, nativeAlertAssets } from '@/ui/sounds/packaged-sounds';
import { isToneOf } from '@/ui/sounds/tones';

/** How a message makes itself heard while nobody looks. When the settings can't be read it comes without a sound. */
export async function messageAlert({ together, personalSound }: NativeMessageNotice): Promise<MessageAlert> {
  const isLoaded = await loadAlertPreferences().then(
    () => true,
    () => false,
  );
  const preferences = alertPreferences();
  const { message } = preferences;
  const sound = isLoaded && soundAllowed(preferences, 'incomingMessages', personalSound);
  const soundName = together ? 'soft-dot' : isToneOf(nativeAlertAssets, message) ? message : 'drop';
  return {
    sound,
    vibration: isLoaded && preferences.vibration && categoryEnabled(preferences, 'incomingMessages', personalSound),
    soundName,
    soundUri: sound ? await localAsset(soundName) : '',
  };
}
