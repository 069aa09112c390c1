// Cuts the letterpress alphabet of the roles:  node --import tsx art/letters.ts
// Every letter is put together from stems, bars and bowls, then printed: ink softens its corners, and the worn wood lets
// its edges wander. Writes the letters that titles are set in, and ten titles that are printed as a whole: these go to
// inks.svg, which `npm run art roles-surfaces` renders.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT } from '../scripts/run-program';

type Point = [x: number, y: number];
/**
 * A shape with `cut` takes away ink that earlier shapes in the list have laid, and later shapes
 * print over the gap again, so the order of shapes within a letter matters.
 */
type Shape = { points: Point[]; cut?: boolean };
/**
 * The width is a proposal at full size: the main loop rounds it to whole units of the glyph's box
 * and calls the function with what that box leaves, so shapes have to follow `w`. The result may
 * hold lists, which are flattened one level.
 */
type Letter = [width: number, shapes: (w: number, x: number, tail: number) => (Shape | Shape[])[]];

// The measures, for capitals printed 53 high. y is 0 at the feet and grows upward.
const CAP = 51.2;
const SMALL = 33.6;
const OVER = 0.7; // how far round letters reach beyond straight ones
const STEM = 10.2;
const THIN = 9.2; // in letters with much black
const CAP_STEM = 12.8;
const BAR = 6.6;
const SLAB = 6; // the height of the feet
const OUT = 2.1; // how far they stand out

/**
 * Takes x and y in turn, so `flat(0, 0, 5, 0, 5, 9)` has the corners (0, 0), (5, 0) and (5, 9).
 * The first corner need not be repeated, because `press` joins the last one to it.
 */
const flat = (...numbers: number[]): Shape => ({
  points: numbers.flatMap((x, i): Point[] => (i % 2 ? [] : [[x, numbers[i + 1]!]])),
});
const box = (left: number, bottom: number, right: number, top: number) =>
  flat(left, bottom, right, bottom, right, top, left, top);
const cut = (shape: Shape): Shape => ({ ...shape, cut: true });

/** Part of an oval, in quarters of a turn: 0 is at the right, 1 at the top. */
function arc(left: number, bottom: number, right: number, top: number, from = 0, to = 4, bend = 2.3): Shape {
  // With a `bend` of 2 this is a plain ellipse, and more makes the oval squarer: halfway through a
  // quarter the cosine of 0.71 becomes 0.74 at 2.3. The sign is kept apart because a negative
  // number to a broken power is NaN.
  const along = (value: number) => Math.sign(value) * Math.abs(value) ** (2 / bend);
  const points = Array.from({ length: 49 }, (_, i): Point => {
    const angle = ((from + ((to - from) * i) / 48) * Math.PI) / 2;
    return [
      (left + right + along(Math.cos(angle)) * (right - left)) / 2,
      (bottom + top + along(Math.sin(angle)) * (top - bottom)) / 2,
    ];
  });
  return { points };
}

/**
 * The hole is cut from everything listed before the ring, not just from the ring itself. A bar
 * that crosses the inside, as in `е`, therefore comes after it.
 */
const ring = (left: number, bottom: number, right: number, top: number, side = STEM, bar = BAR) => [
  arc(left, bottom, right, top),
  cut(arc(left + side, bottom + bar, right - side, top - bar, 0, 4, 2.5)),
];

/** A bowl that leans on a stem at `from` and bulges to `to`, right or left of it. */
function bowl(from: number, bottom: number, to: number, top: number, side = STEM, bar = BAR) {
  const way = Math.sign(to - from);
  const half = (end: number, low: number, high: number): Shape => {
    // The curve is at most 0.62 of the height wide and the rest stays straight: for a bowl 20 high
    // that stands out by 20, the first 7.6 have level edges and the last 12.4 are round.
    const radius = Math.min(Math.abs(end - from), (high - low) * 0.62);
    const { points } = arc(-radius, low, radius, high, -1, 1);
    return { points: [[from, low], ...points.map(([x, y]): Point => [end + way * (x - radius), y]), [from, high]] };
  };
  // Both outlines begin at `from`, so the white reaches to that edge without a wall. The stem has
  // to be listed after the bowl to close it, and to cover the strip where the two overlap.
  return [half(to, bottom, top), cut(half(to - way * side, bottom + bar, top - bar))];
}

