// Only the browser's own modules import this.

/** On an iPhone or iPad, whether the app was opened from its icon on the home screen. Nothing elsewhere. */
export const isFromHomeIcon = (): boolean | undefined => (navigator as { standalone?: boolean }).standalone;

export const isApplePhone = (): boolean => isFromHomeIcon() !== undefined;
