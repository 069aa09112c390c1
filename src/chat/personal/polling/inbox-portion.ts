import { canReceiveForegroundMessages } from '@/android/reception/reception-state';
import { within } from '@/basics/within';
import type { InboxPart } from '@/net/api/operations/envelopes';

/** Characters that one reply can have, and the fewest that are worth a request. */
const MOST = 8 * 2 ** 20;
const FEWEST = 2 ** 16;
const GROWTH = 16;
/** Enough for texts and for the signals of a call. */
export const SHORT: InboxPart = { room: FEWEST };
/** What a reply has around an envelope. */
const FRAME = 1000;
/** Until a reply has come whole nothing else arrives, neither a text nor a call. */
export const READING_MS = 6000;
/** So often the same may come again before it counts as stuck: the first time it may have been on its way into the chat. */
const MOST_REPEATS = 2;
const CALL_MS = 15_000;
/** A push is worth a few seconds in all. */
const PUSH_MS = 8000;
/** What is read at a time beside something that is stuck. */
const NEWS = 2 ** 20;

/**
 * What to ask for when less had no room for what waits. Of what is longer than `NEWS` one comes at a time: several together would
 * keep all else away for minutes, or never come whole.
 */
const widened = (room: number) => Math.max(Math.min(room * GROWTH, NEWS), 2 * room);

/** Decides how much of the inbox is asked for at once: as much as the network carries, and not what is stuck again and again. */
export class InboxPace {
  /** What the network carries; nothing while it carries all that one reply holds. */
  private room: number | undefined;
  /** While a read runs that may take long on a slow network. What is short comes right after that. */
  endLongRead: (() => void) | undefined;
  /** What was last asked for, where that was less than all. */
  private asked: InboxPart | undefined;
  private isHeavy = false;
  private mayBringMore = false;
  /** The last reply was as long as the network carries, and so may have left out what is longer. */
  private isFull = false;
  private repeats = 0;
  private stuckUntil = 0;
  /** What was last asked for were news alone. On a slow network they may come after the pause in which that is done. */
  private isForNews = false;
  private callUntil = 0;
  private hurriedUntil = 0;

  get isHurried(): boolean {
    return performance.now() < this.hurriedUntil;
  }

  get isSlow(): boolean {
    return this.room !== undefined;
  }

  /** What to ask for now; nothing for all that one reply holds. */
  next(): InboxPart | undefined {
    // Until messages are taken in again only calls are looked for, which are short.
    if (!canReceiveForegroundMessages() || performance.now() < this.callUntil) return this.forCall();
    this.isForNews = performance.now() < this.stuckUntil;
    if (this.isForNews) return { room: Math.min(this.room ?? MOST, NEWS), isNewestFirst: true };
    // A hundred that are stuck hide the rest of the same sender: every other look begins at the other end.
    const isNewestFirst = this.repeats > MOST_REPEATS && this.repeats % 2 === 1;
    if (isNewestFirst) this.asked = { room: this.room ?? MOST, isNewestFirst };
    else this.asked = this.room === undefined ? undefined : { room: this.room };
    return this.asked;
  }

  /** What to ask for when only the signals of a call matter. */
  forCall(): InboxPart | undefined {
    return this.isSlow || this.isHeavy ? SHORT : undefined;
  }

  /** Somebody calls: until the call is set up nothing long comes in between. */
  giveWay(): void {
    this.callUntil = performance.now() + CALL_MS;
    this.endLongRead?.();
  }

  /** The phone gives little time to receive what a push has announced. */
  hurry(): void {
    this.hurriedUntil = performance.now() + PUSH_MS;
  }

  /** `lengths` are those of the envelopes that came for `part` in `duration` milliseconds. */
  noteReply(lengths: readonly number[], part: InboxPart | undefined, duration: number): void {
    this.isFull = false;
    if (part !== this.asked) return;
    const characters = lengths.reduce((sum, length) => sum + length, 0);
    // A short reply says little of the network, and a recording may wait that had no room in it.
    const isShort = characters < FEWEST / 2;
    this.isHeavy = characters > FEWEST;
    this.mayBringMore = isShort && part !== undefined && part.room < MOST;
    if (!part || this.room === undefined) return;
    this.isFull = !isShort;
    const carried = Math.round((characters / Math.max(duration, 1)) * READING_MS);
    // A recording can't come in parts: there may be more like it.
    const longest = Math.max(0, ...lengths) + FRAME;
    const isAll = isShort && part.room === MOST;
    this.room = isAll ? undefined : within(isShort ? widened(part.room) : Math.max(carried, longest), FEWEST, MOST);
  }

  /** Texts are short: they come first on a slow network, until it shows what it carries. */
  noteSlowness(): void {
    this.room = FEWEST;
  }

  /**
   * `isStuck`: what came was tried before, all of a full reply or much of it. After another look only news are read for `pause`
   * milliseconds. Whether to look again at once.
   */
  noteOffer(isStuck: boolean, pause: number): boolean {
    if (this.isForNews || performance.now() < this.stuckUntil) return false;
    this.repeats = isStuck ? this.repeats + 1 : 0;
    // A recording may wait behind it that had no room in what was asked for.
    if (isStuck && this.isFull && this.room !== undefined) {
      this.room = Math.min(widened(Math.max(this.room, this.asked?.room ?? 0)), MOST);
    }
    if (this.repeats >= MOST_REPEATS) this.stuckUntil = performance.now() + pause;
    const { mayBringMore } = this;
    this.mayBringMore = false;
    return isStuck || mayBringMore;
  }
}