/** A stem with slabs at its left or right side, below and above: 'LRLR' has all four. */
function stem(left: number, bottom: number, top: number, slabs = 'LRLR', width = STEM) {
  // `l` is the place of the left mark in `slabs`, 0 for the foot and 2 for the head. A '-' keeps
  // that side flush with the stem, where the slab adds no ink.
  const slab = (l: number, low: number) =>
    box(left - (slabs[l] === 'L' ? OUT : 0), low, left + width + (slabs[l + 1] === 'R' ? OUT : 0), low + SLAB);
  return [box(left, bottom, left + width, top), slab(0, bottom), slab(2, top - SLAB)];
}

// What letters have in common. `w` is their width, `x` the height of small letters, `tail` how far they hang down.
const soft = (w: number, x: number) => [bowl(OUT + 1, 0, w, x * 0.63, THIN, SLAB), stem(OUT, 0, x, 'L-LR')];
const gate = (w: number, high: number, thick: number) => [
  box(OUT, high - BAR, w - OUT, high),
  stem(OUT, 0, high, 'LRL-', thick),
  stem(w - OUT - thick, 0, high, 'LR-R', thick),
];
/**
 * Serves д and Д with different levels: the small letter has its floor at 0 and feet that hang to
 * `-tail`, the capital keeps within its height with feet at 0 and floor at 6.5.
 */
const house = (w: number, high: number, feet: number, floor: number, thick: number) => [
  box(0, floor, w, floor + BAR),
  box(0, feet, SLAB, floor + BAR),
  box(w - SLAB, feet, w, floor + BAR),
  box(w - 3 - thick, floor, w - 3, high),
  flat(3.5, floor + 5, 3.5 + thick * 0.82, floor + 5, w * 0.25 + thick * 0.82, high, w * 0.25, high),
  box(w * 0.2, high - BAR, w - 1, high),
];
const kay = (w: number, high: number, thick: number) => {
  const inner = OUT + thick;
  return [
    flat(inner - 1, high * 0.36, inner - 1, high * 0.56, w - thick - 1.5, high - 2, w - 2, high - 2),
    flat(inner, high * 0.5, inner + 8, high * 0.68, w - 1, 2, w - thick - 2.5, 2),
    stem(OUT, 0, high, 'LRLR', thick),
    box(w - 12, high - SLAB, w - 0.6, high),
    box(w - thick - 3.5, 0, w, SLAB),
  ].flat();
};
const ee = (w: number, x: number) => {
  const right = w - OUT - THIN;
  return [
    flat(OUT + THIN - 1, 2, OUT + THIN - 1, 14, right + 1, x - 2, right + 1, x - 14),
    stem(OUT, 0, x, 'L-LR', THIN),
    stem(right, 0, x, 'LR-R', THIN),
  ].flat();
};

/**
 * A character that is missing here stops the main loop with a TypeError. Within an entry the
 * shapes are in printing order: a `cut` stands behind what it opens and before what must stay
 * whole.
 */
