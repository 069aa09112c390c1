/** What administrators do, as the journal names it: the action, and to what it was done where the entry doesn't say it in words. */
const ACTIONS: Readonly<Record<string, readonly [action: string, target?: string]>> = {
  'native-invitations': ['Изменены настройки приглашений', 'Приглашения в нативное приложение'],
  'envelope-ideas-save': ['Изменён черновик идей', 'Вместе'],
  'envelope-ideas-publish': ['Опубликован каталог идей', 'Вместе'],
  'story-policy': ['Изменено качество историй', 'Качество моих историй'],
  bootstrap: ['Права выданы'],
  grant: ['Права выданы'],
  revoke: ['Права сняты'],
  'delete-account': ['Аккаунт удалён'],
  'delete-own-account': ['Аккаунт удалён'],
  'email-sender': ['Изменён отправитель писем', 'Почта для кодов подтверждения'],
  'voice-policy': ['Изменено качество голоса', 'Качество голоса'],
  'media-policy': ['Изменено качество медиа', 'Настройки качества'],
  'call-routing': ['Изменён маршрут звонков', 'Маршрут звонков'],
  'quality-limits': ['Изменены пределы качества звонков', 'Пределы качества звонков'],
  'quality-access': ['Изменён доступ к настройкам качества'],
  'complaint-review': ['Принято решение по жалобе', 'Жалобы'],
  territory: ['Изменены регион и город'],
  broadcast: ['Рассылка отправлена'],
};

/** A newer server may have actions that this app doesn't know: those stay as they come. */
export function actionLabel(action: string): string {
  return Object.hasOwn(ACTIONS, action) ? ACTIONS[action]![0] : action;
}

export function targetLabel(action: string, target: string): string {
  return (Object.hasOwn(ACTIONS, action) && ACTIONS[action]![1]) || target;
}
