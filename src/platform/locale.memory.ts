let current: string | null = 'ru-RU';

export function deviceLocale(): string | null {
  return current;
}

export function setDeviceLocale(locale: string | null): void {
  current = locale;
}
