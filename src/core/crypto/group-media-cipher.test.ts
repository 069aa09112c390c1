/*
 * Checks sealing and opening of group payloads, from the size limits and the wording of failures
 * to the queue that admits native jobs. Several tests provide a fake module with just the
 * operations they need, and it is taken away after each test. The queue's state is shared by the
 * whole module, so tests must free every place they take.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { isAbortError } from '@/basics/abort';
import type { AccountCryptoModule } from '@/native/account-crypto-module';
import { provideNativeModule } from '@/native/find-module.memory';
import { openGroupMediaPayload, sealGroupMediaPayload } from './group-media-cipher';
import { acquireNativeMediaCrypto } from './media-crypto-queue';

const key = 'ab'.repeat(32);
const nonce = '0'.repeat(48);
const FULL = 'Не удалось проверить очередь отправки.';
const DAMAGED = 'Повреждённое содержимое общего чата.';
const NOT_AUTHENTIC = 'Проверка подлинности сообщения не пройдена. Сверьте ключи.';

function provide(module: Partial<AccountCryptoModule> | null) {
  provideNativeModule('RodaAccountCrypto', module);
}

afterEach(() => provide(null));

test('a payload comes back, and only under its own key', async () => {
  const value = { text: 'Привет 👋', list: [1, null] };
  const box = await sealGroupMediaPayload(value, key);
  expect(await openGroupMediaPayload(box, key)).toEqual(value);
  await expect(openGroupMediaPayload(box, 'cd'.repeat(32))).rejects.toThrow(NOT_AUTHENTIC);
});

test('the largest payload is sealed, one byte more is not', async () => {
  // The quotes of the JSON text add two bytes, so 699982 letters make 699984 bytes. With the 16
  // bytes of the authentication tag that is 700000 bytes, or 1400000 hex digits.
  const box = await sealGroupMediaPayload('a'.repeat(699_982), key);
  expect(box.ciphertext.length).toBe(1_400_000);
  await expect(sealGroupMediaPayload('a'.repeat(699_983), key)).rejects.toThrow(DAMAGED);
});

test.each([
  [null, DAMAGED],
  [{ nonce, ciphertext: 5 }, DAMAGED],
  [{ nonce: '00', ciphertext: '00'.repeat(16) }, DAMAGED],
  [{ nonce, ciphertext: '' }, 'Неверный формат данных.'],
  [{ nonce, ciphertext: 'AA'.repeat(16) }, 'Неверный формат данных.'],
  [{ nonce, ciphertext: '00'.repeat(15) }, NOT_AUTHENTIC],
])('%j never reaches the module', async (box, failure) => {
  // The provided module has no operations, so the expected failures have to arise before one is
  // called. Fifteen bytes of ciphertext can't even hold the tag, hence the failure of
  // authenticity.
  provide({});
  await expect(openGroupMediaPayload(box, key)).rejects.toThrow(failure);
});

// The match is case-sensitive: `Invalid` means damaged content, while `invalid` falls through to
// the general failure.
test.each([
  ['job canceled', 'Загрузка отменена.'],
  ['message authentication failed', NOT_AUTHENTIC],
  ['Invalid local crypto input', DAMAGED],
  ['Invalid nonce', DAMAGED],
  ['invalid', FULL],
])('the module says "%s"', async (message, failure) => {
  provide({ mediaSealSecretbox: () => Promise.reject(new Error(message)) });
  await expect(sealGroupMediaPayload(1, key)).rejects.toThrow(failure);
});

test('an abort ends the call at once, and others wait for its place until the module has ended too', async () => {
  const controls = Array.from({ length: 8 }, () => new AbortController());
  // Each entry lets one native job fail later, which keeps the module busy after its caller has
  // given up.
  const ends: (() => void)[] = [];
  const cancelled: string[] = [];
  provide({
    mediaSealSecretbox: (_, __, jobId) => new Promise((_, reject) => ends.push(() => reject(new Error(jobId)))),
    cancelLocalCrypto: async jobId => {
      cancelled.push(jobId);
    },
  });
  const calls = controls.map(({ signal }) => sealGroupMediaPayload(1, key, signal));
  // All eight jobs must have reached the module before the abort, or there would be nothing to
  // cancel in it.
  await vi.waitFor(() => expect(ends).toHaveLength(8));
  for (const control of controls) control.abort();
  for (const call of calls) await expect(call).rejects.toSatisfy(isAbortError);
  // Eight different ids show that every job was cancelled under its own.
  expect(new Set(cancelled).size).toBe(8);
  // This module answers at once, so only the lack of a free place can hold the ninth call back.
  provide({ mediaSealSecretbox: async () => JSON.stringify({ nonce, ciphertext: '00'.repeat(16) }) });
  let isSealed = false;
  const next = sealGroupMediaPayload(1, key).then(() => {
    isSealed = true;
  });
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(isSealed).toBe(false);
  for (const end of ends) end();
  await next;
});

test('jobs are admitted by their number and by their memory', () => {
  const largestBox = 'a'.repeat(4_194_464);
  // Only two of the eight places are taken, so the refusal that follows comes from memory and not
  // from the number of jobs.
  const held = [acquireNativeMediaCrypto(largestBox, false), acquireNativeMediaCrypto('a'.repeat(699_984), true)];
  expect(() => acquireNativeMediaCrypto(largestBox, false)).toThrow('Local crypto queue full');
  held[0]!();
  // Releasing again must change nothing. If repeats were counted, the ninth job further down would
  // be admitted.
  held[0]!();
  held.push(acquireNativeMediaCrypto(largestBox, false));
  for (const release of held) release();
  // Empty inputs leave the number of jobs as the only limit that can be reached.
  const jobs = Array.from({ length: 8 }, () => acquireNativeMediaCrypto('', true));
  expect(() => acquireNativeMediaCrypto('', true)).toThrow('Local crypto queue full');
  for (const release of jobs) release();
  expect(() => acquireNativeMediaCrypto('a'.repeat(2_097_153), true)).toThrow('Local crypto input too large');
  // The same length passes with the third argument set, and the place is given back at once.
  acquireNativeMediaCrypto('a'.repeat(2_097_153), true, true)();
});
