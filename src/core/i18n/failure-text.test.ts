import { expect, test } from 'vitest';
import { failureText } from './failure-text';

const OTHERWISE = 'Не получилось. Попробуйте ещё раз.';

test.each([
  [new Error('Чат изменился.'), 'Чат изменился.'],
  [new Error('This group is full.'), 'This group is full.'],
  [new SyntaxError('Неверный ответ сервера.'), 'Неверный ответ сервера.'],
  [new TypeError('Failed to fetch'), 'Failed to fetch'],
  [new Error('ENOSPC'), 'ENOSPC'],
  [new Error('SECURE_ROOM_NOT_JOINED'), 'SECURE_ROOM_NOT_JOINED'],
  [new TypeError("Cannot read properties of undefined (reading 'id')"), OTHERWISE],
  [new DOMException('Document is not focused.', 'NotAllowedError'), OTHERWISE],
  [new Error('REVISION_CONFLICT'), OTHERWISE],
  [new Error(''), OTHERWISE],
  ['text', OTHERWISE],
])('of %s people read %j', (failure, shown) => {
  expect(failureText(failure)).toBe(shown);
});
