import { androidAudio } from '@/native/android-audio';
import type { AudioRoute } from '@/native/android-runtime';
import { stopVibration } from '@/platform/vibration';
import { markRinging } from './alert-gate';
import {
  alertPreferences,
  alertsLoaded,
  type ContactSound,
  categoryEnabled,
  loadAlertPreferences,
  soundAllowed,
  watchAlertPreferences,
} from './alert-preferences';
import { stopAlerts } from './alerts';
import { localAsset } from './packaged-sounds';
import { stopPreview } from './tone-preview';

const BUSY_TONE = 2500;

/** "incoming" rings; the others are the tones that a caller hears: it rings there, it connects, it is busy. */
export type RingKind = 'incoming' | 'outgoing' | 'connecting' | 'busy';

let request: { kind: RingKind; contactSound: () => ContactSound; preferred: AudioRoute } | undefined;
/** Raised by every change of what rings: a step that began before it does nothing any more. */
let generation = 0;
let handedOver = '';
let busyTimer: ReturnType<typeof setTimeout> | undefined;

watchAlertPreferences(() => {
  if (request?.kind === 'busy') stopRinging();
  else syncRinging();
});

/**
 * Rings for the call on screen until it is called with another kind or an empty one; "busy" ends by itself.
 * `contactSound` gives the contact's own switch and is asked anew at every change; it counts for "incoming" only.
 */
export function ring(
  kind: RingKind | '',
  contactSound: () => ContactSound = () => undefined,
  preferred: AudioRoute = 'receiver',
): void {
  if (!kind) {
    if (request) stopRinging();
    return;
  }
  request = { kind, contactSound, preferred };
  markRinging(true);
  stopPreview();
  stopAlerts();
  syncRinging();
}

export function stopRinging(): void {
  generation++;
  handedOver = '';
  request = undefined;
  markRinging(false);
  clearTimeout(busyTimer);
  stopPreview();
  stopVibration();
  androidAudio().stopRinging().catch(ignore);
}

function syncRinging(): void {
  if (!request) return;
  const { kind, contactSound, preferred } = request;
  const preferences = alertPreferences();
  const isIncoming = kind === 'incoming';
  const contact = isIncoming ? contactSound() : undefined;
  const ringtone = isIncoming ? preferences.ringtone : '';
  const sound =
    alertsLoaded() && (isIncoming ? soundAllowed(preferences, 'incomingCalls', contact) : preferences.sound);
  const vibration =
    isIncoming && alertsLoaded() && preferences.vibration && categoryEnabled(preferences, 'incomingCalls', contact);
  const signature = [kind, ringtone, sound, vibration, preferred].join(':');
  if (signature === handedOver) return;
  handedOver = signature;
  const own = ++generation;
  clearTimeout(busyTimer);
  if (kind === 'busy') busyTimer = setTimeout(stopRinging, BUSY_TONE);
  void handOver();

  async function handOver() {
    const start = (file: string) => androidAudio().ring(kind, file, sound, vibration, preferred);
    try {
      const file = ringtone && sound ? await packagedRingtone(ringtone) : '';
      if (own === generation) await start(file);
    } catch {
      // Without a file the phone rings with its own tone.
      if (own === generation) await start('').catch(ignore);
    }
  }
}

/** The address of the chosen ringtone, for a call that the phone's service shows and rings itself. */
export async function prepareAndroidRingtone(): Promise<string> {
  return packagedRingtone((await loadAlertPreferences()).ringtone);
}

async function packagedRingtone(id: string): Promise<string> {
  return (await androidAudio().ringtoneUri(id)) || (await localAsset(id));
}

/** Calls `listener` when the audio devices, their route or the focus change. Gives back the function that ends it. */
export function watchSounds(listener: () => void): () => void {
  const subscription = androidAudio().addListener('changed', listener);
  return () => subscription.remove();
}

/** To be called before what the user started makes a sound. Here nothing needs it. */
export async function unlockSounds(): Promise<true> {
  return true;
}

export function soundsReady(): true {
  return true;
}

function ignore(): void {}
