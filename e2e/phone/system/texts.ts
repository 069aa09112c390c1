import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { create, type Font } from 'fontkitten';
import type { ShadowNode } from './shadow-node';

/** Pixels in a point. Android measures letters in whole pixels. */
export const DENSITY = 2.625;

/** A piece of a text that looks the same from end to end. With `room` it is a view in the text. */
export type Run = { text: string; style: Record<string, unknown>; room?: number };
export type Line = { runs: Run[]; height: number };
/** A text that was broken is as wide as it could be. `above` lies over the first line, and is part of the height. */
export type SetText = { lines: Line[]; width: number; height: number; above: number };

type Sizes = { above: number; ascent: number; descent: number; below: number };
type Word = { runs: Run[]; width: number; blank: number; ends: boolean };

export const WEIGHTS = ['Thin', 'ExtraLight', 'Light', 'Regular', 'Medium', 'SemiBold', 'Bold', 'ExtraBold', 'Black'];
/** Stands for a view. Lines break before it. */
const VIEW = '\ufffc';
/** May be lost when a frame is rounded to pixels. */
const HAIR = 0.5;
const SMALLEST_FITTING = 4;
/** What the phone's own font lacks comes from others: mostly emoji. */
const FOREIGN_WIDTH = 1.245;

const up = (points: number) => Math.ceil(points * DENSITY) / DENSITY;
const nearest = (points: number) => Math.round(points * DENSITY) / DENSITY;

/** The file of the phone's font in a weight, inside of the package that has them all. */
export function fontFile(weight: number): string {
  const name = `${weight}${WEIGHTS[weight / 100 - 1]}`;
  return `${name}/Roboto_${name}.ttf`;
}

/** Breaks texts into lines as Android does, by the widths of its font's letters. */
export class Texts {
  private readonly fonts = new Map<number, { font: Font; widths: Map<string, number> }>();

  constructor(
    private readonly folder: string,
    private readonly fontScale: number,
  ) {}

  /** What a text or a field shows, in lines of at most `widest`. */
  set(node: ShadowNode, widest: number): SetText {
    const { props } = node;
    const runs = (node.name === 'AndroidTextInput' ? runsOfField(node) : runsOf(node)).map(run => this.enlarge(run));
    const most = Number(props.numberOfLines) || Number.POSITIVE_INFINITY;
    if (!props.adjustsFontSizeToFit) return this.break(runs, widest, most, props.includeFontPadding !== false);
    for (let share = 1; ; share -= 0.03) {
      const smaller = runs.map(run => ({ ...run, style: { ...run.style, fontSize: sizeOf(run.style) * share } }));
      const text = this.break(smaller, widest, Number.POSITIVE_INFINITY, props.includeFontPadding !== false);
      if (text.lines.length <= most || smaller.every(({ style }) => sizeOf(style) <= SMALLEST_FITTING)) return text;
    }
  }

  /** As the phone's owner has set it, where the text agrees. */
  private enlarge({ style, ...run }: Run): Run {
    const most = Number(style.maxFontSizeMultiplier) || Number.POSITIVE_INFINITY;
    const scale = style.allowFontScaling === false ? 1 : Math.min(this.fontScale, Math.max(1, most));
    const [lineHeight, letterSpacing] = [style.lineHeight, style.letterSpacing].map(
      size => (Number(size) || 0) * scale,
    );
    return { ...run, style: { ...style, fontSize: plainSizeOf(style) * scale, lineHeight, letterSpacing } };
  }

  private break(runs: readonly Run[], widest: number, most: number, hasPadding: boolean): SetText {
    const lines: Word[][] = [[]];
    let [used, unbroken, longest] = [0, 0, 0];
    for (const word of this.words(runs, widest)) {
      longest = Math.max(longest, unbroken + word.width);
      unbroken = word.ends ? 0 : unbroken + word.width + word.blank;
      if (used && used + word.width > widest + HAIR) {
        lines.push([]);
        used = 0;
      }
      lines.at(-1)!.push(word);
      used = word.ends ? 0 : used + word.width + word.blank;
      if (word.ends) lines.push([]);
    }
    if (lines.length > most) this.shorten(lines, most, widest);
    const sizes = lines.map(line =>
      this.sizesOf(
        line.flatMap(word => word.runs),
        runs[0],
      ),
    );
    const above = hasPadding ? sizes[0]!.above : 0;
    const below = hasPadding ? sizes.at(-1)!.below : 0;
    const broken = lines.map((words, index) => ({
      runs: words.flatMap(word => word.runs),
      height: sizes[index]!.ascent + sizes[index]!.descent,
    }));
    const height = broken.reduce((sum, line) => sum + line.height, above + below);
    return { lines: broken, width: Math.min(widest, up(longest)), height, above };
  }

