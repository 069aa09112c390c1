/*
 * Puts a number of members into words by giving `counted` the forms of the language: three in
 * Russian, two in the others.
 */
import type { Language } from '@/core/i18n/language';
import { counted } from '../photo-point/texts/counts.words';

const members = {
  ru: ['участник', 'участника', 'участников'],
  en: ['member', 'members'],
  de: ['Mitglied', 'Mitglieder'],
  fr: ['membre', 'membres'],
  it: ['partecipante', 'partecipanti'],
} as const;

export const memberCount = (language: Language, count: number): string => counted(language, count, members[language]);