const ALPHABET: Record<string, Letter> = {
  а: [
    30,
    (w, x) => [
      ring(1.2, x * 0.2, w - OUT - 0.4, x + OVER),
      cut(box(0, -2, w, x * 0.7)),
      bowl(w - OUT - STEM, -OVER, 0, x * 0.58, THIN, SLAB * 0.94),
      box(w - OUT - STEM, 0, w - OUT, x * 0.72),
      box(w - OUT - STEM, 0, w, SLAB),
    ],
  ],
  б: [
    29,
    (w, x) => [
      arc(0, -x * 0.5, w * 1.25, CAP - 2, 1, 2),
      flat(0, x * 0.45, w * 0.625, x * 0.45, w * 0.625, CAP - 2, w * 0.3, CAP - 10),
      cut({ points: [...arc(STEM * 0.8, -x * 0.5, w * 1.25, CAP - 10, 1, 2).points, [w * 0.625, x * 0.4]] }),
      box(w * 0.55, CAP - 10, w - 1.5, CAP - 2),
      box(w - 7.5, CAP - 10, w - 1.5, CAP + 0.4),
      ring(0, -OVER, w, x + OVER),
    ],
  ],
  в: [
    29,
    (w, x) => [
      bowl(OUT + 1, x * 0.46, w - 1.6, x, THIN, BAR * 0.8),
      bowl(OUT + 1, 0, w, x * 0.56, THIN + 0.4, BAR * 0.8),
      stem(OUT, 0, x, 'L-L-'),
    ],
  ],
  г: [25, (w, x) => [stem(OUT, 0, x, 'LRL-'), box(0, x - BAR, w, x), box(w - 5.6, x - 13.5, w, x)]],
  д: [34, (w, x, tail) => house(w, x, -tail, 0, STEM)],
  е: [
    28,
    (w, x) => [
      ring(0, -OVER, w, x + OVER),
      cut(box(w * 0.5, x * 0.27, w + 1, x * 0.42)),
      box(STEM - 1, x * 0.42, w - 0.8, x * 0.42 + 5.4),
    ],
  ],
  ж: [
    45,
    (w, x) => [
      ...[0, w].flatMap(side => {
        // Mirrors a distance from the edge: with `w` at 45, `at(11)` is 11 for the left side and
        // 34 for the right. On the right the corners run the other way round, which makes no
        // difference to `press`, as it sorts the crossings.
        const at = (inward: number) => Math.abs(side - inward);
        const middle = at(w / 2 - 3);
        return [
          flat(middle, x * 0.42, middle, x * 0.6, at(11), x - 2, at(1.5), x - 2),
          flat(middle, x * 0.6, middle, x * 0.4, at(11.5), 2, at(1), 2),
          box(at(0.6), x - SLAB, at(10.5), x),
          box(at(0), 0, at(11), SLAB),
        ];
      }),
      box((w - THIN) / 2, 0, (w + THIN) / 2, x),
    ],
  ],
  з: [
    25,
    (w, x) => [
      ring(0.8, x * 0.46, w - 1.2, x + OVER, STEM * 0.95, SLAB),
      ring(0, -OVER, w, x * 0.56, STEM, SLAB),
      cut(box(-1, x * 0.3, w * 0.42, x * 0.68)),
      box(w * 0.3, x * 0.46, w * 0.62, x * 0.56),
      box(0.6, x * 0.66, 6.4, x - 2.5),
    ],
  ],
  и: [32, ee],
  й: [
    32,
    (w, x) => [
      ee(w, x),
      arc(w / 2 - 10, x + 3.2, w / 2 + 10, 2 * CAP - x - 3.2, 2, 4),
      cut(arc(w / 2 - 4.2, x + 9.6, w / 2 + 4.2, 2 * CAP - x - 9.6, 2, 4)),
    ],
  ],
  к: [32, (w, x) => kay(w, x, STEM)],
  л: [
    32,
    (w, x) => [
      flat(2.5, 0, 2.5 + STEM * 0.8, 0, w * 0.3 + STEM * 0.75, x, w * 0.3, x),
      box(w * 0.22, x - BAR, w - OUT, x),
      stem(w - OUT - STEM, 0, x, 'LR-R'),
      box(0, 0, STEM + 2.5, SLAB),
    ],
  ],
  м: [
    40,
    (w, x) => [
      flat(OUT + 1, x, OUT + STEM, x, w / 2 + 3, x * 0.2, w / 2 - 3, x * 0.2),
      flat(w - OUT - 1, x, w - OUT - STEM, x, w / 2 - 3, x * 0.2, w / 2 + 3, x * 0.2),
      stem(OUT, 0, x, 'L-L-', THIN * 0.9),
      stem(w - OUT - THIN, 0, x, '-R-R', THIN),
    ],
  ],
  н: [33, (w, x) => [box(OUT + 2, x / 2 - 2.7, w - 5, x / 2 + 3.9), stem(OUT, 0, x), stem(w - OUT - STEM, 0, x)]],
  о: [29, (w, x) => ring(0, -OVER, w, x + OVER)],
  п: [32, (w, x) => gate(w, x, STEM).flat()],
  р: [31, (w, x, tail) => [bowl(OUT + 1, -OVER, w, x + OVER), stem(OUT, -tail, x, 'LRL-')]],
  с: [
    26,
    (w, x) => [
      ring(0, -OVER, w + 0.5, x + OVER),
      cut(box(w * 0.55, x * 0.3, w + 2, x * 0.62)),
      box(w - 7.4, x * 0.58, w - 1, x - 1.5),
      cut(box(w - 1, -2, w + 3, x + 2)),
    ],
  ],
  т: [
    27,
    (w, x) => [
      stem((w - STEM) / 2, 0, x),
      box(0, x - BAR, w, x),
      box(0, x - 12.5, 5.4, x),
      box(w - 5.4, x - 12.5, w, x),
    ],
  ],
  у: [
    31,
    (w, x, tail) => [
      flat(w * 0.36, x * 0.08, w * 0.6, x * 0.08, 1.5 + STEM, x, 1.5, x),
      flat(w * 0.22, -tail, w * 0.22 + STEM * 0.75, -tail, w - 0.8, x, w - 8, x),
      box(0, x - SLAB, STEM + 3.6, x),
      box(w - 10.5, x - SLAB, w, x),
      box(3, -tail, w * 0.4, BAR - tail),
    ],
  ],
  ч: [
    31,
    (w, x) => {
      // The left edge of the right stem. The oval of the bowl reaches to twice this value, so its
      // middle falls just inside the stem and the quarter that is drawn ends under it.
      const right = w - OUT - STEM;
      return [
        arc(OUT, x * 0.32, right * 2, x * 1.5, 2, 3),
        flat(OUT, x * 0.9, right + 1, x * 0.32, right + 1, x * 0.9),
        cut(arc(OUT + STEM, x * 0.32 + BAR, right * 2 - STEM, x * 1.4, 2, 3)),
        cut(flat(OUT + STEM, x + 1, OUT + STEM, x * 0.85, right, x * 0.32 + BAR, right, x + 1)),
        box(0, x - SLAB, OUT * 2 + STEM, x),
        box(OUT, x * 0.7, OUT + STEM, x),
        stem(right, 0, x),
      ];
    },
  ],
  ы: [43, (w, x) => [...soft(w - OUT * 2 - STEM - 2, x), stem(w - OUT - STEM, 0, x)]],
  ь: [28, soft],
  ю: [
    45,
    (w, x) => [
      box(OUT + 2, (x - BAR) / 2, w * 0.5, (x + BAR) / 2),
      ring(w * 0.41, -OVER, w, x + OVER),
      stem(OUT, 0, x),
    ],
  ],
  я: [
    29,
    (w, x) => [
      flat(1, 0, 1 + THIN, 0, w * 0.32 + THIN, x * 0.5, w * 0.32, x * 0.5),
      bowl(w - OUT - 1, x * 0.38, 0.6, x, STEM, SLAB),
      stem(w - OUT - STEM, 0, x, '-R-R'),
      box(0, 0, STEM + 0.5, SLAB),
    ],
  ],
  В: [
    40,
    w => [
      bowl(OUT + 1, CAP * 0.48, w - 2, CAP, CAP_STEM * 0.95, BAR),
      bowl(OUT + 1, 0, w, CAP * 0.54, CAP_STEM, BAR),
      stem(OUT, 0, CAP, 'L-L-', CAP_STEM),
    ],
  ],
  Д: [43, w => house(w, CAP, 0, 6.5, CAP_STEM)],
  К: [43, w => kay(w, CAP, CAP_STEM)],
  П: [43, w => gate(w, CAP, CAP_STEM).flat()],
  С: [
    40,
    w => [
      ring(0, -OVER, w + 2, CAP + OVER, CAP_STEM, BAR * 1.15),
      cut(box(w * 0.5, CAP * 0.32, w + 3, CAP * 0.66)),
      box(w - 7.4, CAP * 0.64, w, CAP - 1),
      cut(box(w, -2, w + 3, CAP + 2)),
    ],
  ],
  '?': [
    27,
    w => [
      ring(0, CAP * 0.42, w, CAP + OVER),
      cut(box(-1, CAP * 0.3, w * 0.5, CAP * 0.7)),
      box(w * 0.32, CAP * 0.28, w * 0.32 + STEM, CAP * 0.42 + BAR),
      arc(w * 0.32 - 1, -OVER, w * 0.32 + STEM + 1, STEM + 1.5),
    ],
  ],
};

