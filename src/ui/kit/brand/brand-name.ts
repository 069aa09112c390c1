import type { Language } from '@/core/i18n/language';
import type { Brand } from './wordmark-artwork';

/** What the app is called in a language. */
export function brandName(language: Language): Brand {
  return language === 'ru' ? 'Rivu' : 'Vodudi';
}
