export type Brand = 'Rivu' | 'Vodudi';

// One round pen, 13.2 wide: capitals 78 high, small letters 56. Each letter begins at its left end on the base line.
const letters = {
  R: 'm0-6.6v-58.4a13 13 0 0 1 13-13h15a25.6 25.6 0 0 1 12.1 48.1l12.5 19.8a6.6 6.6 0 0 1-11.2 7l-15-23.8h-13.2v20.3a6.6 6.6 0 0 1-13.2 0zm16.2-58.2h11.8a12.4 12.4 0 0 1 0 24.7h-11.8a3 3 0 0 1-3-3v-18.7a3 3 0 0 1 3-3z',
  V: 'm0.5-68.9a6.6 6.6 0 0 1 12.2-5l20.4 49.9 20.4-49.9a6.6 6.6 0 0 1 12.2 5l-26.5 64.8a6.6 6.6 0 0 1-12.2 0z',
  d: 'm42.8-51.8v-19.6a6.6 6.6 0 0 1 13.2 0v64.8a6.6 6.6 0 0 1-12.8 2.1a28 28 0 1 1-.4-47.3zm-29.6 23.8a14.8 14.8 0 0 1 29.6 0 14.8 14.8 0 0 1-29.6 0z',
  i: 'm1.8-49.4a6.6 6.6 0 0 1 13.2 0v42.8a6.6 6.6 0 0 1-13.2 0zm-1.8-20.2a8.4 8.4 0 0 1 16.8 0 8.4 8.4 0 0 1-16.8 0z',
  o: 'm0-28a28 28 0 0 1 56 0 28 28 0 0 1-56 0zm13.2 0a14.8 14.8 0 0 1 29.6 0 14.8 14.8 0 0 1-29.6 0z',
  u: 'm0-49.4a6.6 6.6 0 0 1 13.2 0v25.8a10.4 10.4 0 0 0 20.8 0v-25.8a6.6 6.6 0 0 1 13.2 0v25.8a23.6 23.6 0 0 1-47.2 0z',
  v: 'm.6-46.7a6.6 6.6 0 0 1 12-5.4l13.5 29.6 13.5-29.6a6.6 6.6 0 0 1 12 5.4l-19.5 42.8a6.6 6.6 0 0 1-12 0z',
};

const place = (...word: [keyof typeof letters, number][]) =>
  word.map(([name, x]) => `M${x} 0${letters[name]}`).join('');

/** Three short strokes around the top of the last letter, like something that has just begun to ring. */
export const rivuBrandRays = (x: number, y: number) => `M${x} ${y}m-14.3-20.5l5.4 7.8m8.9-12.3v9.5m14.3-5l-5.4 7.8`;

/** What a word is drawn from: an outline to fill by the even-odd rule, and open strokes. 112 units are the size of the type. */
export type Artwork = {
  /** Left end, top, width, height. */
  box: readonly [number, number, number, number];
  outline: string;
  rays: string;
};

export const roundedRivuOutline = place(['R', 0], ['i', 62.6], ['v', 86.4], ['u', 145.6]);

const artworks: Readonly<Record<Brand, Artwork>> = {
  Rivu: {
    box: [0, -78, 192.8, 78],
    outline: roundedRivuOutline,
    rays: rivuBrandRays(186.2, -49.4),
  },
  Vodudi: {
    box: [0, -78, 347.2, 78],
    outline: place(['V', 0], ['o', 67.2], ['d', 133.2], ['u', 202.2], ['d', 261.4], ['i', 330.4]),
    rays: rivuBrandRays(338.8, -69.6),
  },
};

export function rivuBrandArtwork(brand: Brand): Artwork {
  return artworks[brand];
}

/** Where along the moving gradient each colour stands. */
export const rivuBrandGradient: readonly (readonly [number, string])[] = [
  [0, '#0765ca'],
  [0.24, '#258dfa'],
  [0.44, '#71c4ff'],
  [0.61, '#197ce8'],
  [0.78, '#075ebd'],
  [1, '#258dfa'],
];
/** The gradient's width in widths of the word, its angle, and the time it takes to pass by, one way. */
export const rivuBrandFlow = { band: 2.8, angle: 110, wayMs: 14_000 };

/** From where to where the gradient's colours go while it stands at its beginning, in units of the drawing. */
export function rivuBrandGradientLine([left, top, width, height]: Artwork['box']) {
  const band = width * rivuBrandFlow.band;
  const angle = (rivuBrandFlow.angle * Math.PI) / 180;
  const [right, down] = [Math.sin(angle), -Math.cos(angle)];
  const half = (band * right + height * down) / 2;
  const [middleX, middleY] = [left + band / 2, top + height / 2];
  return {
    x1: middleX - half * right,
    y1: middleY - half * down,
    x2: middleX + half * right,
    y2: middleY + half * down,
  };
}

export const rivuBrandSolid = '#a2d7ff';
export const rivuBrandOrange = '#ed9364';