/** The clear edge of a glyph's box. */
const EDGE = 0.25;
/** Dots for each unit of the printed letter, and the dots around its box. */
const FINE = 6;
const AROUND = 12;

/** The ink of a letter `scale` times as large, its feet `foot` below the top of its box: above 0 it is blue. */
function press(shapes: Shape[], w: number, h: number, foot: number, scale: number, seed: number) {
  const columns = w * FINE + 2 * AROUND;
  let ink = new Float32Array(columns * (h * FINE + 2 * AROUND));
  for (const { points, cut } of shapes) {
    // Turns the letter upside down, as y grows downward in the picture: with a foot of 52 at scale
    // 1, y = 0 lands on dot 324 and y = 10 on dot 264.
    const corners = points.map(([x, y]) => [(x * scale + EDGE) * FINE + AROUND, (foot - y * scale) * FINE + AROUND]);
    for (let start = 0, y = 0.5; start < ink.length; start += columns, y++) {
      const edges = corners.flatMap(([x1, y1], i) => {
        const [x2, y2] = corners[(i + 1) % corners.length]!;
        // An edge counts when the middle of the row parts its two ends. A corner that lies right
        // on it is thus counted once, level edges never lead to a division by zero, and a closed
        // shape gives an even number of crossings to pair up.
        return y1! <= y === y2! <= y ? [] : [Math.round(x1! + ((y - y1!) / (y2! - y1!)) * (x2! - x1!))];
      });
      edges.sort((a, b) => a - b);
      for (let i = 0; i < edges.length; i += 2) ink.fill(cut ? 0 : 1, start + edges[i]!, start + edges[i + 1]!);
    }
  }
  // At full size the blur spreads 5.7 dots and reaches 15 to each side. At an outer corner only
  // about a quarter of the surroundings is ink, less than the half that counts as blue, so the
  // corner retreats.
  const spread = 0.95 * scale * FINE;
  const reach = Math.ceil(spread * 2.5);
  const weights = Array.from({ length: 2 * reach + 1 }, (_, i) => Math.exp(-(((i - reach) / spread) ** 2) / 2));
  const whole = weights.reduce((a, b) => a + b);
  // Blurring along the rows and then down the columns equals one blur with a square of weights,
  // but takes 62 products for a dot at full size instead of 961. The second pass needs the
  // finished result of the first.
  for (const step of [1, columns]) {
    const from = ink;
    ink = from.map(
      (_, i) => weights.reduce((sum, weight, j) => sum + weight * (from[i + (j - reach) * step] ?? 0), 0) / whole,
    );
  }
  return {
    columns,
    ink: ink.map((value, i) => {
      const [x, y] = [(i % columns) / FINE / scale, Math.floor(i / columns) / FINE / scale];
      const wave =
        Math.sin(x * 0.23 + seed * 2.4) * Math.cos(y * 0.19 + seed * 1.7) + 0.6 * Math.sin(x * 0.11 - y * 0.37 + seed);
      // Taking off one half puts the edge of a straight stroke at 0. The waves add or take at most
      // 0.104, which moves that edge by up to about a quarter of a unit; `seed` shifts them, so
      // repeated letters differ.
      return value - 0.5 + 0.065 * wave;
    }),
  };
}

