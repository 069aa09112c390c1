/** Whether a text holds control characters other than those of text in lines: tab, line feed and carriage return. */
export function hasControlCharacters(text: string): boolean {
  return /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/.test(text);
}
