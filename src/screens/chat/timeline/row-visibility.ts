/** In the window's coordinates. */
export type Rectangle = { x: number; y: number; width: number; height: number };

/** A view that tells where it stands, some time after it was asked. */
export type Measurable = { measureInWindow(tell: (x: number, y: number, width: number, height: number) => void): void };

/** A row that the list has on screen. One with `media` is seen as soon as any part of it is. */
export type VisibilityCandidate = { key: string; index: number; time: number; media: boolean };

export type RowVisibilityOptions = {
  /** What the bars leave free. */
  viewport: () => Measurable | null;
  allowed: () => boolean;
  onVisible: (rows: readonly VisibilityCandidate[]) => void;
  frame?: (work: () => void) => number;
  cancelFrame?: (handle: number) => void;
  now?: () => number;
};

/** How long a text must be on screen before it counts as seen. */
export const CHAT_CENTER_DWELL_MS = 250;
const TEXT_SHARE = 0.25;
const MOST_UNMOUNTED = 128;

/** The share of the row's area that lies in the viewport; 0 for what can't be measured. */
export function centralChatFraction(row: Rectangle, viewport: Rectangle): number {
  const overlap = (start: 'x' | 'y', length: 'width' | 'height') =>
    Math.min(row[start] + row[length], viewport[start] + viewport[length]) - Math.max(row[start], viewport[start]);
  const [across, along] = [overlap('x', 'width'), overlap('y', 'height')];
  const area = row.width * row.height;
  return across > 0 && along > 0 && Number.isFinite(area) ? (across * along) / area : 0;
}

type Row = { view: Measurable | null; attach: (view: Measurable | null) => void };

/** Finds out which rows the user really sees, and tells whenever that changes. */
export function createRowVisibility({
  viewport,
  allowed,
  onVisible,
  frame = requestAnimationFrame,
  cancelFrame = cancelAnimationFrame,
  now = Date.now,
}: RowVisibilityOptions) {
  const rows = new Map<string, Row>();
  /** Since when a text has been on screen without a break. */
  const firstSeen = new Map<string, number>();
  let candidates: readonly VisibilityCandidate[] = [];
  let published: readonly VisibilityCandidate[] = [];
  let isActive = true;
  /** Raised by whatever makes measurements under way worthless. */
  let generation = 0;
  let requested: number | undefined;
  let dwell: ReturnType<typeof setTimeout> | undefined;

  const publish = (list: readonly VisibilityCandidate[]) => {
    const isSame =
      list.length === published.length &&
      list.every(({ key, index, time }, place) => {
        const old = published[place]!;
        return old.key === key && old.index === index && old.time === time;
      });
    if (isSame) return;
    published = list;
    onVisible(list);
  };
  const stopWaiting = () => {
    if (requested !== undefined) cancelFrame(requested);
    requested = undefined;
    clearTimeout(dwell);
    firstSeen.clear();
  };
  const reset = () => {
    generation += 1;
    stopWaiting();
    publish([]);
  };
  const refresh = () => {
    if (!isActive || !allowed() || !candidates.length) return reset();
    generation += 1;
    clearTimeout(dwell);
    requested ??= frame(look);
  };

  const look = async () => {
    requested = undefined;
    generation += 1;
    const own = generation;
    const isCurrent = () => isActive && own === generation && allowed();
    const window = viewport();
    const mounted = candidates.flatMap(row => {
      const view = rows.get(row.key)?.view;
      return view ? [{ row, view }] : [];
    });
    if (!isCurrent() || !window || !mounted.length) {
      firstSeen.clear();
      return publish([]);
    }
    const free = await measure(window);
    if (!isCurrent() || viewport() !== window) return;
    const places = await Promise.all(mounted.map(({ view }) => measure(view)));
    if (!isCurrent()) return;
    const seen = mounted.flatMap(({ row, view }, place) => {
      const where = places[place]!;
      // Of a text that is longer than the screen, a quarter of what fits there is enough.
      const share = centralChatFraction(where, free) / Math.min(1, free.height / where.height);
      const isSeen = rows.get(row.key)?.view === view && (row.media ? share > 0 : share >= TEXT_SHARE);
      return isSeen ? [row] : [];
    });
    judge(seen);
  };

  const judge = (seen: readonly VisibilityCandidate[]) => {
    const keys = new Set(seen.map(row => row.key));
    for (const key of firstSeen.keys()) if (!keys.has(key)) firstSeen.delete(key);
    const time = now();
    const remaining = (row: VisibilityCandidate) => {
      if (row.media) return 0;
      if (!firstSeen.has(row.key)) firstSeen.set(row.key, time);
      return firstSeen.get(row.key)! + CHAT_CENTER_DWELL_MS - time;
    };
    const waits = seen.map(remaining);
    publish(seen.filter((_, place) => waits[place]! <= 0));
    const next = Math.min(...waits.filter(wait => wait > 0));
    if (Number.isFinite(next)) dwell = setTimeout(refresh, next);
  };

  const makeRow = (key: string): Row => {
    const row: Row = {
      view: null,
      attach(view) {
        const registered = rows.get(key);
        if (registered ? registered !== row : !view) return;
        row.view = view;
        if (view) {
          rows.set(key, row);
        } else {
          rows.delete(key);
          firstSeen.delete(key);
          publish(published.filter(each => each.key !== key));
        }
        refresh();
      },
    };
    return row;
  };

  return {
    /** Goes to the outermost view of a row. It stays the same function for the same row. */
    rowRef(key: string): Row['attach'] {
      const known = rows.get(key);
      if (known) return known.attach;
      const unmounted = [...rows].filter(([, { view }]) => !view);
      if (unmounted.length >= MOST_UNMOUNTED) rows.delete(unmounted[0]![0]);
      const row = makeRow(key);
      rows.set(key, row);
      return row.attach;
    },
    candidates(list: readonly VisibilityCandidate[]) {
      candidates = list;
      const keys = new Set(list.map(row => row.key));
      for (const key of firstSeen.keys()) if (!keys.has(key)) firstSeen.delete(key);
      publish(published.filter(row => keys.has(row.key)));
      refresh();
    },
    /** The list has moved, or what covers it. */
    refresh,
    reset,
    activate() {
      isActive = true;
      refresh();
    },
    dispose() {
      isActive = false;
      generation += 1;
      stopWaiting();
      published = [];
    },
  };
}

export type RowVisibility = ReturnType<typeof createRowVisibility>;

const measure = (view: Measurable): Promise<Rectangle> =>
  new Promise(resolve => view.measureInWindow((x, y, width, height) => resolve({ x, y, width, height })));
