import { afterEach, expect, test } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import type { AccountCryptoModule } from '@/native/account-crypto-module';
import { provideNativeModule } from '@/native/find-module.memory';
import { accountCryptoStandIn } from '@/native/stand-ins/account-crypto';
import { randomBytes } from '@/platform/random';
import { createArchiveReadQueue } from './archive-read-queue';
import { decryptArchiveHistory, decryptLocalAsync } from './large-history-crypto';
import { withProgress } from './message-progress';

const identity = makeIdentity(randomBytes);
const seal = (value: unknown) => encryptLocal(value, identity, randomBytes);
const UNREADABLE = 'Не удалось прочитать локальную историю. Данные сохранены.';
const BUSY = 'Дождитесь завершения работы с историей и повторите попытку.';

afterEach(() => provideNativeModule('RodaAccountCrypto', null));

/** The device's module with some answers of its own. Gives the names of all calls. */
function device(answers: Partial<AccountCryptoModule>): string[] {
  const calls: string[] = [];
  const module = { ...accountCryptoStandIn, ...answers };
  const observed = Object.entries(module).map(([name, call]) => [
    name,
    (...values: never[]) => {
      calls.push(name);
      return (call as (...values: never[]) => unknown)(...values);
    },
  ]);
  provideNativeModule('RodaAccountCrypto', Object.fromEntries(observed));
  return calls;
}

/** An `archiveOpen` that waits until `release` is called. */
function gate(): { archiveOpen: AccountCryptoModule['archiveOpen']; release: () => void } {
  let release = () => {};
  const opened = new Promise<void>(resolve => {
    release = resolve;
  });
  const archiveOpen: AccountCryptoModule['archiveOpen'] = async (...values) => {
    await opened;
    await accountCryptoStandIn.archiveOpen(...values);
  };
  return { archiveOpen, release };
}

test('long texts are streamed, short ones are not', async () => {
  const calls = device({});
  const history = Array.from({ length: 9000 }, (_, id) => ({ id, text: `"Письмо" 👋 ${'я'.repeat(100)}` }));
  const long = seal(history);
  expect(long.length).toBeGreaterThan(4_194_304);
  expect(await decryptLocalAsync(long, identity)).toEqual(history);
  expect(calls).not.toContain('localDecrypt');
  expect(calls.at(-1)).toBe('archiveClose');
  calls.length = 0;
  expect(await decryptLocalAsync(seal(history.slice(0, 9)), identity)).toEqual(history.slice(0, 9));
  expect(calls).toEqual(['localDecrypt']);
});

test('callers of one text share its opening, and each leaves alone', async () => {
  const { archiveOpen, release } = gate();
  const calls = device({ archiveOpen });
  const text = seal(['shared']);
  const control = new AbortController();
  const first = decryptArchiveHistory(text, identity, control.signal);
  const second = decryptArchiveHistory(text, identity);
  control.abort();
  await expect(first).rejects.toSatisfy(isAbortError);
  expect(calls).toEqual(['archiveOpen']);
  release();
  expect(await second).toEqual(['shared']);
  expect(calls.filter(name => name === 'archiveOpen')).toHaveLength(1);
});

test('an opening that nobody waits for is closed, and holds its place until it has wound down', async () => {
  const { archiveOpen, release } = gate();
  const calls = device({ archiveOpen });
  const control = new AbortController();
  const abandoned = decryptArchiveHistory(seal(0), identity, control.signal);
  const others = [1, 2, 3].map(value => decryptArchiveHistory(seal(value), identity));
  control.abort();
  await expect(abandoned).rejects.toThrow('Операция отменена.');
  expect(calls.filter(name => name === 'archiveClose')).toHaveLength(1);
  await expect(decryptArchiveHistory(seal(4), identity)).rejects.toThrow(BUSY);
  release();
  expect(await Promise.all(others)).toEqual([1, 2, 3]);
  expect(await decryptArchiveHistory(seal(4), identity)).toBe(4);
});

test('malformed texts are refused before the device hears of them', async () => {
  const calls = device({});
  const box = JSON.parse(seal(1));
  for (const text of [
    '',
    'null',
    JSON.stringify({ ...box, nonce: 'ab' }),
    JSON.stringify({ ...box, ciphertext: `${box.ciphertext}a` }),
    JSON.stringify({ ...box, ciphertext: box.ciphertext.slice(0, 30) }),
    JSON.stringify({ ...box, ciphertext: `A${box.ciphertext.slice(1)}` }),
  ]) {
    await expect(decryptArchiveHistory(text, identity)).rejects.toThrow(UNREADABLE);
  }
  expect(calls).toEqual([]);
  const spaced = JSON.stringify({ ciphertext: box.ciphertext, nonce: box.nonce }, null, 1);
  expect(await decryptArchiveHistory(spaced, identity)).toBe(1);
});

const fail = (message: string) => async () => {
  throw new Error(message);
};
test.each<[string, Partial<AccountCryptoModule>, string]>([
  ['no room', { archiveOpen: fail('Archive Queue Full') }, BUSY],
  ['altered', { archiveAuthenticate: fail('authentication') }, UNREADABLE],
  ['endless', { archiveRead: async () => ({ text: '', done: false }) }, UNREADABLE],
  ['no text', { archiveRead: async () => ({ done: true }) as never }, UNREADABLE],
  ['half a text', { archiveRead: async () => ({ text: '[1', done: true }) }, UNREADABLE],
  ['not closed', { archiveClose: fail('gone') }, UNREADABLE],
])('a device that answers wrongly fails the opening: %s', async (_name, answers, message) => {
  const calls = device(answers);
  await expect(decryptArchiveHistory(seal([1]), identity)).rejects.toThrow(message);
  expect(calls.at(-1)).toBe('archiveClose');
});

test('the read queue keeps to its budget, and lets a task dearer than that run alone', async () => {
  const queue = createArchiveReadQueue(10);
  const { signal } = new AbortController();
  const running = new Set<string>();
  const most: string[] = [];
  const task = (name: string) => async () => {
    running.add(name);
    most.push([...running].join());
    await new Promise(resolve => setTimeout(resolve, 1));
    running.delete(name);
    return name;
  };
  const control = new AbortController();
  const results = [queue(4, task('a'), signal), queue(6, task('b'), signal), queue(99, task('c'), signal)];
  const left = queue(1, task('left'), control.signal);
  control.abort();
  await expect(left).rejects.toSatisfy(isAbortError);
  expect(await Promise.all([...results, queue(1, task('d'), signal)])).toEqual(['a', 'b', 'c', 'd']);
  expect(most).toEqual(['a', 'a,b', 'c', 'd']);
});

test('a late write turns no progress back', () => {
  const message = { status: 'sent' };
  const cases: [stored: object, awaited: object, result: object][] = [
    [{ status: 'delivered' }, { status: 'sent' }, { status: 'delivered' }],
    [{ status: 'strange' }, { status: 'sent' }, { status: 'sent' }],
    [
      { readAt: 5, receivedAt: 3 },
      { readAt: 4, receivedAt: 4 },
      { readAt: 5, receivedAt: 3 },
    ],
    [{ receivedAt: 4 }, { readAt: 4, receivedAt: 3 }, { readAt: 4, receivedAt: 3 }],
    [{ readReceiptSent: true, receivedAt: 3 }, {}, { readReceiptSent: true, receivedAt: 3 }],
  ];
  for (const [stored, awaited, result] of cases) {
    expect(withProgress({ ...message, ...awaited }, { ...message, ...stored })).toEqual({ ...message, ...result });
  }
  expect(withProgress(message, { ...message })).toBe(message);
});
