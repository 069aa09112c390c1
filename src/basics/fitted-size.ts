export type Size = { width: number; height: number };

/** What a rounded scale may take from a side. */
const LOST = 1e-6;

/**
 * The size of a picture or video scaled down until its longer side fits `edge` and its shorter one `shortEdge`. Sides are
 * whole multiples of `step`, rounded down. Photos, in steps of 1, are 1599 points wide where the scale leaves 1599.99…, as the
 * phone's own module draws them: their sizes are compared exactly. A video would lose two rows by that.
 */
export function fittedSize({ width, height }: Size, edge: number, { shortEdge = edge, step = 1 } = {}): Size {
  const scale = Math.min(1, edge / Math.max(width, height), shortEdge / Math.min(width, height));
  const lost = step > 1 ? LOST : 0;
  const side = (length: number) => Math.max(step, Math.floor((length * scale + lost) / step) * step);
  return { width: side(width), height: side(height) };
}
