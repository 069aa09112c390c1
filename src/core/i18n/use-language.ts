import { useSyncExternalStore } from 'react';
import { type Language, language, shownTexts, watchLanguage } from './language';

/** For effects, and for what is kept, that depend on the language. Texts follow it by themselves. */
export function useLanguage(): Language {
  useSyncExternalStore(watchLanguage, shownTexts);
  return language();
}
