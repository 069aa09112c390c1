import { type AudioMode, setAudioModeAsync } from 'expo-audio';

let current = '';

/**
 * Sets how the phone plays what follows: it has one mode for the whole app. Each call may also send somebody's phone call to
 * the loudspeaker, so the phone hears only of changes.
 */
export async function setAudioMode(mode: Partial<AudioMode>): Promise<void> {
  const wanted = JSON.stringify(mode);
  if (wanted === current) return;
  current = '';
  await setAudioModeAsync(mode);
  current = wanted;
}
