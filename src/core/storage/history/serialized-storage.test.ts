import { beforeEach, expect, test } from 'vitest';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { socialLetterStorage } from './serialized-storage';

const owner = 'a'.repeat(64);
const peer = 'b'.repeat(64);
const other = 'c'.repeat(64);
const pair = `roda.history.v1:${owner}:${peer}`;
const group = `roda.group-history.v1:${owner}:${'d'.repeat(32)}:${'e'.repeat(32)}`;
const draft = (kind: string, id: string) => `roda.composer-draft.v1:${owner}:${kind}:${id}:pending`;

const storageKey = `${pair}:vps-relay`;
const history = (...messages: string[]) =>
  JSON.stringify({ v: 1, kind: 'rivu-local-history-plain', owner, storageKey, value: messages });

beforeEach(() => {
  keyValueStore.entries.clear();
  keyValueStore.beforeWrite = undefined;
});

test.each([
  [storageKey, `${pair}:p2p-vps:outbox:1`, true],
  [storageKey, draft('personal', peer), true],
  [storageKey, `roda.history.v1:${owner}:${other}:vps-relay`, false],
  [group, draft('group', 'd'.repeat(32)), false],
  [group, `${group}:deleted:1`, false],
  ['roda.contacts.v1', 'roda.calls.v1', true],
  ['roda.contacts.v1', storageKey, false],
])('%s and %s wait for each other: %s', async (first, second, waits) => {
  const order: string[] = [];
  let release = () => {};
  const gate = new Promise<void>(resolve => {
    release = resolve;
  });
  const slow = socialLetterStorage.changeAsync(first, async () => {
    await gate;
    order.push('first');
    throw new Error('refused');
  });
  const quick = socialLetterStorage.change(second, () => {
    order.push('second');
    return null;
  });
  setTimeout(release, 5);
  await expect(slow).rejects.toThrow('refused');
  await quick;
  expect(order).toEqual(waits ? ['first', 'second'] : ['second', 'first']);
});

test('a change sees the whole history and the raw texts beside it', async () => {
  await socialLetterStorage.change(storageKey, () => history('one'));
  keyValueStore.entries.set('mark', 'set');
  const writes: string[] = [];
  keyValueStore.beforeWrite = key => writes.push(key);
  await socialLetterStorage.change(
    storageKey,
    (current, read) => {
      expect(current).toBe(history('one'));
      expect([...read]).toEqual([
        ['mark', 'set'],
        ['missing', null],
      ]);
      return history('one');
    },
    ['mark', 'missing'],
  );
  expect(writes).toEqual([]);
  await socialLetterStorage.change(storageKey, () => history('one', 'two'));
  expect(await socialLetterStorage.get(storageKey)).toBe(history('one', 'two'));
  await socialLetterStorage.change(storageKey, () => null);
  expect([...keyValueStore.entries.keys()]).toEqual(['mark']);
});

test('a long change runs again when what it read has changed', async () => {
  let listed = ['mark'];
  let runs = 0;
  await socialLetterStorage.changeAsync(
    storageKey,
    async (current, read) => {
      runs++;
      if (runs === 1) keyValueStore.entries.set('mark', 'set meanwhile');
      if (runs === 2) keyValueStore.entries.set(storageKey, 'written past the queue');
      if (runs === 3) listed = ['mark', 'another'];
      return `${current} ${read.get('mark')} ${read.has('another')}`;
    },
    () => listed,
  );
  expect(runs).toBe(4);
  expect(keyValueStore.entries.get(storageKey)).toBe('written past the queue set meanwhile true');
});

test('a record that never rests is given up, and a check ends a change before it writes', async () => {
  let runs = 0;
  const restless = socialLetterStorage.changeAsync('record', async () => {
    keyValueStore.entries.set('mark', `${++runs}`);
    return 'mine';
  }, ['mark']);
  await expect(restless).rejects.toThrow('Переписка изменилась во время сохранения. Повторите действие.');
  expect(runs).toBe(4);

  let closed = false;
  const ended = socialLetterStorage.changeAsync(
    'record',
    async () => {
      closed = true;
      return 'mine';
    },
    [],
    () => {
      if (closed) throw new Error('closed');
    },
  );
  await expect(ended).rejects.toThrow('closed');
  expect(keyValueStore.entries.has('record')).toBe(false);
});

test('a write that another one replaced at once is made again', async () => {
  let replaced = false;
  keyValueStore.beforeWrite = (_key, value) => {
    if (replaced || value === null) return;
    replaced = true;
    queueMicrotask(() => keyValueStore.entries.set('list', 'theirs'));
  };
  await socialLetterStorage.changeAsync('list', async current => `${current ?? ''}+mine`);
  expect(keyValueStore.entries.get('list')).toBe('theirs+mine');
});

test('a marker waits for no chat, and is written even when it stays the same', async () => {
  const writes: (string | null)[] = [];
  keyValueStore.beforeWrite = (_key, value) => writes.push(value);
  await socialLetterStorage.change(storageKey, () => {
    void socialLetterStorage.changeRevocation(`${storageKey}:withdraw:1`, () => 'marked');
    return null;
  });
  await socialLetterStorage.changeRevocation(`${storageKey}:withdraw:1`, stored => stored);
  await socialLetterStorage.changeRevocation(`${storageKey}:withdraw:1`, () => null);
  expect(writes).toEqual(['marked', 'marked', null]);
});
