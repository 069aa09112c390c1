/*
 * Maps the ids of sounds to the audio files bundled with the app, and turns an id into an address
 * that can be played. The imports give the packaged files, the table lists them under the ids that
 * the alert and ringing code asks for, and the lookup hands the entry found to localFile. A new
 * sound needs both its import and its entry, since an id without an entry plays "neutral-call".
 */
import { localFile, type PackagedFile } from '@/platform/packaged-file';
import bell from '../../../assets/sounds/bell.mp3';
import button from '../../../assets/sounds/button.wav';
import chime from '../../../assets/sounds/chime.mp3';
import classic from '../../../assets/sounds/classic.mp3';
import drop from '../../../assets/sounds/drop.mp3';
import envelopeOpen from '../../../assets/sounds/envelope-open.wav';
import envelopeSend from '../../../assets/sounds/envelope-send.wav';
import lightPair from '../../../assets/sounds/light-pair.wav';
import missed from '../../../assets/sounds/missed.wav';
import mutedBell from '../../../assets/sounds/muted-bell.wav';
import neutralCall from '../../../assets/sounds/neutral-call.mp3';
import neutralMessage from '../../../assets/sounds/neutral-message.mp3';
import pop from '../../../assets/sounds/pop.mp3';
import quietDrop from '../../../assets/sounds/quiet-drop.wav';
import r30 from '../../../assets/sounds/R30.wav';
import r34 from '../../../assets/sounds/R34.wav';
import r40 from '../../../assets/sounds/R40.wav';
import sentKnock from '../../../assets/sounds/sent-knock.wav';
import softDot from '../../../assets/sounds/soft-dot.wav';
import softLight from '../../../assets/sounds/soft-light.mp3';
import standard from '../../../assets/sounds/standard.wav';
import textTone from '../../../assets/sounds/text-tone.mp3';
import { isToneOf } from './tones';

/** Every sound that comes with the app, by its id. Notifications take their tone from here too. */
export const nativeAlertAssets: Readonly<Record<string, PackagedFile>> = {
  'neutral-call': neutralCall,
  'soft-light': softLight,
  classic,
  R30: r30,
  R34: r34,
  R40: r40,
  drop,
  'neutral-message': neutralMessage,
  'soft-dot': softDot,
  'quiet-drop': quietDrop,
  'light-pair': lightPair,
  'muted-bell': mutedBell,
  'text-tone': textTone,
  standard,
  pop,
  bell,
  chime,
  'sent-knock': sentKnock,
  missed,
  button,
  'envelope-send': envelopeSend,
  'envelope-open': envelopeOpen,
};

/** The address of a packaged sound; an id that no longer exists rings like a new phone. */
export async function localAsset(id: string): Promise<string> {
  // The check keeps out ids that have no entry: "R34" finds its own file, an unknown id takes
  // "neutral-call". Either way the key exists, which the `!` relies on.
  const file = await localFile(nativeAlertAssets[isToneOf(nativeAlertAssets, id) ? id : 'neutral-call']!);
  // Callers count on this failure: an incoming call then rings with the phone's own tone, and an
  // automatic alert stays silent.
  if (!file) throw new Error('missing-local-alert-file');
  return file;
}
