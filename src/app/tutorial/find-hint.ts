import type { Language } from '@/core/i18n/language';
import type { TutorialHintId } from '@/model/tutorial/tutorial-preference';
import { hintShouldShow } from '@/model/tutorial/tutorial-store';
import { type TutorialContext, tutorialCopy, tutorialTips } from '@/model/tutorial/tutorial-tips.words';
import { type TutorialNode, tutorialTargets } from '@/screens/shell/tutorial-targets';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { placeTutorial, type Rectangle, type TutorialPlacement } from './placement';

export type Hint = {
  id: TutorialHintId;
  node: TutorialNode;
  placement: TutorialPlacement;
  hostWidth: number;
  hostHeight: number;
  /** Its place among those of its context that have something to point at, from 1. */
  index: number;
  total: number;
};

const WIDTH = uiSize(270);
const GUESSED_HEIGHT = uiSize(174);
const SIDE = uiSize(18);
const EDGE = uiSize(12);

/** How high the card of a hint is, once it was measured with these texts at that width. */
const heights = new Map<string, number>();
const heightKey = (id: string, language: Language, width: number) => `${id}:${language}:${width}`;

export function isMeasured({ id, placement: { card } }: Hint, language: Language): boolean {
  return heights.get(heightKey(id, language, card.width)) === card.height;
}

/** False when that was known. */
export function rememberHeight({ id, placement: { card } }: Hint, language: Language, height: number): boolean {
  const key = heightKey(id, language, card.width);
  if (heights.get(key) === height) return false;
  heights.set(key, height);
  return true;
}

/** The hints that are due, the one on the screen first, and those of its context that have something to point at. */
function dueHints(
  shown: Pick<Hint, 'id' | 'node'> | undefined,
  only?: TutorialContext | 'none',
): { queue: Pick<Hint, 'id' | 'node'>[]; present: TutorialHintId[] } {
  const isShown = (node: TutorialNode, id: string) => shown?.node === node && shown.id === id;
  const candidates = [...tutorialTargets].flatMap(([node, { id, order }]) => {
    const context = tutorialCopy(id, 'en')?.context;
    const isDue = context && (!only || context === only) && (hintShouldShow(id) || isShown(node, id));
    return isDue ? [{ node, id, order, context }] : [];
  });
  if (candidates.length === 0) return { queue: [], present: [] };
  const latest = candidates.reduce((last, each) => (each.order > last.order ? each : last));
  const tips = tutorialTips.filter(({ context }) => context === latest.context);
  const queue = tips.flatMap(({ id }) => candidates.filter(each => each.id === id).map(({ node }) => ({ id, node })));
  const ids = new Set([...tutorialTargets.values()].map(({ id }) => id));
  return {
    queue: queue.sort((a, b) => Number(isShown(b.node, b.id)) - Number(isShown(a.node, a.id))),
    present: tips.map(({ id }) => id).filter(id => ids.has(id)),
  };
}

type Search = {
  host: TutorialNode;
  /** As laid out: what is measured in the window may be scaled. */
  layoutWidth: number;
  context: TutorialContext | 'none' | undefined;
  shown: Hint | undefined;
  language: Language;
  /** Whether somebody still waits for the answer. */
  isWanted: () => boolean;
};

/** The first hint that is due and has room beside what it speaks of. */
export async function findHint(search: Search): Promise<Hint | undefined> {
  const { shown, context, language, layoutWidth, isWanted } = search;
  const { queue, present } = dueHints(shown, context);
  if (queue.length === 0) return undefined;
  const window = await placeInWindow(search.host);
  const scale = layoutWidth > 0 ? window.width / layoutWidth : 1;
  if (!(window.width > 0 && window.height > 0 && scale > 0)) return shown;
  const host = { x: 0, y: 0, width: window.width / scale, height: window.height / scale };

  for (const { id, node } of queue) {
    if (!isWanted()) return shown;
    const frame = tutorialTargets.get(node)?.frame?.current;
    const [place, seen, others] = await Promise.all([
      placeInWindow(node),
      frame && placeInWindow(frame),
      Promise.all(neighbours(node, id).map(placeInWindow)),
    ]);
    const isStillDue = hintShouldShow(id) || (shown?.id === id && shown.node === node);
    if (tutorialTargets.get(node)?.id !== id || !isStillDue) continue;
    const inHost = ({ x, y, width, height }: Rectangle): Rectangle => ({
      x: (x - window.x) / scale,
      y: (y - window.y) / scale,
      width: width / scale,
      height: height / scale,
    });
    const { area, visible } = room(host, context, tutorialCopy(id, language)?.context);
    const width = Math.min(WIDTH, area.width);
    const height = heights.get(heightKey(id, language, width)) ?? GUESSED_HEIGHT;
    const clear = seen ? inHost(seen) : visible;
    const placement = placeTutorial(area, inHost(place), width, height, uiSize(24), clear, others.map(inHost));
    if (!placement) continue;
    const index = present.indexOf(id) + 1;
    return { id, node, placement, hostWidth: host.width, hostHeight: host.height, index, total: present.length };
  }
  return undefined;
}

/** What else hints speak of on the same screen, now or before. */
function neighbours(node: TutorialNode, id: TutorialHintId): TutorialNode[] {
  const contextOf = (each: string) => tutorialCopy(each, 'en')?.context;
  return [...tutorialTargets].flatMap(([other, target]) =>
    other !== node && contextOf(target.id) === contextOf(id) ? other : [],
  );
}

/** Where cards may lie, and where a target is wholly seen: some buttons stand right at an edge. */
function room({ width, height }: Rectangle, surface: string | undefined, context: TutorialContext | undefined) {
  const hasTabs = !surface && context !== 'chat';
  const bottom = uiSize(hasTabs ? 80 : 16);
  return {
    area: { x: SIDE, y: EDGE, width: width - 2 * SIDE, height: height - EDGE - bottom },
    visible: { x: 0, y: 0, width, height: hasTabs ? height - bottom : height },
  };
}

function placeInWindow(node: TutorialNode): Promise<Rectangle> {
  return new Promise(resolve => {
    node.measureInWindow((x, y, width, height) => resolve({ x, y, width, height }));
  });
}

export function isSameHint(one: Hint | undefined, other: Hint | undefined): boolean {
  return one?.node === other?.node && JSON.stringify({ ...one, node: 0 }) === JSON.stringify({ ...other, node: 0 });
}
