export type Css = Record<string, string | number | undefined>;

export const length = (value: unknown) => (typeof value === 'number' ? `${value}px` : String(value));

/** Colours are numbers on a phone, with the opacity in front. */
export function colorOf(value: unknown): string | undefined {
  if (typeof value !== 'number') return undefined;
  const hex = (value >>> 0).toString(16).padStart(8, '0');
  return `#${hex.slice(2)}${hex.slice(0, 2)}`;
}

/** Numbers are lengths where a place or a size is meant. */
export function css(style: Css): string {
  return Object.entries(style)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => `${name}: ${/^(left|top|width|height)$/.test(name) ? length(value) : value}`)
    .join('; ')
    .replaceAll('"', "'");
}
