import { getLocales } from 'expo-localization';

/** The language tag that the device is set to, as "de-AT", or null when it names none. */
export function deviceLocale(): string | null {
  return getLocales()[0]?.languageTag || null;
}
