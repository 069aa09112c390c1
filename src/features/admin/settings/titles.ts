/** What can be set for the whole server, in the order in which it is offered. */
export const adminSettingTitles = {
  media: 'Качество фото и видео',
  stories: 'Качество моих историй',
  voice: 'Пределы качества звонков',
  routing: 'Маршрут звонков',
  email: 'Почта для кодов подтверждения',
  invitations: 'Приглашения в нативное приложение',
} as const;

export type AdminSettingKind = keyof typeof adminSettingTitles;
