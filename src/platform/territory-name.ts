/** What a country or a language is called in `locale`. A phone has no names for them: there it is the code itself. */
export function territoryName(code: string, _type: 'region' | 'language', _locale: string): string {
  return code;
}
