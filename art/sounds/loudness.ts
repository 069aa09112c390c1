/*
 * Turns a clip into one figure for how loud it sounds. The samples pass through two filters in a
 * row, which lift the high tones and cut the lowest, and a window of 0.4 seconds then slides over
 * their squares. Both filters work out their coefficients from RATE, so they follow when it
 * changes.
 */
import { RATE } from './synth';

/** The loudest 0.4 seconds in LUFS, as ITU-R BS.1770 weighs them; shorter clips count with the silence after them. */
export function loudness(samples: Float64Array): number {
  const heard = highPass(highShelf(samples));
  const window = Math.round(0.4 * RATE);
  let sum = 0;
  let most = 0;
  heard.forEach((sample, index) => {
    // The newest square enters the sum and the one 8,820 samples back leaves it. Until that many
    // have passed, the index is negative and nothing leaves.
    sum += sample ** 2 - (heard[index - window] ?? 0) ** 2;
    most = Math.max(most, sum);
  });
  // Divides by the whole window, however short the clip. Complete silence gives -Infinity.
  return -0.691 + 10 * Math.log10(most / window);
}

// The head's own boost of high tones.
function highShelf(samples: Float64Array): Float64Array {
  const k = Math.tan((Math.PI * 1681.974450955533) / RATE);
  const gain = 10 ** (3.999843853973347 / 20);
  const middle = gain ** 0.4996667741545416;
  const q = 0.7071752369554196;
  const unit = 1 + k / q + k * k;
  return filter(
    samples,
    [(gain + (middle * k) / q + k * k) / unit, (2 * (k * k - gain)) / unit, (gain - (middle * k) / q + k * k) / unit],
    [(2 * (k * k - 1)) / unit, (1 - k / q + k * k) / unit],
  );
}

// The ear's weakness for low ones.
function highPass(samples: Float64Array): Float64Array {
  const k = Math.tan((Math.PI * 38.13547087602444) / RATE);
  const q = 0.5003270373238773;
  const unit = 1 + k / q + k * k;
  return filter(samples, [1, -2, 1], [(2 * (k * k - 1)) / unit, (1 - k / q + k * k) / unit]);
}

function filter(samples: Float64Array, [b0, b1, b2]: number[], [a1, a2]: number[]): Float64Array {
  const result = new Float64Array(samples.length);
  let [x1, x2, y1, y2] = [0, 0, 0, 0];
  samples.forEach((x, index) => {
    const y = b0! * x + b1! * x1 + b2! * x2 - a1! * y1 - a2! * y2;
    [x1, x2, y1, y2] = [x, x1, y, y1];
    result[index] = y;
  });
  return result;
}
