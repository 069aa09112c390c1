/** A short look back leaves the bars as they are; only a longer way makes them give way. */
const FAR = 240;

export type GlassState = {
  /** The user is on a longer way through the timeline: the header lets it shine through. */
  isActive: boolean;
  /** That way leads to older messages: what lies at the bottom gives way too. */
  isBottomHidden: boolean;
};

const atRest: GlassState = { isActive: false, isBottomHidden: false };

/** Finds out from the scrolling when the bars of a chat should give way to its timeline. */
export function createChatScrollActivity(report: (state: GlassState) => void) {
  let state = atRest;
  /** How far the newest end was away when the user took hold. */
  let start: number | undefined;
  let distance = 0;
  const change = (next: GlassState) => {
    if (next.isActive === state.isActive && next.isBottomHidden === state.isBottomHidden) return;
    state = next;
    report(state);
  };
  const reset = () => {
    start = undefined;
    change(atRest);
  };
  return {
    reset,
    /** The user began to scroll, or what they set going has come to rest. */
    userScroll(isScrolling: boolean) {
      if (isScrolling) start = distance;
      else reset();
    },
    /** `next` is how far the newest end is away. */
    scroll(next: number) {
      distance = next;
      if (start === undefined) return;
      const way = next - start;
      change({ isActive: state.isActive || Math.abs(way) > FAR, isBottomHidden: way > FAR });
    },
  };
}
