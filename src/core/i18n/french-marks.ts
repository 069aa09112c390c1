/** The blanks that French has around its marks never begin a new line. */
export function keepMarksInLine(text: string): string {
  return text.replace(/ (?=[:;?!»])|(?<=«) /g, '\u00a0');
}