  /** The last line that has room ends with an ellipsis. */
  private shorten(lines: Word[][], most: number, widest: number): void {
    const rest = lines.splice(most - 1).flat();
    const end = rest.findIndex(({ ends }) => ends);
    const letters = rest
      .slice(0, end < 0 ? undefined : end + 1)
      .flatMap(({ runs }) => runs)
      .flatMap(run => [...run.text].map(letter => ({ ...run, text: letter })));
    const dots = { text: '…', style: letters[0]?.style ?? {} };
    let width = this.widthOf(dots);
    const kept: Run[] = [];
    for (const letter of letters) {
      width += this.widthOf(letter);
      if (width > widest) break;
      kept.push(letter);
    }
    lines.push([{ runs: joined([...kept, dots]), width: Math.min(width, widest), blank: 0, ends: false }]);
  }

  /** What stays together on a line. */
  private *words(runs: readonly Run[], widest: number): Generator<Word> {
    let word: Word = { runs: [], width: 0, blank: 0, ends: false };
    for (const run of runs) {
      for (const letter of run.text) {
        const one = { ...run, text: letter };
        const width = letter === '\n' ? 0 : this.widthOf(one);
        const isBlank = letter === ' ' || letter === '\n';
        const last = word.runs.at(-1)?.text ?? '';
        if (
          (!isBlank && (/ |-|–|—/.test(last) || (last && letter === VIEW))) ||
          (word.runs.length && word.width + width > widest + HAIR)
        ) {
          yield { ...word, runs: joined(word.runs) };
          word = { runs: [], width: 0, blank: 0, ends: false };
        }
        if (letter !== '\n') word.runs.push(one);
        if (isBlank) word.blank += width;
        else word.width += width;
        if (letter !== '\n') continue;
        yield { ...word, runs: joined(word.runs), ends: true };
        word = { runs: [], width: 0, blank: 0, ends: false };
      }
    }
    if (word.runs.length) yield { ...word, runs: joined(word.runs) };
  }

  private widthOf({ text, style, room }: Run): number {
    if (room !== undefined) return room;
    const { font, widths } = this.fontOf(style);
    let width = widths.get(text);
    if (width === undefined) {
      const code = text.codePointAt(0)!;
      const isJoined = /[\u200d\ufe0f\u{1f3fb}-\u{1f3ff}]/u.test(text);
      const known = font.hasGlyphForCodePoint(code);
      width = isJoined ? 0 : known ? font.glyphForCodePoint(code).advanceWidth / font.unitsPerEm : FOREIGN_WIDTH;
      widths.set(text, width);
    }
    return width * sizeOf(style) + (Number(style.letterSpacing) || 0);
  }

  private sizesOf(runs: readonly Run[], first: Run | undefined): Sizes {
    const all = (runs.length ? runs : [first ?? { text: '', style: {} }]).map(({ style }) => {
      const { font } = this.fontOf(style);
      const part = (units: number) => (units / font.unitsPerEm) * sizeOf(style);
      const [ascent, descent] = [nearest(part(font.ascent)), nearest(-part(font.descent))];
      const height = Number(style.lineHeight);
      if (!height) {
        return {
          ascent,
          descent,
          above: up(part(font.bbox.maxY)) - ascent,
          below: up(-part(font.bbox.minY)) - descent,
        };
      }
      const half = (up(height) - ascent - descent) / 2;
      return { ascent: ascent + half, descent: descent + half, above: 0, below: 0 };
    });
    const most = (name: keyof Sizes) => Math.max(...all.map(sizes => sizes[name]));
    return { ascent: most('ascent'), descent: most('descent'), above: most('above'), below: most('below') };
  }

  private fontOf({ fontWeight }: Run['style']) {
    const weight = fontWeight === 'bold' ? 700 : Number(fontWeight) || 400;
    let known = this.fonts.get(weight);
    if (!known) {
      const font = create(readFileSync(join(this.folder, fontFile(weight)))) as Font;
      known = { font, widths: new Map() };
      this.fonts.set(weight, known);
    }
    return known;
  }
}

/** Android rounds the size of letters up to whole pixels. */
export const sizeOf = (style: Run['style']) => up(plainSizeOf(style));
const plainSizeOf = ({ fontSize }: Run['style']) => (typeof fontSize === 'number' ? fontSize : 14);

function joined(letters: readonly Run[]): Run[] {
  const runs: Run[] = [];
  for (const letter of letters) {
    const last = runs.at(-1);
    if (last && last.style === letter.style && last.room === letter.room) last.text += letter.text;
    else runs.push({ ...letter });
  }
  return runs;
}

/** The pieces of a text: those inside others take over what they don't say themselves. */
function runsOf(node: ShadowNode, outer: Run['style'] = {}): Run[] {
  if (node.name === 'RCTRawText') return [{ text: String(node.props.text ?? ''), style: outer }];
  if (!/Text$/.test(node.name)) return [{ text: VIEW, style: outer, room: Number(node.props.width) || 0 }];
  const style = { ...outer, ...node.props };
  return node.children.flatMap(child => runsOf(child, style));
}

/** What stands in a field: its text, or what is asked for. */
function runsOfField({ family, props }: ShadowNode): Run[] {
  const text = String(family.text ?? props.text ?? props.value ?? '');
  if (text) return [{ text: props.secureTextEntry ? '•'.repeat(text.length) : text, style: props }];
  return [{ text: String(props.placeholder ?? ''), style: { ...props, color: props.placeholderTextColor } }];
}
