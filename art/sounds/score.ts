/*
 * Composes a sound only when its function is called, so importing the table renders nothing and
 * make.ts can build a single file by name. A function opens a Clip of fixed length, adds notes or
 * noise to it and then treats the whole. There the order matters: room echoes only what is already
 * in the clip, and fade, where used, comes last so that the echoes end in silence too. Levels
 * count only against one another within a clip, because make.ts scales the result to its loudness.
 * A key's ending picks the format: .mp3, or else WAV.
 */
import { Clip, type Overtone } from './synth';

const A4 = 440;
/** A note by its distance from A4 in half tones. */
const note = (halfTones: number) => A4 * 2 ** (halfTones / 12);
// All melodies stand in D major, most on its five-note scale: whatever sounds together, sounds well.
const [D5, E5, F5, G5, A5, B5] = [5, 7, 9, 10, 12, 14].map(note) as [number, number, number, number, number, number];
/**
 * Counted from A4, F5 and F6 lie 9 and 21 half tones up, which makes both an F sharp (740 and
 * 1,480 Hz), as D major wants.
 */
const [D6, E6, F6, A6, B6, D7] = [17, 19, 21, 24, 26, 29].map(note) as [number, number, number, number, number, number];

/**
 * Each row rings on its own for eight times its decay, here 1.92, 0.48 and 0.16 seconds. The high
 * ones are gone first, which leaves a knock at the start and a plain tone after it.
 */
const marimba: Overtone[] = [
  [1, 1, 0.24],
  [3.93, 0.22, 0.06],
  [9.6, 0.06, 0.02],
];
const keys: Overtone[] = [
  [1, 1, 0.5],
  [2, 0.3, 0.28],
  [3, 0.08, 0.16],
  [7, 0.04, 0.05],
];
const glass: Overtone[] = [
  [1, 1, 0.3],
  [2.76, 0.2, 0.14],
  [5.4, 0.07, 0.06],
];
const harp: Overtone[] = [
  [1, 1, 0.9],
  [2, 0.35, 0.5],
  [3, 0.14, 0.3],
  [4, 0.05, 0.2],
];
/**
 * The tone an octave below the note rings longest, 5.6 seconds, far beyond the 1.8 of bell.mp3.
 * The end of the clip cuts it off, and the long fade there hides the cut.
 */
const bronze: Overtone[] = [
  [0.5, 0.25, 0.7],
  [1, 1, 0.55],
  [1.19, 0.3, 0.4],
  [2, 0.45, 0.3],
  [2.74, 0.2, 0.18],
  [4.1, 0.08, 0.1],
];
const gong: Overtone[] = [
  [1, 1, 0.22],
  [1.52, 0.5, 0.16],
  [2.31, 0.4, 0.12],
  [3.6, 0.2, 0.07],
];
const wood: Overtone[] = [
  [1, 1, 0.05],
  [2.6, 0.45, 0.018],
  [5.1, 0.2, 0.008],
];
const round: Overtone[] = [
  [1, 1, 0.09],
  [2, 0.12, 0.05],
];
/**
 * One bare tone, given its character by `bend`: in drop.mp3 it starts at 0.42 of 1,250 Hz, which
 * is 525, and climbs from there.
 */
const drop: Overtone[] = [[1, 1, 0.06]];

function play(
  clip: Clip,
  voice: readonly Overtone[],
  notes: readonly (readonly [at: number, note: number, level?: number])[],
) {
  // Keeps the defaults of strike, an attack of 3 ms and no bend. A sound that needs others has to
  // call strike itself.
  for (const [at, frequency, level = 1] of notes) clip.strike(at, frequency, level, voice);
  return clip;
}

