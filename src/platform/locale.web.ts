export function deviceLocale(): string | null {
  return navigator.language || null;
}
