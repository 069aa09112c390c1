import { expect, test } from 'vitest';
import { nativeCallFailure } from './android-audio';

test.each([
  [new Error('E_FOCUS: Звук разговора приостановлен системой. (code 3)'), 'Звук разговора приостановлен системой.'],
  ['Вызов отменён. Звук разговора приостановлен системой.', 'Звук разговора приостановлен системой.'],
  [new Error('java.lang.IllegalStateException'), 'Не удалось включить звук звонка. Повторите попытку.'],
  [{ message: 'Вызов отменён.' }, 'Не удалось включить звук звонка. Повторите попытку.'],
])('%s reads as a text for the user', (failure, text) => {
  expect(nativeCallFailure(failure).message).toBe(text);
});
