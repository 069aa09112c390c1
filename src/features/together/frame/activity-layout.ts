import { createContext, useContext } from 'react';
import type { ActivityFrame } from './activity-frame';

/** Where things are on the screen of an activity. `ref…` is in the units of its frame, the rest in those of the screen. */
export type ActivityLayout = {
  /** Of the column that all pages stand in. */
  width: number;
  height: number;
  scale: number;
  refWidth: number;
  refHeight: number;
  refBodyStart: number;
  /** How much lower a page begins than its frame says, to leave room for the status bar. */
  topShift: number;
  bodyStart: number;
  /** Of the head, below the status bar. */
  navHeight: number;
  /** How much higher the screen is than the frame. */
  extraHeight: number;
  bottomInset: number;
  /** From units of the frame to those of the screen. */
  px(units: number): number;
};

export function activityLayout(
  width: number,
  refWidth: number,
  refHeight: number,
  refBodyStart: number,
  topShift: number,
  topInset = 0,
  height?: number | null,
  bottomInset = 0,
): ActivityLayout {
  const scale = width / refWidth;
  const px = (units: number) => units * scale;
  const bodyStart = px(refBodyStart) + topShift;
  const frameHeight = px(refHeight) + topShift + bottomInset;
  return {
    width,
    height: height ?? frameHeight,
    scale,
    refWidth,
    refHeight,
    refBodyStart,
    topShift,
    bodyStart,
    navHeight: Math.max(0, bodyStart - topInset),
    extraHeight: Math.max(0, (height ?? frameHeight) - frameHeight),
    bottomInset,
    px,
  };
}

export const ActivityLayoutContext = createContext(activityLayout(390, 390, 650, 0, 0));

/** Of the activity around it; one unit is one on the screen outside of all. */
export function useActivityLayout(): ActivityLayout {
  return useContext(ActivityLayoutContext);
}

/**
 * Which height of the frame's head (`source`) is at which of the screen (`target`), from the top down to where the page
 * begins. Between two points the head is stretched.
 */
export type Navigation = readonly { source: number; target: number }[];

/** Labels and icons whose middles are this close to the first one's stand in one row. */
const ROW = 22;
/** How far a label of size 1 reaches up and down from its middle, and an icon. */
const LABEL_HALF = 0.56;
const ICON_HALF = 0.47;

/**
 * Moves the rows of labels and buttons below the status bar. They keep their height: what is drawn between them gives way.
 * `collapsed`: only the status bar is left of the head.
 */
export function activityNavigationGeometry(
  { body, labels, targets }: Pick<ActivityFrame, 'body' | 'labels' | 'targets'>,
  scale: number,
  topInset: number,
  collapsed: boolean,
): Navigation {
  const start = { source: 0, target: 0 };
  if (collapsed) return [start, { source: body, target: topInset }];
  const rows = topInset ? rowsOf(labels, targets) : [];
  if (!rows.length) return [start, { source: body, target: body * scale }];

  const points = [start];
  const add = (source: number, target: number) => {
    const last = points.at(-1)!;
    if (source > last.source && target > last.target) points.push({ source, target });
  };
  let end = 0;
  for (const [index, row] of rows.entries()) {
    const top = Math.max(0.5, row.top);
    const bottom = Math.min(body - 0.5, row.bottom);
    if (bottom <= top) continue;
    const half = ((bottom - top) * scale) / 2;
    const highest = index ? end + half + 3 : topInset + 4;
    const centre = Math.max(((top + bottom) / 2) * scale, highest);
    add(top, centre - half);
    add(bottom, centre + half);
    end = centre + half;
  }
  add(body, Math.max(body * scale, end + 1));
  return points;
}

function rowsOf(labels: ActivityFrame['labels'], targets: ActivityFrame['targets']) {
  const items = [
    ...labels.map(({ y, size }) => ({ y, half: LABEL_HALF * size })),
    ...targets.filter(({ icon }) => icon !== 'none').map(({ y, size }) => ({ y, half: ICON_HALF * size })),
  ].sort((a, b) => a.y - b.y);
  const rows: { y: number; top: number; bottom: number }[] = [];
  for (const { y, half } of items) {
    const row = rows.at(-1);
    if (row && y <= row.y + ROW) {
      row.top = Math.min(row.top, y - half);
      row.bottom = Math.max(row.bottom, y + half);
    } else rows.push({ y, top: y - half, bottom: y + half });
  }
  return rows;
}

/** Where a height of the frame's head is on the screen. */
export function referenceY(navigation: Navigation, y: number): number {
  const next = navigation.findIndex(({ source }, index) => index > 0 && y <= source);
  if (next < 0) return navigation.at(-1)!.target;
  const [from, to] = [navigation[next - 1]!, navigation[next]!];
  return from.target + ((y - from.source) * (to.target - from.target)) / (to.source - from.source);
}
