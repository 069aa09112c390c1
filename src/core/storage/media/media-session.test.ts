/*
 * Runs media sessions, the sealing calls under them and the erasing of an owner against in-memory
 * files, stores and native module. A session is begun with the open profile's identity, and its
 * signal is handed down to the sealing call, so a profile change or a cancelling caller ends both.
 * Some tests put in a device whose answers they choose, to see what reaches it and how its
 * failures are worded. The last test fills the shared blob table by hand and looks at what is
 * left.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isAbortError } from '@/basics/abort';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, nativeProfile, random } from '@/core/crypto/profile/native-profile';
import type { AccountCryptoModule } from '@/native/account-crypto-module';
import { provideNativeModule } from '@/native/find-module.memory';
import { blobTable } from '@/native/stand-ins/blob-table.memory';
import { files } from '@/platform/files.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { beginLocalMedia, decryptLocalMedia, encryptLocalMedia, readLocalPreparedMedia } from './media-session';
import { decryptLocalAsync, encryptLocalAsync } from './native-sealing';
import { clearLocalMediaOwner } from './owner-media';

let identity: Identity;

// The identity must be the profile's own, since beginLocalMedia compares it with the one it
// inspects.
beforeEach(async () => {
  await nativeProfile.initialize();
  identity = await getIdentity();
});

// Takes away the device a test put in, so that its answers do not carry over into the next test.
afterEach(() => provideNativeModule('RodaAccountCrypto', null));

/** A device that answers only when it is told to. */
function crypto(answer: Partial<AccountCryptoModule>): void {
  provideNativeModule('RodaAccountCrypto', answer);
}

test('values sealed here and in place open on either side', async () => {
  const session = await beginLocalMedia(identity);
  const value = { text: 'Привет 👋' };
  expect(decryptLocal(await encryptLocalMedia(value, session), identity)).toEqual(value);
  expect(await decryptLocalMedia(encryptLocal(value, identity, random), session)).toEqual(value);
  session.close();
  // check can be passed without its session because it reads only closed-over variables, not this.
  // Closing aborts the session's own signal, so it reports a stop and not a profile change.
  expect(session.check).toThrow('Загрузка отменена.');
});

test('a session ends for good when the profile changes, and a wrong profile gets none', async () => {
  const session = await beginLocalMedia(identity);
  // The keys stay as they were; the notice alone ends the session. Both the changed flag and the
  // signal are now set, and check looks at the flag first, hence the message about the profile.
  nativeProfile.changed();
  expect(session.signal.aborted).toBe(true);
  await expect(encryptLocalMedia(1, session)).rejects.toThrow('Профиль изменился. Откройте файл заново.');
  // Differs from the profile in the history key alone: a matching public key is not enough for a
  // session.
  const other = { ...identity, historyKey: 'c'.repeat(64) };
  await expect(beginLocalMedia(other)).rejects.toThrow('Профиль изменился. Откройте файл заново.');
});

test('a cancelled caller waits no longer, and the device is asked to stop', async () => {
  const control = new AbortController();
  const jobs: string[] = [];
  crypto({
    localEncrypt: (_text, _key, id) => {
      jobs.push(id);
      // Never settles, so the rejection awaited below can come only from the cancelling.
      return new Promise(() => {});
    },
    cancelLocalCrypto: async id => {
      jobs.push(id);
      // A failed cancel must not replace the abort error that the caller gets.
      throw new Error('too late');
    },
  });
  const session = await beginLocalMedia(identity, control.signal);
  const sealing = encryptLocalMedia('x', session);
  // The session listens to this signal and aborts its own, which is the one that the sealing call
  // was given.
  control.abort();
  await expect(sealing).rejects.toSatisfy(isAbortError);
  // The id is made elsewhere, so the test only asks for two entries that are equal: the cancel
  // names the very job that was started.
  expect(jobs).toEqual([jobs[0], jobs[0]]);
  expect(session.check).toThrow('Загрузка отменена.');
  await expect(decryptLocalAsync('x', identity, control.signal)).rejects.toThrow('Операция отменена.');
});

