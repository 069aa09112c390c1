/*
 * Drives `InboxPace` by hand: a test takes a part from `next`, tells with `noteReply` what came
 * for it and with `noteOffer` whether that was stuck, then looks at the next part. A reply changes
 * the room only if its part is the one last asked for. The clock stands still until a test moves
 * it, so durations are plain arguments.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appState } from '@/platform/app-state.memory';
import { InboxPace } from './inbox-portion';

beforeEach(() => void vi.useFakeTimers({ toFake: ['performance'] }));
afterEach(() => void vi.useRealTimers());

const MB = 2 ** 20;

/** As soon as the network has shown that it is slow. */
function slowPace(): InboxPace {
  const pace = new InboxPace();
  pace.noteSlowness();
  return pace;
}

/** Reads an inbox in which so many envelopes wait, over a network of so many characters a second. Gives the length of each read. */
function readAll(pace: InboxPace, waiting: number, length: number, speed: number): number[] {
  const times: number[] = [];
  for (let left = waiting; left > 0; ) {
    const part = pace.next();
    // Room for less than one envelope brings none: 65,536 characters hold no recording of 640,000.
    // That empty read counts too, and makes the pace widen to 2 ** 20, so that the loop gets on.
    const came = Math.min(left, Math.floor((part?.room ?? 8 * MB) / length));
    const seconds = (came * length) / speed;
    pace.noteReply(Array(came).fill(length), part, seconds * 1000);
    times.push(seconds);
    left -= came;
  }
  return times;
}

test.each([
  ['texts on a fast network', 16_000, 1000, 20 * MB, 1, 4],
  ['texts on a slow one', 16_000, 1000, MB / 4, 7, 15],
  ['texts on a very slow one', 1000, 1000, 2 ** 14, 7, 15],
  // None of them comes as fast as it should.
  ['recordings on a very slow one', 10, 640_000, 25_000, 26, 12],
  // All together would take longer than a request may.
  ['long recordings on a very slow one', 6, 1_200_000, 10_000, 120, 12],
])('%s: no read keeps the others waiting for long', (_name, waiting, length, speed, longest, most) => {
  const times = readAll(slowPace(), waiting, length, speed);
  expect(Math.max(...times)).toBeLessThanOrEqual(longest);
  expect(times.length).toBeLessThan(most);
});

test('what had no room in a short reply is asked for at once, until all was', () => {
  const pace = slowPace();
  for (const hasMore of [true, true, true, true, false]) {
    expect(pace.next()).toBeDefined();
    // The room goes from 2 ** 16 to 2 ** 20, then doubles up to 2 ** 23. The fifth reply had all
    // the room there is, so nothing can be left out.
    pace.noteReply([300], pace.next(), 40);
    expect(pace.noteOffer(false, 0)).toBe(hasMore);
  }
  expect(pace.next()).toBeUndefined();
});

test('short messages that are stuck keep no recording away, however long, nor ask for several at once', () => {
  const pace = slowPace();
  const rooms = [1, 2, 3, 4].map(() => {
    // 56,000 characters in 2300 ms make about 146,000 in `READING_MS`, too few for a long
    // recording. As the reply was full and stuck, the room widens from the larger of that and what
    // was asked for.
    pace.noteReply(Array(40).fill(1400), pace.next(), 2300);
    expect(pace.noteOffer(true, 0)).toBe(true);
    return pace.next()!.room / MB;
  });
  expect(rooms).toEqual([1, 2, 4, 8]);
});

test('what is still on its way into its chat brings no more at once than the network carries', () => {
  const pace = slowPace();
  pace.noteReply([300], pace.next(), 40);
  const { room } = pace.next()!;
  pace.noteOffer(true, 0);
  expect(pace.next()).toEqual({ room });
  pace.noteReply(Array(40).fill(1400), pace.next(), 2300);
  const carried = pace.next();
  pace.giveWay();
  // During the call `next` gives `SHORT`, not the part last asked for: the reply leaves the
  // measured room alone and no longer counts as full, so being stuck widens nothing.
  pace.noteReply([300], pace.next(), 40);
  pace.noteOffer(true, 0);
  vi.advanceTimersByTime(15_001);
  expect(pace.next()).toEqual(carried);
});

test('while no message can be taken in, as in a hidden tab, none is fetched in vain again and again', () => {
  const pace = new InboxPace();
  appState.change('background');
  const rooms = [300, 3 * MB].map(length => {
    pace.noteReply([length], pace.next(), 40);
    return pace.next()?.room;
  });
  appState.change('active');
  expect([...rooms, pace.next()]).toEqual([undefined, 2 ** 16, undefined]);
});

test('what is stuck is left alone for its pause, while news are read', () => {
  const pace = new InboxPace();
  expect([pace.noteOffer(true, 60_000), pace.next()?.isNewestFirst]).toEqual([true, undefined]);
  expect([pace.noteOffer(true, 60_000), pace.next()?.isNewestFirst]).toEqual([true, true]);
  // This falls into the pause and isn't counted: the repeats stay at two. Only the third, after
  // the pause, makes them odd and turns the next look round.
  expect(pace.noteOffer(true, 60_000)).toBe(false);
  vi.advanceTimersByTime(60_001);
  expect(pace.next()?.isNewestFirst).toBeUndefined();
  // Behind a hundred that are stuck a long recording may wait.
  pace.noteOffer(true, 60_000);
  vi.advanceTimersByTime(60_001);
  expect(pace.next()).toEqual({ room: 8 * MB, isNewestFirst: true });
});

test('news that take longer than the pause on a very slow network bring no other pause', () => {
  const pace = slowPace();
  for (let looks = 0; looks < 2; looks++) {
    pace.next();
    pace.noteOffer(true, 60_000);
  }
  expect(pace.next()?.isNewestFirst).toBe(true);
  vi.advanceTimersByTime(100_000);
  // The last look was for news, and that still holds though the 60 seconds are over. Counted as a
  // third repeat, it would begin another pause.
  expect([pace.noteOffer(true, 60_000), pace.next()?.isNewestFirst]).toEqual([false, undefined]);
});
