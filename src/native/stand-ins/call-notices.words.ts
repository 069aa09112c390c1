type Words = { voice: string; video: string };

/** The phone's service writes of calls without the interface, in the language that it was given last. */
export const CALL_NOTICES: { readonly [language: string]: { missed: Words; incoming: Words } | undefined } = {
  ru: {
    missed: { voice: 'Пропущенный звонок', video: 'Пропущенный видеозвонок' },
    incoming: { voice: 'Входящий звонок', video: 'Входящий видеозвонок' },
  },
  en: {
    missed: { voice: 'Missed call', video: 'Missed video call' },
    incoming: { voice: 'Incoming call', video: 'Incoming video call' },
  },
  de: {
    missed: { voice: 'Verpasster Anruf', video: 'Verpasster Videoanruf' },
    incoming: { voice: 'Eingehender Anruf', video: 'Eingehender Videoanruf' },
  },
  fr: {
    missed: { voice: 'Appel manqué', video: 'Appel vidéo manqué' },
    incoming: { voice: 'Appel entrant', video: 'Appel vidéo entrant' },
  },
  it: {
    missed: { voice: 'Chiamata persa', video: 'Videochiamata persa' },
    incoming: { voice: 'Chiamata in arrivo', video: 'Videochiamata in arrivo' },
  },
};
