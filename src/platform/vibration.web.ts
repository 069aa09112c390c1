export function vibrate(duration: number): void {
  // Browsers refuse it on a page that nobody has touched yet, and report that as an error.
  if (navigator.userActivation?.hasBeenActive !== false) navigator.vibrate?.(duration);
}

export function stopVibration(): void {
  vibrate(0);
}
