/*
 * Checks which label and how many minutes callHistorySummary gives for a reason and a duration.
 */
import { expect, test } from 'vitest';
import { callHistorySummary } from './call-summary';

const AGAIN = { label: 'Позвоните ещё раз' };

// Minutes are rounded up: 61 seconds give 2, 47 give 1. A broken connection counts as an ended
// call once there was a talk.
test.each<[reason: string, duration: number, summary: object]>([
  ['Звонок завершён', 61, { label: 'Звонок завершён', minutes: 2 }],
  ['Звонок завершён', 0, { label: 'Звонок завершён' }],
  ['Не удалось начать звонок. Попробуйте снова.', 0, AGAIN],
  ['Не удалось соединить звонок. Попробуйте снова.', 0, AGAIN],
  ['Не удалось восстановить соединение', 0, AGAIN],
  ['Связь прервалась. Позвоните еще раз.', 47, { label: 'Звонок завершён', minutes: 1 }],
])('%s after %i seconds', (reason, duration, summary) => {
  expect(callHistorySummary(reason, duration)).toEqual(summary);
});
