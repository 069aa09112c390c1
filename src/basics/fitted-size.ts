export type Size = { width: number; height: number };

/**
 * The size of a picture or video scaled down until its longer side fits `edge` and its shorter one `shortEdge`. Sides are
 * whole multiples of `step`, rounded down. Preparing and checking must both take it from here: they compare exactly.
 */
export function fittedSize({ width, height }: Size, edge: number, { shortEdge = edge, step = 1 } = {}): Size {
  const longer = Math.max(width, height);
  const shorter = Math.min(width, height);
  // The tighter of the two limits, kept as a fraction: a rounded factor would lose a row of points.
  let [wanted, whole] = [1, 1];
  if (edge < longer) [wanted, whole] = [edge, longer];
  if (shortEdge * whole < wanted * shorter) [wanted, whole] = [shortEdge, shorter];
  const side = (length: number) => Math.max(step, Math.floor((length * wanted) / whole / step) * step);
  return { width: side(width), height: side(height) };
}
