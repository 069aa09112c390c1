import { useSyncExternalStore } from 'react';
import { type Language, language, shownTexts, watchLanguage } from './language';

/** Called at the start of every component that shows text, so that it is drawn again when the language changes. */
export function useLanguage(): Language {
  useSyncExternalStore(watchLanguage, shownTexts);
  return language();
}
