import { longestWord } from '@/basics/longest-word';

/** The font size at which the longest word of a title fits into `width`, a letter being as wide as it is high. */
export function envelopeCoverFontSize(title: string, width: number, max: number): number {
  return Math.min(max, Math.floor(width / longestWord(title)));
}

/** How much smaller a long title is drawn, so that it stays in its place on the cover. */
export const titleScale = (title: string): number => (title.length > 40 ? 0.76 : 1);

/** The least that is read with ease: a longer word is broken. */
const LEAST = 14;

export function coverSize(title: string, width: number, max: number): number {
  return Math.max(Math.min(LEAST, max), envelopeCoverFontSize(title, width, max));
}

/** Of a usual letter, by its height. */
const LETTER_WIDTH = 0.68;

/** `coverSize` for a title that has a whole line for its longest word. */
export function lineSize(title: string, width: number, max: number): number {
  return coverSize(title, width / LETTER_WIDTH, max);
}

/** For the name of a person, whose longest word has `width`: a name is broken only when it couldn't be read otherwise. */
export function nameSize(name: string, width: number, max: number): number {
  return Math.max(12, envelopeCoverFontSize(name, width / LETTER_WIDTH, max));
}