/** The outlines around the ink. */
function trace(ink: Float32Array, columns: number): Point[][] {
  // The edge leaves each cell of four dots on one side and enters the next there.
  const next = new Map<string, { at: Point; to: string }>();
  // The last cell of a row spans into the next row. It yields no edge, because the margin on both
  // sides is blank.
  for (let i = 0; i + columns + 1 < ink.length; i++) {
    const dots = [i, i + 1, i + columns + 1, i + columns];
    const blue = dots.map(dot => ink[dot]! > 0);
    const side = (n: number) => [dots[n % 4]!, dots[(n + 1) % 4]!] as const;
    // Two neighbouring cells share a side but go round it in opposite directions. With the smaller
    // dot first both give it the same name, which links their pieces.
    const name = (n: number) => `${Math.min(...side(n))} ${Math.max(...side(n))}`;
    for (let out = 0; out < 4; out++) {
      if (!blue[out] || blue[(out + 1) % 4]) continue;
      let back = out + 1;
      // Goes on round the cell to the next side where white turns blue. With blue dots in two
      // opposite corners, each piece bends round a white dot and the blue stays joined.
      while (blue[back % 4] || !blue[(back + 1) % 4]) back++;
      const [a, b] = side(out);
      // The point where the ink would be 0 on a straight slope between the dots: from 0.3 to -0.1
      // it lies at 0.75 of the way.
      const part = ink[a]! / (ink[a]! - ink[b]!);
      const place = (of: (dot: number) => number) => of(a) + part * (of(b) - of(a)) + 0.5;
      next.set(name(out), {
        at: [place(dot => dot % columns), place(dot => Math.floor(dot / columns))],
        to: name(back),
      });
    }
  }
  const outlines: Point[][] = [];
  for (const first of next.keys()) {
    const outline: Point[] = [];
    // Following the pieces deletes them, so the walk ends when it is back at `first`, and the loop
    // over the keys skips what an outline has used. A hole becomes an outline of its own.
    for (let key = first, step = next.get(key); step; key = step.to, step = next.get(key)) {
      outline.push(step.at);
      next.delete(key);
    }
    outlines.push(outline);
  }
  return outlines;
}

