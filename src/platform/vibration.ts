import { Vibration } from 'react-native';

/** Vibrates once, for that many milliseconds. */
export function vibrate(duration: number): void {
  Vibration.vibrate(duration);
}

export function stopVibration(): void {
  Vibration.cancel();
}
