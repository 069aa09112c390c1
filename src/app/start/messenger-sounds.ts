import type { MessengerSounds } from '@/chat/messenger-sounds';
import { messageSound, stopMutedSounds } from '@/ui/sounds/alerts';
import { ring, stopRinging } from '@/ui/sounds/ringing';

export const messengerSounds: MessengerSounds = {
  message: messageSound,
  ring,
  stopRinging,
  stopMuted: stopMutedSounds,
};