/** The points that a line needs to stay within a tenth of a unit, without the last one. */
function simplify(line: Point[]): Point[] {
  const [[x1, y1], [x2, y2]] = [line[0]!, line.at(-1)!];
  const length = Math.hypot(x2 - x1, y2 - y1);
  const away = line.map(([x, y]) => Math.abs((x2 - x1) * (y1 - y) - (x1 - x) * (y2 - y1)) / length);
  const farthest = away.indexOf(Math.max(...away));
  // Points closer than 0.6 dots to the line are dropped. The end is left out too, as the next
  // piece starts with it; otherwise each split would double its point.
  if (away[farthest]! < 0.1 * FINE) return [line[0]!];
  return [...simplify(line.slice(0, farthest + 1)), ...simplify(line.slice(farthest))];
}

function path(outline: Point[], w: number, h: number): string {
  // A closed outline would begin and end in one place and give `simplify` no line to measure from,
  // so it is cut into two halves. The second gets the first point again to close the round.
  const half = outline.length >> 1;
  // Goes to the middle of a quarter unit and stays inside the box: dot 44 is 32 / 6 = 5.33 units,
  // falls to 5.25 and becomes 5.375.
  const snap = (dots: number, size: number) =>
    Math.min(Math.max(Math.floor(((dots - AROUND) / FINE) * 4) / 4 + 0.125, 0.125), size - 0.125);
  const points = [...simplify(outline.slice(0, half + 1)), ...simplify([...outline.slice(half), outline[0]!])];
  return `M${[...new Set(points.map(([x, y]) => `${snap(x, w)} ${snap(y, h)}`))].join('L')}Z`;
}

// The titles: `top` is the upper edge of tall letters, `low` that of small ones, `last` the left edge of the
// last letter. `w`, `h` and `inks` are the glyphs, `x` and `y` their places.
type Line = { text: string; left: number; top: number; low: number; last?: number; x?: number[]; y?: number[] };
/**
 * `ink` is the place, width and height of the whole title. `w`, `h` and `inks` count from the
 * title's first letter and may be shorter than the text: `people` gives them for one letter and
 * the rest is worked out.
 */
type Title = { cap: number; wide?: number; ink: number[]; lines: Line[]; w?: number[]; h?: number[]; inks?: string };
/**
 * The order of titles and of their letters numbers the printed letters. That number picks the
 * waves of the edges and the ink, and CHOSEN refers to it, so a title put in between shifts those
 * that follow.
 */
