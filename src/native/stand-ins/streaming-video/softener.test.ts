import type { VideoSample } from 'mediabunny';
import { expect, test, vi } from 'vitest';
import { createSoftener } from './softener';

const FRAME_RATE = 24;

test('a film in which everything moves fits into its room, and is sharp again once it is calm', () => {
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => ({ drawImage() {} });
    },
  );
  const softener = createSoftener(1920, 1080);
  let drawn = 0;
  const picture = { draw: () => drawn++ } as unknown as VideoSample;
  /** A soft picture is as much work to this encoder as a sharp one. Gives the mean size of a fragment, in its share. */
  const film = (fragments: number, motion: number) => {
    let [sum, underWay] = [0, motion];
    for (let fragment = 0; fragment < fragments; fragment++) {
      drawn = 0;
      for (let frame = 0; frame < FRAME_RATE; frame++) if (softener.soften(picture) === picture) drawn++;
      softener.watch(underWay);
      sum += underWay;
      underWay = Math.max(1, (motion * drawn) / FRAME_RATE);
    }
    return sum / fragments;
  };
  for (const motion of [1.5, 3, 5]) {
    expect(film(60, motion)).toBeLessThan(1.4);
    film(60, 1);
    expect(softener.soften(picture)).toBe(picture);
  }
});

test('a recorded screen whose text is scrolled now and then stays sharp while there is room', () => {
  const softener = createSoftener(1080, 1920);
  for (const times of [2, 1.3, 1.5, 0.5, 1.6, 0.5, 1.4, 0.7]) softener.watch(times, 1.9);
  const picture = {} as VideoSample;
  expect(softener.soften(picture)).toBe(picture);
});
