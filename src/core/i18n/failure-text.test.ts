/*
 * Checks which failures speak to people in their own words and which give way to the general
 * sentence. The first table hands errors straight to `failureText`. The second sends them through
 * `answerWorkerCalls` and `createWorkerCalls` first, because an error from a worker is rebuilt
 * from a message and must still be judged alike.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { answerWorkerCalls, createWorkerCalls } from '@/basics/worker-calls';
import { failureText } from './failure-text';

const OTHERWISE = 'Не получилось. Попробуйте ещё раз.';
const NO_ACCESS =
  'FileNotFoundException: /storage/emulated/0/Download/Отчёт.pdf: open failed: EACCES (Permission denied)';

afterEach(() => {
  vi.unstubAllGlobals();
});

// A known raw failure such as `ENOSPC` keeps its message, since `readableFailure` would change it
// and `t` words it later. Of engine errors and those with a `code`, otherwise only a message that
// starts in Russian counts: the JSON error merely quotes Russian further in, so it falls back.
test.each([
  [new Error('Чат изменился.'), 'Чат изменился.'],
  [new Error('This group is full.'), 'This group is full.'],
  [new SyntaxError('Неверный ответ сервера.'), 'Неверный ответ сервера.'],
  [new TypeError('Failed to fetch'), 'Failed to fetch'],
  [new Error('ENOSPC'), 'ENOSPC'],
  [new Error('SECURE_ROOM_NOT_JOINED'), 'SECURE_ROOM_NOT_JOINED'],
  [new TypeError("Cannot read properties of undefined (reading 'id')"), OTHERWISE],
  [new DOMException('Document is not focused.', 'NotAllowedError'), OTHERWISE],
  [new SyntaxError('Unexpected token \'П\', "{"text":Привет}" is not valid JSON'), OTHERWISE],
  [Object.assign(new Error(NO_ACCESS), { code: 'ERR_UNEXPECTED' }), OTHERWISE],
  [new Error('REVISION_CONFLICT'), OTHERWISE],
  [new Error(''), OTHERWISE],
  ['text', OTHERWISE],
])('of %s people read %j', (failure, shown) => {
  expect(failureText(failure)).toBe(shown);
});

test.each([
  [new DOMException('The requested file could not be read.', 'NotReadableError'), OTHERWISE],
  [new TypeError("Cannot read properties of null (reading 'drawImage')"), OTHERWISE],
  [new Error('No space left on device'), 'No space left on device'],
])('of %s inside a worker people read %j', async (failure, shown) => {
  const draw = () => {
    throw failure;
  };
  // Both ends live in one thread: a call goes straight to the handler on `self`, so the stub must
  // stand before `answerWorkerCalls` runs.
  const worker = { postMessage: (data: unknown) => self.onmessage?.({ data } as MessageEvent) } as Worker;
  vi.stubGlobal('self', {
    // Cloning the reply keeps to what a real worker could post.
    postMessage: (data: unknown) => worker.onmessage?.({ data: structuredClone(data) } as MessageEvent),
  });
  answerWorkerCalls({ draw });
  const call = createWorkerCalls(() => worker, 'The worker is broken', { draw });
  expect(failureText(await call('draw').catch(error => error))).toBe(shown);
});
