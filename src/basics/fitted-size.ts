export type Size = { width: number; height: number };

/**
 * The size of a picture or video scaled down until its longer side fits `edge` and its shorter one `shortEdge`. Sides are
 * whole multiples of `step`, rounded down: 1599 where the scale leaves 1599.99…, as the phone's own module does. Sizes are
 * compared exactly.
 */
export function fittedSize({ width, height }: Size, edge: number, { shortEdge = edge, step = 1 } = {}): Size {
  const scale = Math.min(1, edge / Math.max(width, height), shortEdge / Math.min(width, height));
  const side = (length: number) => Math.max(step, Math.floor((length * scale) / step) * step);
  return { width: side(width), height: side(height) };
}