test.each([
  ['input too large', 'История слишком большая для обработки. Данные сохранены.'],
  ['queue full', 'Дождитесь завершения работы с историей и повторите попытку.'],
  ['Job canceled', 'Операция отменена.'],
  ['anything else', 'Не удалось прочитать локальную историю.'],
])('the device says "%s"', async (words, text) => {
  crypto({ localDecrypt: () => Promise.reject(new Error(words)) });
  const failure: unknown = await decryptLocalAsync('x', identity).catch(error => error);
  expect((failure as Error).message).toBe(text);
  // Only the cancelled job may count as an abort; the other failures have to stay ordinary errors,
  // or a caller could take them for its own cancelling.
  expect(isAbortError(failure)).toBe(words.includes('canceled'));
});

test('the largest value is sealed, and one character more never reaches the device', async () => {
  const lengths: number[] = [];
  crypto({
    localEncrypt: async text => {
      lengths.push(text.length);
      return 'sealed';
    },
  });
  // JSON puts two quotes around the string, so 67,108,782 letters become the 67,108,784 characters
  // that the device receives. The limit is on that text, not on the value.
  const largest = 'a'.repeat(67_108_784 - 2);
  expect(await encryptLocalAsync(largest, identity)).toBe('sealed');
  await expect(encryptLocalAsync(`${largest}a`, identity)).rejects.toThrow('История слишком большая');
  // undefined has no JSON text, so there is nothing to seal.
  await expect(encryptLocalAsync(undefined, identity)).rejects.toThrow('Данные не изменены.');
  expect(lengths).toEqual([67_108_784]);
});

test('a prepared file is read only while it is what was prepared', async () => {
  const session = await beginLocalMedia(identity);
  const uri = `${files.documents}photo`;
  await files.write(uri, new Uint8Array([1, 2, 3]));
  expect(await readLocalPreparedMedia({ uri, bytes: 3 }, session)).toEqual(new Uint8Array([1, 2, 3]));
  const missing = 'Файл отсутствует на этом устройстве.';
  // The file holds 3 bytes, so a record of 2 fails on the size from files.info, before the content
  // is read. A file that does not exist gets the same message.
  await expect(readLocalPreparedMedia({ uri, bytes: 2 }, session)).rejects.toThrow(missing);
  await expect(readLocalPreparedMedia({ uri: `${uri}2`, bytes: 2 }, session)).rejects.toThrow(missing);
  // A negative size is refused before the file is looked up, so the message differs although the
  // file exists.
  await expect(readLocalPreparedMedia({ uri, bytes: -1 }, session)).rejects.toThrow('Неверный размер файла.');
  session.close();
});

test('erasing an owner leaves the media of all others', async () => {
  const [gone, kept] = ['a'.repeat(64), 'b'.repeat(64)];
  const id = '1'.repeat(32);
  // Each entry is the namespace, a space and the key, as the table holds them.
  const keysOf = (owner: string) => [
    `attachment file:${owner}:${kept}:${owner}:${id}:part:0`,
    `attachment group-file:${owner}:${id}`,
    `attachment roda.secure-quarantine.v3:${owner}:${id}`,
    `attachment rivu.local-layout.v1:${owner}`,
    `voice ${owner}:${gone}:${gone}:${id}`,
    `voice roda.history.v1:${owner}:${gone}:vps-relay:outbox:${id}`,
  ];
  // Each owner also appears as a contact in keys of the other, so erasing by an id found anywhere
  // in a key would take too much.
  for (const key of [...keysOf(gone), ...keysOf(kept)]) blobTable.held.set(key, 'x');
  // A removed key names people and messages as well.
  blobTable.held.set(`attachment file:${gone}:${kept}:removed`, null);
  keyValueStore.entries.set(`file:${gone}:old`, 'x');
  await clearLocalMediaOwner(gone);
  // A Map keeps the order of insertion, so the list can be compared as it is. It also shows that
  // the entry with a null value is gone.
  expect([...blobTable.held.keys()]).toEqual(keysOf(kept));
  expect(keyValueStore.entries.has(`file:${gone}:old`)).toBe(false);
  await expect(clearLocalMediaOwner('0'.repeat(64))).rejects.toThrow('Неверный профиль.');
});
