/** What administrators do, as the journal names it. */
const AUDIT_ACTION_LABELS: Readonly<Record<string, string>> = {
  'native-invitations': 'Изменены настройки приглашений',
  'envelope-ideas-save': 'Изменён черновик идей',
  'envelope-ideas-publish': 'Опубликован каталог идей',
  'story-policy': 'Изменено качество историй',
  bootstrap: 'Права выданы',
  grant: 'Права выданы',
  revoke: 'Права сняты',
  'delete-account': 'Аккаунт удалён',
  'delete-own-account': 'Аккаунт удалён',
  'email-sender': 'Изменён отправитель писем',
  'voice-policy': 'Изменено качество голоса',
  'media-policy': 'Изменено качество медиа',
  'call-routing': 'Изменён маршрут звонков',
  'quality-limits': 'Изменены пределы качества звонков',
  'quality-access': 'Изменён доступ к настройкам качества',
  'complaint-review': 'Принято решение по жалобе',
  territory: 'Изменены регион и город',
  broadcast: 'Рассылка отправлена',
};

/** To what it was done, where the entry itself doesn't name somebody. */
const AUDIT_TARGET_LABELS: Readonly<Record<string, string>> = {
  'native-invitations': 'Приглашения в нативное приложение',
  'email-sender': 'Почта для кодов подтверждения',
  'voice-policy': 'Качество голоса',
  'call-routing': 'Маршрут звонков',
  'quality-limits': 'Пределы качества звонков',
  'story-policy': 'Качество моих историй',
  'media-policy': 'Настройки качества',
  'complaint-review': 'Жалобы',
  'envelope-ideas-save': 'Вместе',
  'envelope-ideas-publish': 'Вместе',
};

/** A newer server may do things that this app has no name for: those stay as they come. */
const labelOf = (labels: Readonly<Record<string, string>>, action: string, otherwise: string): string =>
  Object.hasOwn(labels, action) ? labels[action]! : otherwise;

export const actionLabel = (action: string): string => labelOf(AUDIT_ACTION_LABELS, action, action);
export const targetLabel = (action: string, target: string): string => labelOf(AUDIT_TARGET_LABELS, action, target);
