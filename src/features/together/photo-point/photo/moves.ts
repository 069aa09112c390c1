/*
 * Moves a point in fixed steps, for screen readers and arrow keys. One table gives both their
 * labels, keys and directions, and both end in the same function, which keeps the point on the
 * photo.
 */
import type { AccessibilityActionEvent, ViewProps } from 'react-native';
import { within } from '@/basics/within';
import type { PhotoPoint } from '@/core/formats/photo-point';
import { t } from '@/core/i18n/language';

export type Direction = 'left' | 'up' | 'down' | 'right';

type Move = { label: string; sign: string; key: string; x: number; y: number };

/**
 * The names serve as accessibility action names, too. y grows downwards, so up is -1.
 */
export const moves: { readonly [direction in Direction]: Move } = {
  left: { label: 'Точку влево', sign: '←', key: 'ArrowLeft', x: -1, y: 0 },
  up: { label: 'Точку вверх', sign: '↑', key: 'ArrowUp', x: 0, y: -1 },
  down: { label: 'Точку вниз', sign: '↓', key: 'ArrowDown', x: 0, y: 1 },
  right: { label: 'Точку вправо', sign: '→', key: 'ArrowRight', x: 1, y: 0 },
};

const directions = Object.keys(moves) as Direction[];
/**
 * Fifty steps lead from one edge to the other.
 */
const STEP = 0.02;

/** `step` is a part of the photo's side. */
export function movedPoint(point: PhotoPoint, direction: Direction, step = STEP): PhotoPoint {
  const { x, y } = moves[direction];
  // At the edge a step is cut short: from 0.99 to the right, 1.01 becomes 1.
  return { ...point, x: within(point.x + x * step, 0, 1), y: within(point.y + y * step, 0, 1) };
}

/** For those who have no finger on the photo: a screen reader's actions, and the arrow keys of a browser. */
export function moveProps(point: PhotoPoint, onPoint: (point: PhotoPoint) => void): ViewProps {
  // Starts from the point given to `moveProps`, so the props have to be made anew after each move.
  const onKeyDown = (event: { key?: string; preventDefault(): void }) => {
    const direction = directions.find(each => moves[each].key === event.key);
    if (!direction) return;
    // Otherwise the browser would scroll the page as well. Other keys have returned before this
    // and keep their effect.
    event.preventDefault();
    onPoint(movedPoint(point, direction));
  };
  return {
    accessibilityActions: directions.map(name => ({ name, label: t(moves[name].label) })),
    onAccessibilityAction({ nativeEvent: { actionName } }: AccessibilityActionEvent) {
      // The name arrives as a plain string: only the table's own names may pass, before the cast.
      if (Object.hasOwn(moves, actionName)) onPoint(movedPoint(point, actionName as Direction));
    },
    tabIndex: 0,
    ...{ onKeyDown },
  };
}
