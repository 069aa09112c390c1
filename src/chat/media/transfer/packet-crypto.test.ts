/*
 * Checks that `mediaWireCrypto` is interchangeable with plain `seal` and `open`, which packets and
 * boxes it refuses, and that an abort reaches the native job. Most tests run with no native
 * module; the last one provides its own, and the hook after each test takes it away again.
 */
import { afterEach, expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { open, type PeerPacket, seal } from '@/core/crypto/sealed-packets';
import type { AccountCryptoModule } from '@/native/account-crypto-module';
import { provideNativeModule } from '@/native/find-module.memory';
import { randomBytes } from '@/platform/random';
import { mediaWireCrypto } from './packet-crypto';

const anna = makeIdentity(randomBytes);
const boris = makeIdentity(randomBytes);
/**
 * Anna's side of the chat: it seals from her to Boris and opens what he sent her, so tests of
 * opening swap `from` and `to`.
 */
const crypto = mediaWireCrypto(anna, boris.publicKey);
const part: PeerPacket = {
  v: 1,
  id: '1'.repeat(32),
  from: anna.publicKey,
  to: boris.publicKey,
  mode: 'vps-relay',
  time: 5,
  type: 'file-part',
  data: { index: 0, base64: 'AAEC' },
};
const provide = (module: Partial<AccountCryptoModule> | null) => provideNativeModule('RodaAccountCrypto', module);

afterEach(() => provide(null));

test('either side may seal and open on the script thread instead', async () => {
  expect(open(await crypto.mediaSeal(part), boris, anna.publicKey)).toEqual(part);
  const answer = { ...part, from: boris.publicKey, to: anna.publicKey };
  expect(await crypto.mediaOpen(seal(answer, boris, randomBytes))).toEqual(answer);
});

test('a long recording and many photos come together, though there is no room for all at once', async () => {
  const answer = { ...part, from: boris.publicKey, to: anna.publicKey };
  const recording = { ...answer, type: 'voice', data: { voice: 'A'.repeat(3_700_000) } } as const;
  // Twelve small packets, then the recording, then one more, so the large job has others both
  // ahead of it and behind it.
  const boxes = [...Array(12).fill(answer), recording, answer].map(packet => seal(packet, boris, randomBytes));
  // All 14 are asked for at once; a single one that is refused for lack of room would fail the
  // test.
  const opened = await Promise.all(boxes.map(box => crypto.mediaOpen(box)));
  expect(opened.filter(({ type }) => type === 'voice')).toHaveLength(1);
});

const NOT_AUTHENTIC = 'Проверка подлинности сообщения не пройдена. Сверьте ключи.';

// Each row spoils one field. The "social" packet is refused because its data has no voice, not for
// its type alone. The sender is checked before the rest, hence the other message in the last row.
test.each<[Partial<PeerPacket>, string]>([
  [{ type: 'text' }, 'Неверное содержимое конверта.'],
  [{ type: 'social' }, 'Неверное содержимое конверта.'],
  [{ to: anna.publicKey }, 'Неверное содержимое конверта.'],
  [{ from: boris.publicKey }, 'Неверный отправитель.'],
])('a packet with %j is not sealed', async (change, failure) => {
  await expect(crypto.mediaSeal({ ...part, ...change })).rejects.toThrow(failure);
});

// A nonce has 48 hex digits and letters must be lowercase. The last two rows are well formed, so
// they fail only when the box is opened.
test.each([
  ['0'.repeat(47), '00'.repeat(16), 'Повреждённый конверт.'],
  ['0'.repeat(48), 'AA'.repeat(16), 'Неверный формат данных.'],
  ['0'.repeat(48), '', 'Неверный формат данных.'],
  ['0'.repeat(48), '00'.repeat(15), NOT_AUTHENTIC],
  ['0'.repeat(48), '00'.repeat(16), NOT_AUTHENTIC],
])('a box of %s and "%s" is refused', async (nonce, ciphertext, failure) => {
  await expect(crypto.mediaOpen({ nonce, ciphertext })).rejects.toThrow(failure);
});

test('an abort ends the wait, and stops the job', async () => {
  const cancelled: string[] = [];
  let jobId = '';
  provide({
    mediaSealBox: (_text, _peer, _secret, id) => {
      jobId = id;
      // Never settles, so nothing but the abort can end the wait.
      return new Promise(() => {});
    },
    cancelLocalCrypto: async id => void cancelled.push(id),
  });
  const control = new AbortController();
  const sealing = crypto.mediaSeal(part, control.signal);
  control.abort();
  await expect(sealing).rejects.toMatchObject({ name: 'AbortError', message: 'Загрузка отменена.' });
  // Exactly one cancellation, with the id that the native call was given.
  expect(cancelled).toEqual([jobId]);
});