/** Every sound of the app by its file. A ringtone is repeated after a short silence, which isn't part of its file. */
export const score: Readonly<Record<string, () => Clip>> = {
  // Ringtones.
  'neutral-call.mp3'() {
    // The last note falls at 5.46 and could ring for 4 seconds; the clip has room for 0.94 of
    // them.
    const clip = new Clip(6.4);
    // Without `as const` the rows would widen to number[], which play doesn't take as notes.
    const melody = [
      [0, D5],
      [0.38, F5],
      [0.76, A5],
      [1.5, G5, 0.9],
      [1.88, E5, 0.9],
      [2.3, D5, 0.85],
      [3.2, D5],
      [3.58, F5],
      [3.96, B5],
      [4.7, A5, 0.9],
      [5.08, F5, 0.85],
      [5.46, D5, 0.8],
    ] as const;
    play(clip, keys, melody);
    // A quiet octave below carries the melody through a pocket.
    for (const [at, frequency] of melody) clip.strike(at, frequency / 2, 0.3, keys);
    return clip.room(0.35).fade(0.3);
  },
  'soft-light.mp3'() {
    const clip = new Clip(16);
    const chords = [
      [D5 / 2, A5 / 2, D5, F5, A5, D6],
      [B5 / 4, F5 / 2, B5 / 2, D5, F5, B5],
      [G5 / 2, D5 / 2, G5 / 2, B5 / 2, D5, G5],
      [A5 / 4, E5 / 2, A5 / 2, D5, E5, A5],
    ];
    // Each chord opens upwards like a blind; the second round shines an octave higher at its tip.
    for (let bar = 0; bar < 7; bar++) {
      // Bars of two seconds run through the chords as 0, 1, 2, 3, 0, 1, 2. In place of an eighth
      // bar, the first four notes of the first chord follow quickly from 14 s on and have the rest
      // of the clip to ring out.
      const start = bar * 2;
      const chord = chords[bar % 4]!;
      chord.forEach((frequency, index) => {
        clip.strike(start + index * 0.25, frequency, 0.55 + index * 0.08, harp, { attack: 0.012 });
      });
      // The six notes of the chord end at 1.25, so 1.5 is free for one more: the chord's fourth
      // note in bars 0 to 3, its top note an octave higher after that.
      if (bar >= 4) clip.strike(start + 1.5, chord[5]! * 2, 0.3, glass, { attack: 0.012 });
      else clip.strike(start + 1.5, chord[3]!, 0.5, harp, { attack: 0.012 });
    }
    play(clip, harp, [
      [14, D5 / 2, 0.7],
      [14.12, A5 / 2, 0.7],
      [14.24, D5, 0.8],
      [14.36, F5, 0.8],
    ]);
    return clip.room(0.5).fade(0.8);
  },
  'classic.mp3'() {
    const clip = new Clip(3.4);
    // A clapper between two bells, 22 strokes a second.
    for (const start of [0, 1.5]) {
      // Even strokes sound at 1,050 Hz, odd ones at 1,245 and a little softer. The last falls at
      // 0.95 s but rings for up to 1.76 more, so the first ring still hums when the second begins.
      for (let stroke = 0; stroke < 22; stroke++) {
        clip.strike(start + stroke / 22, stroke % 2 ? 1245 : 1050, stroke % 2 ? 0.85 : 1, gong, { attack: 0.001 });
      }
    }
    return clip.soften(5200).room(0.2).fade(0.2);
  },
  'R30.wav'() {
    const clip = new Clip(3.4);
    play(clip, marimba, [
      [0, D5],
      [0.16, A5],
      [0.32, F5],
      [0.64, D6],
      [0.8, A5],
      [1.12, B5],
      [1.28, A5],
      [1.44, F5],
      [1.76, E5],
      [1.92, F5],
      [2.24, D5],
      [2.24, D5 / 2, 0.8],
    ]);
    play(clip, marimba, [
      [0, D5 / 2, 0.7],
      [0.64, B5 / 4, 0.7],
      [1.12, G5 / 2, 0.7],
      [1.76, A5 / 4, 0.7],
    ]);
    return clip.room(0.25).fade(0.3);
  },
  'R34.wav'() {
    const clip = new Clip(3.4);
    // `start` is 0 in the first round and so counts as false: the long note is D6 there and E6 in
    // the second.
    for (const start of [0, 1.5]) {
      clip
        .blow(start, 0.09, D5, 0.7)
        .blow(start + 0.12, 0.09, A5, 0.8)
        .blow(start + 0.24, 0.5, start ? E6 : D6, 0.9);
      // The spark that flies off.
      play(clip, glass, [
        [start + 0.5, A6, 0.16],
        [start + 0.58, B6, 0.14],
        [start + 0.66, D7, 0.12],
      ]);
    }
    return clip.room(0.5).fade(0.4);
  },
  'R40.wav'() {
    const clip = new Clip(3.4);
    // A blow sounds for a quarter second past its length, which ties the melody together: the
    // first, 0.4 long, is still dying away when the second begins at 0.45. The last two start at
    // once, an octave apart.
    clip
      .blow(0, 0.4, A5, 0.9)
      .blow(0.45, 0.2, B5, 0.8)
      .blow(0.7, 0.4, A5, 0.9)
      .blow(1.15, 0.2, F5, 0.85)
      .blow(1.4, 0.2, E5, 0.85)
      .blow(1.65, 1, D5, 1)
      .blow(1.65, 1, D5 / 2, 0.4, 0.2);
    return clip.room(0.5).fade(0.4);
  },

  // Messages.
  'drop.mp3': () =>
    new Clip(0.5)
      .strike(0.01, 1250, 1, drop, { bend: [0.42, 0.035] })
      .strike(0.1, 1650, 0.35, drop, { bend: [0.5, 0.02] })
      .room(0.3),
  'neutral-message.mp3': () =>
    play(new Clip(0.9), keys, [
      [0, A5, 0.8],
      [0.13, D6],
    ])
      .room(0.2)
      .fade(0.4),
  'soft-dot.wav': () => new Clip(0.4).strike(0, D5, 1, round, { attack: 0.018 }).fade(0.1),
  'quiet-drop.wav': () =>
    new Clip(0.55)
      .strike(0, 620, 1, drop, { attack: 0.006, bend: [0.55, 0.05] })
      .strike(0.17, 820, 0.6, drop, { attack: 0.006, bend: [0.6, 0.04] })
      .room(0.4)
      .fade(0.15),
  'light-pair.wav': () =>
    play(new Clip(0.6), glass, [
      [0, E6, 0.9],
      [0.09, A6, 0.8],
    ]).fade(0.3),
  'muted-bell.wav': () =>
    new Clip(0.7)
      .strike(
        0,
        F5,
        1,
        bronze.map(([ratio, level, decay]) => [ratio, level, decay * 0.28] as const),
        { attack: 0.005 },
      )
      .soften(2200)
      .fade(0.3),
  'text-tone.mp3': () =>
    play(new Clip(0.7), marimba, [
      [0, F6, 0.8],
      [0.08, D6, 0.8],
      [0.16, A6],
    ])
      .room(0.25)
      .fade(0.2),
  'standard.wav'() {
    const clip = new Clip(0.75);
    // A breath of 0 silences the noise and leaves the tone alone.
    for (const at of [0, 0.26]) clip.blow(at, 0.11, B5, 1, 0);
    return clip.fade(0.1);
  },
  'pop.mp3': () =>
    new Clip(0.25)
      .strike(0, 480, 1, [[1, 1, 0.04]], { attack: 0.001, bend: [2.4, 0.012] })
      .sweep(0, 0.03, 1800, 900, 0.4),
  'bell.mp3': () => new Clip(1.8).strike(0, D6, 1, bronze, { attack: 0.001 }).room(0.2).fade(0.9),
  'chime.mp3': () =>
    play(
      new Clip(1.9),
      glass.map(([ratio, level, decay]) => [ratio, level, decay * 1.5] as const),
      [
        [0, D7, 0.5],
        [0.11, A6, 0.7],
        [0.24, F6, 0.8],
        [0.4, D6, 0.9],
      ],
    )
      .room(0.4)
      .fade(0.8),

  // What the user did, and what was missed.
  'sent-knock.wav': () =>
    new Clip(0.3)
      .strike(0, 330, 0.8, wood, { attack: 0.001 })
      .strike(0.085, 415, 1, wood, { attack: 0.001 })
      .fade(0.05),
  'missed.wav': () =>
    play(new Clip(1.2), marimba, [
      [0, A5],
      [0.2, F5],
      [0.4, D5 * 2 ** (-1 / 12)],
      [0.4, A5 / 2, 0.5],
    ])
      .room(0.25)
      .fade(0.3),
  'button.wav': () =>
    new Clip(0.12)
      .strike(
        0,
        900,
        1,
        [
          [1, 1, 0.032],
          [2.3, 0.4, 0.008],
        ],
        { attack: 0.001 },
      )
      .fade(0.03),
  'envelope-send.wav': () =>
    play(new Clip(0.9).sweep(0, 0.55, 500, 3200, 1.6), glass, [
      [0.3, A5, 0.22],
      [0.4, E6, 0.2],
    ])
      .room(0.2)
      .fade(0.3),
  'envelope-open.wav': () =>
    play(new Clip(1.1).sweep(0, 0.16, 2600, 1500, 1.4).sweep(0.13, 0.22, 1700, 3400, 1.2), harp, [
      [0.26, D5, 0.35],
      [0.36, A5, 0.35],
      [0.46, F6, 0.3],
    ])
      .room(0.3)
      .fade(0.4),
};