const TITLES: Record<string, Title> = {
  audience: {
    cap: 53,
    ink: [15, 89, 339, 58],
    w: [40, 25, 29, 28, 29, 31, 31, 32, 31, 25, 28],
    h: [53, 37, 37, 36, 35, 46, 34, 34, 33, 33, 32],
    inks: '123489 123583 143886 1a418f 1e4291 13398b 0f3489 14398f 193f96 153990 173e94',
    lines: [
      {
        text: 'Сговорились',
        left: 17,
        top: 90,
        low: 103,
        x: [17, 58, 83, 113, 142, 171, 203, 235, 268, 300, 325],
        y: [90, 103, 102, 102, 101, 100, 100, 99, 98, 97, 97],
      },
    ],
  },
  events: {
    cap: 52,
    ink: [12, 91, 223, 59],
    w: [35, 28, 28, 42, 25, 29, 28],
    h: [52, 38, 51, 36, 35, 35, 34],
    inks: '0e368b 11398d 10388b 143b8e 153b8c 153c8d 163a8b',
    lines: [
      {
        text: 'События',
        left: 13,
        top: 93,
        low: 108,
        x: [13, 49, 78, 107, 150, 176, 206],
        y: [93, 107, 94, 108, 108, 108, 108],
      },
    ],
  },
  people: {
    cap: 40,
    wide: 1.04,
    ink: [21, 87, 351, 55],
    w: [30],
    h: [41],
    inks: '123885',
    lines: [{ text: 'Выбрать людей', left: 21, top: 87, low: 102, last: 343 }],
  },
  review: { cap: 45, ink: [12, 96, 273, 54], lines: [{ text: 'Кто увидит', left: 14, top: 96, low: 109, last: 256 }] },
  example: { cap: 43, ink: [24, 85, 272, 54], lines: [{ text: 'Пример дел', left: 25, top: 87, low: 97, last: 267 }] },
  conflict: {
    cap: 38,
    wide: 1.05,
    ink: [19, 257, 358, 46],
    lines: [{ text: 'Дело уже занято', left: 19, top: 257, low: 266, last: 353 }],
  },
  complete: {
    cap: 32,
    ink: [20, 279, 346, 41],
    lines: [{ text: 'Все дела разобраны', left: 20, top: 280, low: 290, last: 336 }],
  },
  mine: {
    cap: 40,
    ink: [18, 254, 289, 52],
    lines: [{ text: 'Принести чай', left: 19, top: 254, low: 269, last: 280 }],
  },
  release: {
    cap: 37,
    wide: 1.12,
    ink: [20, 266, 251, 44],
    lines: [{ text: 'Взять плед', left: 20, top: 266, low: 275, last: 240 }],
  },
  hide: {
    cap: 37,
    ink: [21, 270, 333, 95],
    lines: [
      { text: 'Скрыть событие', left: 21, top: 270, low: 281 },
      { text: 'у меня?', left: 22, top: 320, low: 328 },
    ],
  },
};
const INKS = '103688 143d90 11388a 153f93 123a8d 133b8e 164094 12398c 143c8f 113789'.split(' ');

const pressLetters: { letter: string; path: string; ink: string; w: number; h: number; cap: number }[] = [];
const pressExamples: Record<string, { text: string; letters: [index: number, x: number, y: number][] }> = {};
let pictures = '';
let below = 0;
for (const [scene, { cap, wide = 1, ink, lines, ...given }] of Object.entries(TITLES)) {
  const scale = cap / 53;
  const rest = OVER * scale + EDGE;
  const first = pressLetters.length;
  const example: [index: number, x: number, y: number][] = [];
  pictures += `  <g id="${scene}" transform="translate(${-ink[0]!} ${below - ink[1]!})">\n`;
  for (const { text, left, top, low, last, x, y } of lines) {
    // At a cap of 40 the scale is 0.755, and 39.17 + 0.78 + 0.25 is rounded up to 41: with `top`
    // at 87 the lower edge is 128.
    const bottom = top + Math.ceil((CAP + OVER) * scale + rest + EDGE);
    const row = [...text.matchAll(/\S/g)].map(({ 0: letter, index: at }) => {
      const index = pressLetters.length;
      const [width, shapes] = ALPHABET[letter]!;
      // Letters with a tail hang down by 18 % of their height.
      const hang = 'рду'.includes(letter) ? 0.18 : 0;
      const w = given.w?.[index - first] ?? Math.round(width * scale * wide + 2 * EDGE);
      const tall = /[А-Яйб?]/.test(letter);
      // Small letters with a tail get a box so much higher that the part above the feet stays
      // about the same: 26 units become 32 for `р`, since 26 / 0.82 is 31.7.
      const h = given.h?.[index - first] ?? (tall ? bottom - top : Math.round((bottom - low) / (1 - hang)));
      const foot = h * (1 - hang) - rest;
      // As much room is left above a small letter as below it. For `й` and `б`, whose boxes are
      // tall, SMALL is what limits it.
      const small = Math.min(SMALL, (foot - rest) / scale);
      const parts = shapes((w - 2 * EDGE) / scale, small, (hang * h) / scale).flat();
      const { columns, ink: printed } = press(parts, w, h, foot, scale, index);
      const outline = trace(printed, columns).map(points => path(points, w, h));
      // Seven and the ten inks have no common factor, so ten letters in a row without a given ink
      // get ten different ones. Letter 11 takes 77 % 10, the eighth.
      const colour = given.inks?.split(' ')[index - first] ?? INKS[(index * 7) % INKS.length]!;
      pressLetters.push({ letter, path: outline.join(''), ink: `#${colour}`, w, h, cap });
      // The white beside the letter at ten heights.
      const white = Array.from({ length: 10 }, (_, i) => {
        // The heights run from 1.65 to 31.35 units above the feet. Rounding comes before the
        // multiplication, so that `start` falls on the beginning of a row.
        const start = (Math.round((foot - (i + 0.5) * 3.3 * scale) * FINE) + AROUND) * columns;
        const dots = [...printed.subarray(start, start + columns)].map(value => value > 0);
        return [dots.indexOf(true) - AROUND, columns - AROUND - 1 - dots.lastIndexOf(true)].map(size => size / FINE);
      });
      return { index, w, h, foot, white, space: text[at - 1] === ' ' };
    });
    // To the eye letters stand equally far apart when the white between them counts too.
    const steps = row.slice(1).map(({ white, space }, i) => {
      // The limit keeps open letters such as `г` from drawing a neighbour too close: at full size
      // ten heights add up to 90 at most, which takes 4.05 units off the step.
      const open = white.map(([before], j) => Math.min(before! + row[i]!.white[j]![1]!, 9 * scale));
      return row[i]!.w - 0.045 * open.reduce((a, b) => a + b) + (space ? 13 * scale : 0);
    });
    // With `last`, what remains of the line is shared out equally, so that the last letter begins
    // there.
    const gap = last ? (last - left - steps.reduce((a, b) => a + b)) / steps.length : 4.4 * scale;
    const places = row.map(({ index, foot }, i): [number, number, number] => [
      index,
      x?.[i] ?? Math.round(left + steps.slice(0, i).reduce((sum, step) => sum + step + gap, 0)),
      y?.[i] ?? Math.round(bottom - rest - foot),
    ]);
    example.push(...places);
    // The picture sets them on one straight line, which rises where the given places do.
    const feet = y ? [y[0]! + row[0]!.foot, y.at(-1)! + row.at(-1)!.foot] : [bottom - rest, bottom - rest];
    // For `audience` the feet go from 142.05 to 128.05 over 308 units, which turns the row by
    // -2.60 degrees: a negative angle rises.
    const angle = (Math.atan2(feet[1]! - feet[0]!, places.at(-1)![1] - left) * 180) / Math.PI;
    pictures += `    <g transform="translate(${left} ${feet[0]!.toFixed(2)}) rotate(${angle.toFixed(2)})">\n`;
    for (const [i, [index, at]] of places.entries()) {
      const { path, ink } = pressLetters[index]!;
      pictures += `      <path transform="translate(${at - left} ${-row[i]!.foot.toFixed(2)})" fill="${ink}" d="${path}"/>\n`;
    }
    pictures += '    </g>\n';
  }
  pictures += '  </g>\n';
  pressExamples[scene] = { text: lines.map(line => line.text).join(' '), letters: example };
  below += ink[3]! + 10;
}

