/** What stands before the packets. Readers compare it character for character. */
export const challengeWords = {
  start: '◉ Челендж · Challenge',
  launch: '◉ Приглашение в челендж · Challenge invitation',
  finish: '◉ Челендж завершён · Challenge completed',
  entry: '◉ Участие в челендже · Challenge entry',
  example: '◉ Пример челенджа · Challenge example',
  setup: '◉ Настройка челенджа · Challenge setup',
  deleted: '◉ Удалённое действие челенджа · Deleted challenge activity',
  /** The title in a quote when the caller knows none. */
  untitled: 'Челендж',
};
