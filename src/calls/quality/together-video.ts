import { isClear, type VideoFeedbackSample, voiceReserve } from './link-sample';

/** "audio": the picture rests, for the voice's sake. "recovering": a small one is being tried. */
export type TogetherVideoStatus = { readonly mode: 'video' | 'audio' | 'recovering' };

/** Samples further apart say nothing of the time between them. */
const LONGEST_GAP = 7000;
const REST = 15_000;
const LONG_REST = 30_000;
const LONGEST_TRIAL = 30_000;

/** So many samples of one kind in a row, the first and the last of them so far apart in milliseconds. */
class Streak {
  private count = 0;
  private since = 0;

  note(belongs: boolean, now: number): void {
    if (belongs && this.count === 0) this.since = now;
    this.count = belongs ? this.count + 1 : 0;
  }

  holds(samples: number, length: number, now: number): boolean {
    return this.count >= samples && now - this.since >= length;
  }

  clear(): void {
    this.count = 0;
  }
}

/**
 * Decides whether two people who do something together during a video call can have its picture, too. On a way that stays
 * bad it rests; after a long good time it is tried anew.
 */
export class TogetherVideoPolicy {
  private isEnabled = false;
  private mode: TogetherVideoStatus['mode'] = 'video';
  private readonly bad = new Streak();
  private readonly good = new Streak();
  private last: number | undefined;
  private retryAfter = 0;
  private triedSince = 0;

  /** Nothing while the two do nothing together. */
  get status(): TogetherVideoStatus | undefined {
    return this.isEnabled ? { mode: this.mode } : undefined;
  }

  select(isEnabled: boolean): void {
    if (isEnabled === this.isEnabled) return;
    this.isEnabled = isEnabled;
    this.mode = 'video';
    this.retryAfter = 0;
    this.reset();
  }

  /** What was seen so far no longer tells anything. */
  reset(): void {
    this.last = undefined;
    this.clearStreaks();
  }

  /** The picture could not be taken up again. */
  retryLater(now: number): void {
    if (this.isEnabled) this.pause(now, LONG_REST);
  }

  /** `audioRate` is what the voice takes, in kbit/s; `isEligible` whether the picture could be sent at all. */
  observe(
    sample: VideoFeedbackSample,
    audioRate: number,
    now: number,
    isEligible: boolean,
  ): TogetherVideoStatus | undefined {
    if (!this.isEnabled) return undefined;
    if (!isEligible || !sample.fresh) {
      this.reset();
      return this.status;
    }
    const passed = this.last === undefined ? 1 : now - this.last;
    if (passed <= 0 || passed > LONGEST_GAP) this.clearStreaks();
    if (passed <= 0) return this.status;
    this.last = now;

    const reserve = voiceReserve(audioRate);
    const isBad = isUnbearable(sample, reserve);
    this.bad.note(isBad, now);
    this.good.note(!isBad && isClear(sample) && !sample.encoderLimited, now);
    this.decide(isBad, sample.capacity, reserve, now);
    return this.status;
  }

  private decide(isBad: boolean, capacity: number | undefined, reserve: number, now: number): void {
    if (this.mode === 'video') {
      if (this.bad.holds(2, 3000, now)) this.pause(now, REST);
    } else if (this.mode === 'audio') {
      const isReady =
        capacity === undefined
          ? this.good.holds(10, 27_000, now)
          : capacity >= Math.max(300_000, reserve + 160_000) && this.good.holds(6, 15_000, now);
      if (now < this.retryAfter || !isReady) return;
      this.mode = 'recovering';
      this.triedSince = now;
      this.clearStreaks();
    } else if (isBad || now - this.triedSince > LONGEST_TRIAL) {
      this.pause(now, LONG_REST);
    } else if (this.good.holds(3, 6000, now)) {
      this.mode = 'video';
      this.clearStreaks();
    }
  }

  private pause(now: number, rest: number): void {
    this.mode = 'audio';
    this.retryAfter = now + rest;
    this.clearStreaks();
  }

  private clearStreaks(): void {
    this.bad.clear();
    this.good.clear();
  }
}

function isUnbearable({ capacity, loss = 0, rtt = 0, jitter = 0 }: VideoFeedbackSample, reserve: number): boolean {
  return (capacity !== undefined && capacity < reserve + 60_000) || loss >= 0.1 || rtt >= 0.8 || jitter >= 0.08;
}
