/** Samples a second, of everything that is made here. Nothing in these sounds is higher than half of it. */
export const RATE = 22_050;

/** One tone of a struck thing: how many times the note's frequency, how strong, and the seconds in which it falls to a third. */
export type Overtone = readonly [ratio: number, level: number, decay: number];

/** A clip being made. Times are in seconds; notes that start close together sound together. */
export class Clip {
  samples: Float64Array;
  // The same noise on every run, so that the same score makes the same file.
  private seed = 1;

  constructor(seconds: number) {
    this.samples = new Float64Array(Math.round(seconds * RATE));
  }

  private add(at: number, length: number, sample: (time: number) => number): this {
    const start = Math.round(at * RATE);
    const end = Math.min(this.samples.length, start + Math.round(length * RATE));
    for (let index = start; index < end; index++) this.samples[index]! += sample((index - start) / RATE);
    return this;
  }

  private noise(): number {
    this.seed = (Math.imul(this.seed, 1_664_525) + 1_013_904_223) >>> 0;
    return this.seed / 2 ** 31 - 1;
  }

  /** Strikes, plucks or taps. `bend` is where the pitch starts, as a part of the note, and how soon it gets there. */
  strike(
    at: number,
    frequency: number,
    level: number,
    overtones: readonly Overtone[],
    { attack = 0.003, bend = [1, 1] as readonly [from: number, seconds: number] } = {},
  ): this {
    const [from, settle] = bend;
    for (const [ratio, strength, decay] of overtones) {
      const speed = 2 * Math.PI * frequency * ratio;
      this.add(at, decay * 8, time => {
        const bent = time + (from - 1) * settle * (1 - Math.exp(-time / settle));
        return level * strength * Math.min(1, time / attack) * Math.exp(-time / decay) * Math.sin(speed * bent);
      });
    }
    return this;
  }

  /** A flute of air: a soft tone with breath around it. */
  blow(at: number, length: number, frequency: number, level: number, breath = 0.5): this {
    const air = bandPass();
    return this.add(at, length + 0.25, time => {
      const swell = Math.min(1, time / 0.05) ** 2 * (time < length ? 1 : Math.exp((length - time) / 0.06));
      const phase = 2 * Math.PI * frequency * time + 0.25 * Math.sin(2 * Math.PI * 5 * time) * Math.min(1, time * 3);
      const tone = Math.sin(phase) + 0.22 * Math.sin(2 * phase) + 0.06 * Math.sin(3 * phase);
      return (
        level * swell * (tone * (1 - 0.15 * Math.exp(-time * 9)) + breath * air(this.noise(), frequency * 2, 0.25))
      );
    });
  }

  /** Paper and wind: noise whose colour moves between two frequencies. */
  sweep(at: number, length: number, from: number, to: number, level: number): this {
    const paper = bandPass();
    return this.add(at, length, time => {
      const part = time / length;
      return level * Math.sin(Math.PI * part ** 0.7) ** 2 * paper(this.noise(), from * (to / from) ** part, 0.9);
    });
  }

  /** A small room around everything so far; `amount` from 0 to 1. */
  room(amount: number): this {
    const wet = new Float64Array(this.samples.length);
    for (const [seconds, feedback] of [
      [0.0297, 0.72],
      [0.0371, 0.7],
      [0.0411, 0.68],
      [0.0437, 0.66],
    ] as const) {
      const delay = Math.round(seconds * RATE);
      const line = new Float64Array(delay);
      let dull = 0;
      for (let index = 0; index < wet.length; index++) {
        const late = line[index % delay]!;
        dull += 0.45 * (late - dull);
        line[index % delay] = this.samples[index]! + feedback * dull;
        wet[index]! += late / 4;
      }
    }
    this.samples = this.samples.map((dry, index) => dry + amount * wet[index]!);
    return this;
  }

  /** Takes the edge off: what lies above `frequency` fades. */
  soften(frequency: number): this {
    const step = 1 - Math.exp((-2 * Math.PI * frequency) / RATE);
    let held = 0;
    this.samples = this.samples.map(sample => {
      held += step * (sample - held);
      return held;
    });
    return this;
  }

  /** Ends in silence, so that no clip stops with a click. */
  fade(seconds: number): this {
    const length = this.samples.length;
    this.samples = this.samples.map((sample, index) => sample * Math.min(1, (length - 1 - index) / (seconds * RATE)));
    return this;
  }
}

function bandPass(): (sample: number, frequency: number, damping: number) => number {
  let low = 0;
  let band = 0;
  return (sample, frequency, damping) => {
    const step = 2 * Math.sin((Math.PI * Math.min(frequency, RATE / 6)) / RATE);
    low += step * band;
    band += step * (sample - low - damping * band);
    return band * damping;
  };
}
