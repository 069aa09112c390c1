export type Size = { width: number; height: number };

/** A picture fills the screen, as long as at least half of it is still seen then. */
export function fitOf(ratio: number | undefined, { width, height }: Size): 'cover' | 'contain' {
  const screen = width / height;
  return ratio === undefined || Math.min(ratio, screen) / Math.max(ratio, screen) >= 0.5 ? 'cover' : 'contain';
}
