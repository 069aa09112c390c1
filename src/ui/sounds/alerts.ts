import { androidAudio } from '@/native/android-audio';
import { appState } from '@/platform/app-state';
import { stopVibration, vibrate } from '@/platform/vibration';
import { isRinging, nativeAlertsBlocked, watchNativeAlertGate } from './alert-gate';
import { createNativeAlertPlayback } from './alert-playback';
import {
  alertPreferences,
  alertsLoaded,
  type ContactSound,
  categoryEnabled,
  loadAlertPreferences,
  soundAllowed,
  watchAlertPreferences,
} from './alert-preferences';
import { localAsset } from './packaged-sounds';
import { recheckPreview } from './tone-preview';

const MESSAGE_VIBRATION = 80;

const categories = { message: 'incomingMessages', sent: 'outgoingMessages', missed: 'incomingCalls' } as const;

const player = createNativeAlertPlayback(() => {
  androidAudio().stopAlert().catch(ignore);
});

watchAlertPreferences(stopMutedSounds);
watchNativeAlertGate(stopAlerts);
appState.watch(state => {
  if (state !== 'active') player.recheck();
});
loadAlertPreferences().catch(ignore);

/**
 * Sounds and vibrates for a new message, a message of ours that went out or a missed call, where the user wants it.
 * `contactSound` gives the contact's own switch, and is asked anew each time it matters.
 */
export function messageSound(
  kind: keyof typeof categories = 'message',
  contactSound: () => ContactSound = () => undefined,
): void {
  const category = categories[kind];
  const mayVibrate = () =>
    kind !== 'sent' &&
    !isRinging() &&
    !nativeAlertsBlocked() &&
    appState.current === 'active' &&
    alertsLoaded() &&
    alertPreferences().vibration &&
    categoryEnabled(alertPreferences(), category, contactSound());
  if (mayVibrate()) {
    void appForeground().then(isInFront => {
      if (isInFront && mayVibrate()) vibrate(MESSAGE_VIBRATION);
    });
  }

  const tone = alertPreferences().message;
  const isAllowed = () =>
    soundAllowed(alertPreferences(), category, contactSound()) &&
    (kind !== 'message' || alertPreferences().message === tone);
  const sound = { message: tone, sent: 'sent-knock', missed: 'missed' }[kind];
  playAutomatic(sound, isAllowed, kind === 'missed' ? undefined : kind);
}

export function buttonSound(): void {
  playAutomatic('button', () => soundAllowed(alertPreferences(), 'system'));
}

export function envelopeActionSound(action: 'send' | 'open'): void {
  playAutomatic(`envelope-${action}`, () => {
    const { sound, outgoingMessages } = alertPreferences();
    return sound && (action === 'open' || outgoingMessages);
  });
}

export function stopAlerts(): void {
  player.stop();
}

/** Ends what the user has silenced meanwhile. To be called after every change of what the sounds go by. */
export function stopMutedSounds(): void {
  recheckPreview();
  player.recheck();
  if (!alertPreferences().vibration) stopVibration();
}

/**
 * An alert that nobody asked for fails without a word. It sounds only while the app is in front, unless it is about a
 * message (`messageKind`) and the phone's own service takes it over.
 */
function playAutomatic(sound: string, isAllowed: () => boolean, messageKind?: 'message' | 'sent'): void {
  let isInFront = appState.current === 'active';
  let offer: 'open' | 'accepted' | 'declined' = messageKind ? 'open' : 'declined';
  const current = () =>
    alertsLoaded() &&
    isAllowed() &&
    !isRinging() &&
    !nativeAlertsBlocked() &&
    (offer !== 'declined' || (isInFront && appState.current === 'active'));

  async function load() {
    const [front, file] = await Promise.all([appForeground(), localAsset(sound)]);
    isInFront = front;
    return file;
  }

  async function perform(file: string, stillCurrent: () => boolean) {
    if (messageKind && (await androidAudio().playMessageAlert(file, messageKind))) {
      offer = 'accepted';
      return true;
    }
    offer = 'declined';
    isInFront = await appForeground();
    if (!stillCurrent()) return false;
    return messageKind === 'sent' ? androidAudio().playSentAlert(file) : androidAudio().playAlert(file);
  }

  player.play(current, load, perform).catch(ignore);
}

/** The phone's service knows it better than the app's own state, which lags behind. */
async function appForeground(): Promise<boolean> {
  const reported = await androidAudio().appForeground().catch(ignore);
  return reported ?? appState.current === 'active';
}

function ignore(): undefined {}
