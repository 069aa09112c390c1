import type { RoleFrame } from '../../frame/looks/activity-look';
import type { HeadingTextBox } from '../../frame/looks/role-dress';
import printed from './letterpress.json';

type Glyph = { path: string; ink: string; w: number; h: number; cap: number };
type PrintedTitle = { text: string; bottom: number; ink: { x: number; y: number; width: number; height: number } };

const letters: { readonly [letter: string]: Glyph | undefined } = printed.letters;
/** Titles of which there is a picture as a whole. */
const titles: { readonly [scene in RoleFrame]?: PrintedTitle } = printed.titles;

export type PrintRun = {
  width: number;
  height: number;
  letters: readonly { glyph: Glyph; x: number; y: number; scale: number }[];
  /** Where the picture of the whole title lies, which takes the place of the letters. */
  ink?: PrintedTitle['ink'];
};

const TRACKING = 1.6;
/** These hang below the line. */
const HANGING = 'рду'; // untranslated: letters

/** A title in wooden letters, from the corner of its box. Nothing when a letter was never cut: the title is set as text then. */
export function rolesPrintRun(text: string, scene: RoleFrame, box: HeadingTextBox): PrintRun | undefined {
  const [left, top, width, size] = box;
  const title = titles[scene];
  if (title?.text === text) {
    const { ink, bottom } = title;
    return { width, height: bottom - top + 2, letters: [], ink: { ...ink, x: ink.x - left, y: ink.y - top } };
  }
  const run: PrintRun['letters'][number][] = [];
  let pen = 0;
  let line = 0;
  for (const word of text.trim().split(/\s+/)) {
    const glyphs = [...word].map(letter => ({ letter, glyph: letters[letter] }));
    const length = glyphs.reduce((sum, { glyph }) => sum + (glyph ? advance(glyph) : Number.NaN), 0);
    if (!length) return undefined;
    const letterSize = Math.min(0.92 * size, width / length);
    if (pen > 0 && pen + length * letterSize > width) {
      pen = 0;
      line += 1.1 * size;
    }
    for (const { letter, glyph } of glyphs as { letter: string; glyph: Glyph }[]) {
      const scale = letterSize / glyph.cap;
      const drop = HANGING.includes(letter) ? 0.18 * glyph.h * scale : 0;
      run.push({ glyph, x: pen, y: line + 0.99 * size - glyph.h * scale + drop, scale });
      pen += advance(glyph) * letterSize;
    }
    pen += 0.22 * size;
  }
  return { width, height: line + 1.18 * size, letters: run };
}

const advance = ({ w, cap }: Glyph) => (w + TRACKING) / cap;
