import { expect, test } from 'vitest';
import type { VideoQualityMode } from '../session/peer-session';
import type { VideoFeedbackSample } from './link-sample';
import { TogetherVideoPolicy } from './together-video';
import { VideoBudgetPolicy, videoBudgetForCapture } from './video-budget';
import { QualityPolicy } from './voice-budget';

const clear = { loss: 0, rtt: 0.05, fresh: true };
const wide = { ...clear, capacity: 10_000_000 };
const repeat = (times: number, act: () => void) => Array.from({ length: times }).forEach(act);

test('the voice loses a step at once, and gains one after a good while', () => {
  const budget = new QualityPolicy('auto');
  const targets = [budget.target];
  for (const sample of [...Array(12).fill(clear), { loss: 0.05 }, { ...clear, capacity: 80_000 }]) {
    targets.push(budget.observe(sample));
  }
  expect([...new Set(targets)]).toEqual([48, 56, 64]);
  expect(targets.slice(-2)).toEqual([56, 48]);
});

test.each([
  ['excellent', 48, [48]],
  ['balanced', 64, [24, 32]],
  ['auto', 24, [24]],
  ['good', 50, [32, 40, 48]],
] as const)('“%s” within %i kbit/s moves over %j', (mode, ceiling, rates) => {
  expect(new QualityPolicy(mode, undefined, ceiling).rates()).toEqual(rates);
});

test('another ceiling leaves the rate where it may stay', () => {
  const budget = new QualityPolicy('auto');
  repeat(6, () => budget.observe(clear));
  budget.select('auto', undefined, 56);
  expect(budget.target).toBe(56);
  budget.select('auto', undefined, 32);
  expect(budget.target).toBe(32);
  budget.select('auto', 64, 40);
  repeat(6, () => budget.observe({ loss: 1 }));
  expect(budget.target).toBe(40);
});

test.each<[VideoQualityMode, number, number]>([
  ['auto', 1_800_000, 1_200_000],
  ['auto', 900_000, 900_000],
  ['economy', 2_500_000, 250_000],
  ['auto', 10, 40_000],
])('a call with “%s” and %i bit/s allowed begins with %i', (mode, granted, begins) => {
  expect(new VideoBudgetPolicy().select(mode, granted, true, true).bitrate).toBe(begins);
});

test.each<[string, VideoFeedbackSample[], number]>([
  ['keeps what a way without a known capacity carries', Array(7).fill(clear), 900_000],
  ['goes down several rungs at once', [{ ...clear, capacity: 500_000 }], 150_000],
  ['bears a slow processor once', [{ ...wide, encoderLimited: true }], 900_000],
  ['spares a slow processor', Array(2).fill({ ...wide, encoderLimited: true }), 500_000],
  ['goes up by one rung', Array(11).fill(wide), 1_200_000],
  ['doesn’t while the processor was slow', [{ ...wide, encoderLimited: true }, ...Array(9).fill(wide)], 900_000],
  ['counts only what is new', [...Array(5).fill(wide), { fresh: false }, wide], 900_000],
])('the picture %s', (_what, samples, bitrate) => {
  const budget = new VideoBudgetPolicy();
  budget.select('auto', 2_500_000);
  for (const sample of samples) budget.observe(sample, 64);
  expect(budget.target.bitrate).toBe(bitrate);
});

test('a call that was only held down by its ceiling jumps up with it', () => {
  const budget = new VideoBudgetPolicy();
  budget.select('auto', 900_000, true, true);
  expect(budget.select('auto', 2_500_000, false, true).bitrate).toBe(1_200_000);
  const tired = new VideoBudgetPolicy();
  tired.observe({ loss: 0.2, fresh: true }, 64);
  expect(tired.select('auto', 2_500_000, false, true).bitrate).toBe(500_000);
});

test('the divisor fits what the camera gives', () => {
  const target = (bitrate: number, scale: number) => ({ bitrate, framerate: 24, scale });
  const large = { width: 720, height: 1280 };
  expect(videoBudgetForCapture(target(900_000, 1), large, 900_000).scale).toBe(2);
  expect(videoBudgetForCapture(target(250_000, 2), undefined, 1_200_000).scale).toBe(4);
  expect(videoBudgetForCapture(target(1_200_000, 1), large, 900_000).scale).toBe(1);
});

test('the picture of two who do something together rests on a bad way, and comes back by a trial', () => {
  const budget = new TogetherVideoPolicy();
  expect(budget.observe(wide, 32, 0, true)).toBeUndefined();
  budget.select(true);
  let now = 0;
  const see = (sample: VideoFeedbackSample, times = 1, pause = 3000) => {
    repeat(times, () => {
      now += pause;
      budget.observe(sample, 32, now, true);
    });
    return budget.status?.mode;
  };
  const bad = { loss: 0.2, fresh: true };
  expect(see(bad, 2, 1400)).toBe('video');
  expect(see(bad, 2, 8000)).toBe('video');
  expect(see(bad)).toBe('audio');
  expect(see(wide, 5)).toBe('audio');
  expect(see(wide)).toBe('recovering');
  expect(see(bad)).toBe('audio');
  expect(see(wide, 9)).toBe('audio');
  expect(see(wide)).toBe('recovering');
  expect(see(wide, 3)).toBe('video');
});