/** Which of the printed letters serves for all other titles. */
const CHOSEN =
  'С0 г1 о2 в3 р5 и6 л7 с9 ь10 б13 ы14 т15 я17 В18 ю26 й29 К30 д36 П39 м42 Д48 е49 у52 ж53 з55 а56 н57 ч85 п93 к98 ?115';
const letters = Object.fromEntries(
  CHOSEN.split(' ').map(chosen => {
    // The first title has 11 letters, so `б13` is the third letter of the second. When a number
    // points at a different letter, the check below stops the run before either file is written.
    const { letter, ...glyph } = pressLetters[Number(chosen.slice(1))]!;
    if (letter !== chosen[0]) throw new Error(`${chosen} is a ${letter}`);
    return [letter, glyph];
  }),
);
const titles = Object.fromEntries(
  Object.entries(pressExamples).map(([scene, { text, letters: placed }]) => {
    const [x, y, width, height] = TITLES[scene]!.ink;
    // Letters with a tail reach below the others, so the lowest edge is looked for among all
    // boxes.
    const bottom = Math.max(...placed.map(([index, , top]) => top + pressLetters[index]!.h));
    return [scene, { text, bottom, ink: { x, y, width, height } }];
  }),
);
writeFileSync(
  join(PROJECT, 'src/features/together/surprise/look/letterpress.json'),
  `${JSON.stringify({ letters, titles }, null, 2)}\n`,
);
// With `evenodd` the inner outlines leave holes, whichever way they run.
writeFileSync(
  join(PROJECT, 'art/roles-surfaces/inks.svg'),
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 360 ${below}" fill-rule="evenodd">\n  <!-- The ten letterpress titles, as art/letters.ts prints them. -->\n${pictures}</svg>\n`,
);
