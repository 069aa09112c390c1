/** The phone's service writes of missed calls without the interface, in the language that it was given last. */
export const MISSED_CALL: { readonly [language: string]: { voice: string; video: string } | undefined } = {
  ru: { voice: 'Пропущенный звонок', video: 'Пропущенный видеозвонок' },
  en: { voice: 'Missed call', video: 'Missed video call' },
  de: { voice: 'Verpasster Anruf', video: 'Verpasster Videoanruf' },
  fr: { voice: 'Appel manqué', video: 'Appel vidéo manqué' },
  it: { voice: 'Chiamata persa', video: 'Videochiamata persa' },
};
