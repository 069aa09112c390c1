import type { AudioRoute } from '@/native/android-runtime';

/** "incoming" rings; the others are the tones that a caller hears. */
export type CallTone = 'incoming' | 'outgoing' | 'connecting' | 'busy';

/** Gives the contact's own switch for sounds, and is asked anew each time it matters. */
type ContactSound = () => boolean | undefined;

export type MessengerSounds = {
  message(kind: 'message' | 'sent' | 'missed', contactSound: ContactSound): void;
  /** Rings until it is called with another tone, or with an empty one. */
  ring(tone: CallTone | '', contactSound: ContactSound, preferred: AudioRoute): void;
  stopRinging(): void;
  /** Ends what the user has silenced meanwhile. */
  stopMuted(): void;
};

let provided: MessengerSounds = { message() {}, ring() {}, stopRinging() {}, stopMuted() {} };

/** The app hands these in at its start. */
export function provideMessengerSounds(sounds: MessengerSounds): void {
  provided = sounds;
}

export const messengerSounds = (): MessengerSounds => provided;
