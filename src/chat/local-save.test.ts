import { expect, test } from 'vitest';
import { awaitLocalMessageSave } from './local-save';

test.each<[string, (saved: () => void) => unknown, string | undefined]>([
  ['stored, then lost on its way', saved => Promise.reject(new Error('offline', { cause: saved() })), undefined],
  ['never stored', () => {}, 'Не удалось сохранить сообщение.'],
  ['refused', () => Promise.reject(new Error('full')), 'full'],
])('%s', async (_, start, failure) => {
  const result = await awaitLocalMessageSave(start).catch((error: Error) => error.message);
  expect(result).toBe(failure);
});
