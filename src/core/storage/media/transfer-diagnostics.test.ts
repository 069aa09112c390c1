/*
 * Tests the timing of media transfers from the running trace to the stored file. A hand-moved
 * clock makes the durations exact, and an in-memory file system stands in for the disk. The later
 * tests feed lists and video facts with a single broken rule to the sanitizers, which must refuse
 * the whole value instead of repairing it.
 */
import { expect, test } from 'vitest';
import { files } from '@/platform/files.memory';
import {
  appendMediaTransferDiagnostic,
  createMediaTransferTiming,
  type MediaTransferDiagnostic,
  readStoredMediaTransferDiagnostic,
  sanitizeMediaTransferDiagnostics,
} from './transfer-diagnostics';
import { sanitizeVideoPreparationFacts } from './video-preparation-facts';

const HOUR = 3_600_000;
const facts = { v: 1, kind: 'chat-video', hd: false, profile: '480p', mode: 'encode', input: { bytes: 9, width: 4 } };

function createTiming(enabled = true) {
  const clock = { now: 1000 };
  const lists: string[] = [];
  const timing = createMediaTransferTiming(
    enabled,
    () => clock.now,
    list => {
      // Keeps the list and then throws, so each finished transfer also shows that a failing
      // `persist` doesn't reach the caller.
      lists.push(list);
      throw new Error('disk full');
    },
  );
  const entries = () => (JSON.parse(timing.snapshot() ?? '{"entries":[]}') as MediaTransferDiagnostic).entries;
  return { clock, lists, timing, entries };
}

test('a transfer is recorded once, with its phases', () => {
  const { clock, lists, timing, entries } = createTiming();
  const trace = timing.begin('prepare', 50);
  const end = trace.span('read');
  clock.now += 30;
  end();
  // Ending a span twice still counts one call.
  end();
  // Too long, negative and fractional: none of these samples leaves a "digest" phase.
  for (const sample of [HOUR + 1, -1, 0.5]) trace.sample('digest', sample);
  trace.sample('network', 3_000_000);
  // The sum of 6,000,000 is capped at one hour, 3,600,000, while the longest run stays 3,000,000.
  trace.sample('network', 3_000_000);
  trace.sample('secret' as never, 1);
  trace.video(facts);
  // The unknown member makes these facts invalid, and the valid ones from before are kept.
  trace.video({ ...facts, name: 'holiday.mp4' });
  trace.finish('ok');
  trace.finish('error');
  trace.sample('read', 1);
  expect(entries()).toEqual([
    {
      direction: 'prepare',
      result: 'ok',
      elapsedMs: 30,
      phases: {
        read: { calls: 1, elapsedMs: 30, maxMs: 30 },
        network: { calls: 2, elapsedMs: HOUR, maxMs: 3_000_000 },
      },
      bytes: 50,
      video: facts,
    },
  ]);
  // One call to `persist`, although `finish` was called twice.
  expect(lists).toEqual([timing.snapshot()]);
});

test('a clock that is set back costs the time, not the transfer', () => {
  const { clock, timing, entries } = createTiming();
  const trace = timing.begin('send');
  // The elapsed time would be -1000 and is raised to 0. The byte count of -5 is out of range, so
  // the entry has no `bytes`.
  clock.now = 0;
  trace.finish('cancelled', -5);
  expect(entries()).toEqual([{ direction: 'send', result: 'cancelled', elapsedMs: 0, phases: {} }]);
});

test('nothing is recorded of what began before the list was cleared, or has no known direction', () => {
  const { timing, entries } = createTiming();
  const before = timing.begin('send');
  // Clearing starts a new generation; a trace from the old one finishes without an entry.
  timing.clear();
  before.finish('ok');
  timing.begin('upload' as never).finish('ok');
  createTiming(false).timing.begin('send').finish('ok');
  expect(entries()).toEqual([]);
});

const entry = { direction: 'send', result: 'ok', elapsedMs: 1, phases: { read: { calls: 1, elapsedMs: 1, maxMs: 1 } } };
const listOf = (...entries: object[]) => JSON.stringify({ v: 1, entries });

test('the file keeps the last twelve transfers, also when they end at the same time', async () => {
  const file = `${files.cache}diagnostics.json`;
  // One character over the limit of 8192, so the old content is treated as missing and gets
  // replaced.
  await files.write(file, ' '.repeat(8193));
  // The appends run one after another for the same file; otherwise they would read the same state
  // and overwrite each other. Only the last entry of each list is added, so the thirteenth pushes
  // out the one with 0 bytes.
  await Promise.all(
    Array.from({ length: 13 }, (_, index) =>
      appendMediaTransferDiagnostic(listOf(entry, { ...entry, bytes: index }), file),
    ),
  );
  const stored = await readStoredMediaTransferDiagnostic(file);
  expect(stored?.entries.map(({ bytes }) => bytes)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]);
  files.beforeWrite = () => {
    throw new Error('disk full');
  };
  // The entry comes back even though the write failed.
  expect(await appendMediaTransferDiagnostic(listOf(entry), file)).toEqual(entry);
  files.beforeWrite = undefined;
  expect(await appendMediaTransferDiagnostic('{}', file)).toBeUndefined();
});

test('one broken rule refuses the whole list', () => {
  expect(sanitizeMediaTransferDiagnostics(listOf(entry))).toEqual({ v: 1, entries: [entry] });
  const timing = entry.phases.read;
  // Some cases depend on other members: a longest run of 2 exceeds the elapsed 1, and video facts
  // belong to "prepare" only. "constructor" and "toString" are names that every plain object
  // inherits, so a careless lookup would find them.
  for (const wrong of [
    { ...entry, name: 'holiday' },
    { ...entry, direction: 'constructor' },
    { ...entry, elapsedMs: HOUR + 1 },
    { ...entry, phases: { toString: timing } },
    { ...entry, phases: { read: { ...timing, maxMs: 2 } } },
    { ...entry, phases: { read: { ...timing, calls: 0 } } },
    { ...entry, video: facts },
    { ...entry, bytes: null },
  ]) {
    // Each wrong entry follows a sound one, which must not survive alone. The second argument
    // names the failing case.
    expect(sanitizeMediaTransferDiagnostics(listOf(entry, wrong)), JSON.stringify(wrong)).toBeUndefined();
  }
  // An empty list is refused as well as one of thirteen entries.
  for (const text of [listOf(), listOf(...Array(13).fill(entry)), '[]', 'é', '{', null]) {
    expect(sanitizeMediaTransferDiagnostics(text)).toBeUndefined();
  }
});

test.each<[boolean, object]>([
  [true, { export: { frames: 5, videoConversion: 'transcoded' }, output: { bytes: 5 } }],
  [true, { request: { width: 854, height: 480, videoBitrate: 900_000, audioBitrate: 64_000, frameRate: 24 } }],
  [false, { request: { width: 854, height: 480, videoBitrate: 900_000, audioBitrate: 64_000, frameRate: 30 } }],
  [false, { mode: 'copy', export: { frames: 5 } }],
  [false, { export: { frames: 0 } }],
  [false, { export: { videoConversion: 'H264 by Maker' } }],
  [false, { input: { bytes: 9, path: '/home' } }],
  [false, { input: [9] }],
  [false, { profile: '4K' }],
])('facts of a video are sound (%s): %j', (isSound, changes) => {
  // A change replaces a whole member, so `input` in a row stands for the complete input.
  const value = { ...facts, ...changes };
  expect(sanitizeVideoPreparationFacts(value)).toEqual(isSound ? value : undefined);
});
