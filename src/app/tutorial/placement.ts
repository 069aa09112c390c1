import { within } from '@/basics/within';

export type Rectangle = { x: number; y: number; width: number; height: number };
type Point = { x: number; y: number };

export type TutorialPlacement = {
  card: Rectangle;
  target: Rectangle;
  /** The arrow leads from the card to the target. */
  start: Point;
  end: Point;
  /** From `start` to `end`, of length 1. */
  direction: Point;
  /** Both for the `d` of a path. */
  curve: string;
  head: string;
};

/** A target lower than that is a button or a line: a card below it hides less of what belongs to it. */
const LOW_TARGET = 80;
const TOLERANCE = 1;
const CORNER = 18;

/**
 * The place of a card beside what it speaks of, inside of `area`. Nothing when there is no room, or when the target
 * isn't wholly seen: in `visible`, which is the area unless something reaches beyond it. `others` are what people need, too: the
 * card covers none of them while there is room elsewhere, if only further down.
 */
export function placeTutorial(
  area: Rectangle,
  target: Rectangle,
  width: number,
  height: number,
  gap = 24,
  visible = area,
  others: readonly Rectangle[] = [],
): TutorialPlacement | undefined {
  const numbers = [area, target, { width, height }].flatMap(part => Object.values(part));
  if (!numbers.every(Number.isFinite) || Math.min(width, height, target.width, target.height) <= 0) return undefined;
  if (width > area.width || height > area.height || !contains(visible, target, TOLERANCE)) return undefined;

  const centre = { x: target.x + target.width / 2, y: target.y + target.height / 2 };
  const x = within(centre.x - width / 2, area.x, area.x + area.width - width);
  const y = within(centre.y - height / 2, area.y, area.y + area.height - height);
  const below = { x, y: target.y + target.height + gap, width, height };
  const above = { x, y: target.y - height - gap, width, height };
  const furtherDown = others
    .map(other => ({ ...below, y: other.y + other.height + gap }))
    .filter(place => place.y > below.y)
    .sort((one, next) => one.y - next.y);
  const places = [
    ...(target.height < LOW_TARGET ? [below, above] : [above, below]),
    ...furtherDown,
    { x: target.x - width - gap, y, width, height },
    { x: target.x + target.width + gap, y, width, height },
  ].filter(place => contains(area, place) && !overlap(place, target));
  const card = places.find(place => !others.some(other => overlap(place, other))) ?? places[0];
  if (!card) return undefined;
  // From a card further down it would cross what lies between.
  const near = { ...card, y: Math.min(card.y, below.y) };
  return { card, target, ...arrow(near, target, centre) };
}

function arrow(card: Rectangle, target: Rectangle, centre: Point): Omit<TutorialPlacement, 'card' | 'target'> {
  const right = card.x + card.width;
  const bottom = card.y + card.height;
  const x = within(centre.x, card.x + CORNER, right - CORNER);
  const y = within(centre.y, card.y + CORNER, bottom - CORNER);
  let start = { x: right + 3, y };
  let end = { x: target.x - 5, y: centre.y };
  if (card.y >= target.y + target.height) {
    start = { x, y: card.y - 3 };
    end = { x: centre.x, y: target.y + target.height + 5 };
  } else if (bottom <= target.y) {
    start = { x, y: bottom + 3 };
    end = { x: centre.x, y: target.y - 5 };
  } else if (card.x >= target.x + target.width) {
    start = { x: card.x - 3, y };
    end = { x: target.x + target.width + 5, y: centre.y };
  }
  const length = Math.hypot(end.x - start.x, end.y - start.y);
  const direction = unit(start, end);
  const bend = Math.min(12, length / 3);
  const control = {
    x: (start.x + end.x) / 2 + direction.y * bend,
    y: (start.y + end.y) / 2 - direction.x * bend,
  };
  const tip = unit(control, end);
  const barb = (side: 1 | -1) => `${end.x - 7 * tip.x + side * 4 * tip.y} ${end.y - 7 * tip.y - side * 4 * tip.x}`;
  return {
    start,
    end,
    direction,
    curve: `M${start.x} ${start.y} Q${control.x} ${control.y} ${end.x} ${end.y}`,
    head: `M${barb(1)} L${end.x} ${end.y} L${barb(-1)}`,
  };
}

function unit(from: Point, to: Point): Point {
  const length = Math.hypot(to.x - from.x, to.y - from.y);
  return { x: (to.x - from.x) / length, y: (to.y - from.y) / length };
}

function contains(area: Rectangle, part: Rectangle, tolerance = 0): boolean {
  return (
    part.x >= area.x - tolerance &&
    part.y >= area.y - tolerance &&
    part.x + part.width <= area.x + area.width + tolerance &&
    part.y + part.height <= area.y + area.height + tolerance
  );
}

function overlap(one: Rectangle, other: Rectangle): boolean {
  return (
    one.x < other.x + other.width &&
    other.x < one.x + one.width &&
    one.y < other.y + other.height &&
    other.y < one.y + one.height
  );
}
