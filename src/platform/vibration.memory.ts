/** What a test's phone was asked to do: milliseconds, or "stop". */
export const vibrations: (number | 'stop')[] = [];

export function vibrate(duration: number): void {
  vibrations.push(duration);
}

export function stopVibration(): void {
  vibrations.push('stop');
}
