import { stepNames } from './step-names';

/** What stands before the packets. Readers compare it character for character. */
export const challengeWords = {
  start: '◉ Челендж · Challenge',
  launch: `◉ ${stepNames.launch} · Challenge invitation`,
  finish: '◉ Челендж завершён · Challenge completed',
  entry: `◉ ${stepNames.entry} · Challenge entry`,
  example: `◉ ${stepNames.example} · Challenge example`,
  setup: '◉ Настройка челенджа · Challenge setup',
  deleted: '◉ Удалённое действие челенджа · Deleted challenge activity',
  /** The title in a quote when the caller knows none. */
  untitled: 'Челендж',
};
