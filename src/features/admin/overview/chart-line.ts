/** Something measured; null where nothing was. */
export type AdminChartPoint = { readonly time: number; readonly value: number | null };

/** The plot within the drawing, which is 340 by 172. */
export const LEFT = 44;
export const RIGHT = 314;
const BOTTOM = 134;
const HEIGHT = 110;

/** Points that lie further apart belong to no common line. */
const LONGEST_GAP_MS = 120_000;
const MOST_GAPS = 300;

/** The value at the upper edge. */
export function chartTop(points: readonly AdminChartPoint[], percent: boolean): number {
  return percent ? 100 : points.reduce((top, { value }) => Math.max(top, value ?? 0), 1);
}

/** How low the given part of the scale lies. */
export const valueHeight = (part: number): number => BOTTOM - part * HEIGHT;

export function pointPlace({ time, value }: AdminChartPoint, from: number, to: number, top: number) {
  const x = LEFT + ((time - from) / (to - from)) * (RIGHT - LEFT);
  return { x, y: valueHeight(Math.min(1, (value ?? 0) / top)) };
}

/** The path through all points, in pieces where nothing was measured. */
export function chartLine(points: readonly AdminChartPoint[], from: number, to: number, top: number): string {
  const gap = Math.max(LONGEST_GAP_MS, (to - from) / MOST_GAPS);
  let last: AdminChartPoint | undefined;
  return points
    .flatMap(point => {
      const before = last;
      last = point.value === null ? undefined : point;
      if (!last) return [];
      const { x, y } = pointPlace(point, from, to, top);
      return `${before && point.time - before.time <= gap ? 'L' : 'M'}${x.toFixed(1)} ${y.toFixed(1)}`;
    })
    .join(' ');
}
