export function territoryName(code: string, type: 'region' | 'language', locale: string): string {
  try {
    return new Intl.DisplayNames(locale, { type }).of(code) ?? code;
  } catch {
    // No such code.
    return code;
  }
}
