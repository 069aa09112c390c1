import { beforeEach, expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { createSecureMedia } from '@/core/formats/secure-media';
import { readLocalHistory, writeLocalHistory } from '@/core/storage/history/history-envelope';
import { withProgress } from '@/core/storage/history/message-progress';
import { historyPageStorageKey, personalHistoryManifest } from '@/core/storage/history/page-format';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { saveHistoryDeletions } from '../deletion-marks';
import { mergeHistories } from '../history-merge';
import { type ChatMessage, historyKey as nameOf } from '../message-records';
import { createSeededRandom } from '../seeded-random.fixture';
import { messageTombstone } from '../tombstones';
import { ChatHistory, changedMessages } from './chat-history';
import { fileKeysPrefix, readFileKeys, withFileKeys } from './file-keys';

const identity = makeIdentity(randomBytes);
const keyOf = (digit: string) => `roda.history.v1:${identity.publicKey}:${digit.repeat(64)}:vps-relay`;
const [key, other] = [keyOf('a'), keyOf('b')];

const text = (number: number, changes: Partial<ChatMessage> = {}): ChatMessage => ({
  id: idOf(number + 1),
  from: number % 3 ? 'me' : 'peer',
  text: `Сообщение ${number}`,
  status: 'sent',
  time: 1000 * number,
  ...changes,
});
const file = (number: number): ChatMessage => {
  const { id } = text(number);
  const [digest, room] = ['d'.repeat(64), 'e'.repeat(64)];
  const attachment = { name: 'a.pdf', mime: 'application/pdf', bytes: 10, parts: 1, digest, kind: 'file' as const };
  const secureMedia = createSecureMedia({ id, room, senderDevice: 'f'.repeat(32), bytes: 10, digest }, randomBytes);
  return text(number, { text: '', attachment, secureMedia, secureRoom: room, secureSender: 'f'.repeat(32) });
};
const texts = (count: number) => Array.from({ length: count }, (_, number) => text(number));

/** As those read it who don't keep the chat open. Whoever knows nothing of the keys beside it can read it, too. */
async function storedMessages(historyKey: string): Promise<readonly ChatMessage[] | null> {
  const stored = await socialLetterStorage.get(historyKey);
  if (stored === null) return null;
  const messages = readLocalHistory(historyKey, stored, identity) as ChatMessage[];
  mergeHistories([], messages);
  return mergeHistories([], withFileKeys(messages, await readFileKeys(historyKey, identity)));
}

/** Stores changes as a whole history. */
async function storeWhole(historyKey: string, changed: readonly ChatMessage[], meanwhile = () => {}): Promise<void> {
  await socialLetterStorage.change(historyKey, stored => {
    meanwhile();
    const current = stored === null ? [] : mergeHistories([], readLocalHistory(historyKey, stored, identity));
    const known = new Map(current.map(message => [nameOf(message), message]));
    const merged = mergeHistories([current], changed).map(message => {
      return withProgress(message, known.get(nameOf(message)) ?? message);
    });
    return writeLocalHistory(historyKey, merged, identity, randomBytes);
  });
}

const manifestOf = (historyKey: string) =>
  personalHistoryManifest(historyKey, keyValueStore.entries.get(historyKey) ?? null);

const isOnDisk = (words: string) => [...keyValueStore.entries.values()].some(stored => stored.includes(words));
const onDisk = (prefix: string) => [...keyValueStore.entries.keys()].filter(name => name.startsWith(prefix));

async function expectNoLeftovers(): Promise<void> {
  const { rows, secrets } = manifestOf(key)!;
  const pages = [...rows, ...secrets].map(id => historyPageStorageKey(key, id));
  expect(new Set(onDisk(historyPageStorageKey(key, '')))).toEqual(new Set(pages));
  const files = (await storedMessages(key))!.filter(({ secureMedia }) => secureMedia).map(nameOf);
  const beside = onDisk(fileKeysPrefix(key)).map(name => name.slice(fileKeysPrefix(key).length));
  expect(files).toEqual(expect.arrayContaining(beside));
}

beforeEach(() => {
  keyValueStore.entries.clear();
  keyValueStore.beforeWrite = undefined;
});

test.each([1, 2, 3])('the same is stored as by writing whole histories (%#)', async seed => {
  const { below, pick } = createSeededRandom(seed);
  let history = new ChatHistory(key, identity);
  let shown: readonly ChatMessage[] = [];
  let next = 0;
  let isDense = true;
  for (let step = 0; step < 80; step++) {
    const add = () => (below(6) ? text(next++, { text: 'я'.repeat(below(9) ? 20 : 4000) }) : file(next++));
    const change = (message: ChatMessage): ChatMessage =>
      pick([
        () => (isDense ? messageTombstone(message) : { ...message, time: 1000 * below(next) }),
        () => messageTombstone(message),
        () => ({ ...message, status: pick(['queued', 'sent', 'delivered'] as const), readAt: 1 + below(9) }),
      ])();
    const late = () => {
      isDense = false;
      return text(next++, { time: 1000 * below(next) });
    };
    const changed = pick([
      () => Array.from({ length: 1 + below(40) }, add),
      () => [add()],
      () => (step > 40 ? [late(), add()] : [add()]),
      () => (shown.length ? [...new Set([pick(shown), pick(shown)])].map(change) : [add()]),
    ])();
    await storeWhole(other, changed);
    // Somebody else stores something now and then, and the app starts anew.
    const isOther = below(8) === 0;
    if (isOther) await storeWhole(key, changed);
    else shown = await history.commit(changed);
    if (below(10) === 0) history = new ChatHistory(key, identity);

    const stored = await storedMessages(key);
    expect(stored).toEqual(await storedMessages(other));
    expect(await history.read()).toEqual(stored);
    if (isDense) expect(manifestOf(key)!.rows).toHaveLength(manifestOf(other)!.rows.length);
    if (!isOther) await expectNoLeftovers();
  }
  expect(isDense).toBe(false);
});

const forms: Record<string, (messages: readonly ChatMessage[]) => Promise<void>> = {
  'in pages': messages => storeWhole(key, messages),
  // As nobody writes them any more.
  'out of order': async messages => {
    const moved = [...messages.slice(0, 70), ...messages.slice(70).toReversed()];
    await socialLetterStorage.change(key, () => writeLocalHistory(key, moved, identity, randomBytes));
  },
  'sealed as a whole': async messages => {
    keyValueStore.entries.set(key, encryptLocal(messages, identity, randomBytes));
  },
};

test.each(
  Object.keys(forms).flatMap(form => [
    [form, 'starts again'],
    [form, 'goes on'],
  ]),
)('a cut after any write leaves the old state or the new one: a history %s, the app %s', async (form, then) => {
  const secret = 'Между нами';
  const before = [...texts(130), file(130), text(131, { text: secret }), text(132)];
  const changed = [
    messageTombstone(before[131]!),
    messageTombstone(before[130]!),
    file(133),
    text(134, { time: 100_500 }),
  ];
  const after = mergeHistories([before], changed);
  for (let landed = 0, isDone = false; !isDone; landed++) {
    keyValueStore.entries.clear();
    await forms[form]!(before);
    let history = new ChatHistory(key, identity);
    let writes = 0;
    keyValueStore.beforeWrite = () => {
      // A killed process writes nothing more; a running one goes on after a write that failed.
      const write = writes++;
      if (then === 'starts again' ? write >= landed : write === landed) throw new Error('killed');
    };
    const isReported = await history.commit(changed).then(
      () => true,
      () => false,
    );
    isDone = writes <= landed;
    if (isDone) expect(isOnDisk(secret)).toBe(false);
    keyValueStore.beforeWrite = undefined;

    if (then === 'starts again') history = new ChatHistory(key, identity);
    const left = await history.read();
    expect(isReported ? [after] : [before, after]).toContainEqual(left);
    // What was deleted is gone from the disk too, with the next write at the latest.
    await history.commit([text(200)]);
    await expectNoLeftovers();
    expect(isOnDisk(secret)).toBe(left.length === before.length);
  }
});

test('marks hold whoever writes them, and are only asked for where they exist', async () => {
  await storeWhole(key, texts(200));
  const history = new ChatHistory(key, identity);
  await history.read();
  const asked: string[] = [];
  const { multiGet } = keyValueStore;
  keyValueStore.multiGet = keys => {
    asked.push(...keys);
    return multiGet(keys);
  };
  await history.commit([text(200)]);
  expect(asked).toEqual([]);

  // One of a message that is there, and one of a message that is yet to come.
  await saveHistoryDeletions(keyValueStore, key, identity, [text(7), text(300)], randomBytes);
  expect((await history.read())[7]).toEqual(messageTombstone(text(7)));
  expect((await history.commit([text(300)])).filter(({ deleted }) => deleted)).toEqual(
    [text(7), text(300)].map(message => messageTombstone(message)),
  );
  expect(asked).toHaveLength(3);
  keyValueStore.multiGet = multiGet;
  expect(await storedMessages(key)).toEqual(await history.read());
});

test('many who write at once lose nothing', async () => {
  const { below, pick } = createSeededRandom(5);
  const history = new ChatHistory(key, identity);
  const second = new ChatHistory(key, identity);
  const deleted = [text(3), text(40), text(99)];
  const works: Promise<unknown>[] = [];
  for (let number = 0; number < 100; number++) {
    const added = [below(5) ? text(number) : file(number)];
    works.push(pick([() => history.commit(added), () => second.commit(added), () => storeWhole(key, added)])());
    if (number % 40 === 0) works.push(saveHistoryDeletions(keyValueStore, key, identity, deleted, randomBytes));
    if (below(3) === 0) await new Promise(resolve => setTimeout(resolve, below(3)));
  }
  await Promise.all(works);
  const stored = await history.commit([]);
  expect(stored.map(nameOf)).toEqual(texts(100).map(nameOf));
  expect(stored.filter(message => message.deleted).map(nameOf)).toEqual(deleted.map(nameOf));
  expect([await second.commit([]), await storedMessages(key)]).toEqual([stored, stored]);
});

test('what another tab stores meanwhile is kept, and its change in force', async () => {
  await storeWhole(key, texts(130));
  const history = new ChatHistory(key, identity);
  const added = text(200);
  const after = [...texts(130), text(150), added];
  const before = new Map(keyValueStore.entries);
  await storeWhole(key, [text(150)]);
  const theirs = new Map(keyValueStore.entries);
  const put = (entries: ReadonlyMap<string, string>) => {
    keyValueStore.entries.clear();
    for (const [name, stored] of entries) keyValueStore.entries.set(name, stored);
  };
  const { multiGet } = keyValueStore;
  const ways = [
    (theyStore: () => void) => history.commit([added], theyStore),
    (theyStore: () => void) => storeWhole(key, [added], theyStore),
    // They are quicker than the read of the pages.
    (theyStore: () => void) => {
      keyValueStore.multiGet = keys => {
        theyStore();
        return multiGet(keys);
      };
      return new ChatHistory(key, identity).commit([added]);
    },
  ];
  for (const way of ways) {
    put(before);
    await history.read();
    let isStored = false;
    await way(() => {
      if (!isStored) put(theirs);
      isStored = true;
    });
    keyValueStore.multiGet = multiGet;
    expect(await storedMessages(key)).toEqual(after);
    expect(await history.read()).toEqual(after);
  }
});

test('a list that was committed is still the caller’s own', async () => {
  const history = new ChatHistory(key, identity);
  const batch = [...mergeHistories([], texts(3))];
  await history.commit(batch);
  batch.length = 0;
  expect(await history.commit([text(3)])).toEqual(texts(4));
});

test('what an earlier version left of a deleted message goes with the next write', async () => {
  const left = texts(200).map((message, place) => (place === 3 ? { ...message, deleted: true } : message));
  await socialLetterStorage.change(key, () => writeLocalHistory(key, left, identity, randomBytes));
  await new ChatHistory(key, identity).commit([text(200)]);
  expect(isOnDisk('"Сообщение 3"')).toBe(false);
});

test('a damaged page is reported in words, and stays', async () => {
  await storeWhole(key, texts(3));
  const page = historyPageStorageKey(key, manifestOf(key)!.rows[0]!);
  keyValueStore.entries.set(page, '{"id":');
  await expect(new ChatHistory(key, identity).commit([text(3)])).rejects.toThrow('Данные сохранены.');
  expect(keyValueStore.entries.get(page)).toBe('{"id":');
});

test('messages that come late leave no trail of small pages', async () => {
  const history = new ChatHistory(key, identity);
  for (let number = 0; number < 1000; number++) {
    await history.commit([text(number, number % 2 ? { time: 1000 * (number - 100) } : {})]);
  }
  expect(manifestOf(key)!.rows.length).toBeLessThan((2 * 1000) / 64);
});

test('the key of a new file is sealed by itself, and joins the others once there are many', async () => {
  const history = new ChatHistory(key, identity);
  await history.commit([text(0), file(1)]);
  const { secrets } = manifestOf(key)!;
  const pending = { ...file(2), mediaDownload: 'pending' as const };
  await history.commit([pending]);
  expect([manifestOf(key)!.secrets, onDisk(fileKeysPrefix(key))]).toEqual([secrets, [expect.any(String)]]);
  expect(await new ChatHistory(key, identity).read()).toEqual(await history.read());

  const { mediaDownload: _, ...finished } = pending;
  await history.commit([finished]);
  expect((await storedMessages(key))!.at(-1)).toEqual(finished);

  const stored = await history.commit(Array.from({ length: 500 }, (_, number) => file(number + 3)));
  expect(onDisk(fileKeysPrefix(key))).toEqual([]);
  expect(await storedMessages(key)).toEqual(stored);
  expect(stored.filter(({ secureMedia }) => secureMedia)).toHaveLength(502);
});

test('progress stays, and a refused commit changes nothing', async () => {
  const history = new ChatHistory(key, identity);
  const [first] = await history.commit([text(1, { status: 'delivered', readAt: 5 })]);
  expect(await history.commit([text(1, { status: 'queued', text: 'new' })])).toEqual([{ ...first, text: 'new' }]);
  const stored = new Map(keyValueStore.entries);
  const refuse = () => {
    throw new Error('closed');
  };
  await expect(history.commit([text(2)], refuse)).rejects.toThrow('closed');
  await expect(history.commit([{ ...text(2), text: 5 as never }])).rejects.toThrow('История повреждена');
  expect(keyValueStore.entries).toEqual(stored);
  expect(await history.read()).toHaveLength(1);
});

test('only what changed in a list is committed', () => {
  const list = texts(5);
  const [changed, added] = [{ ...list[2]! }, text(9)];
  expect(changedMessages(list, list)).toEqual([]);
  expect(changedMessages(list, [...list, added])).toEqual([added]);
  expect(changedMessages(list, [list[0]!, list[1]!, changed, added, list[3]!, list[4]!])).toEqual([changed, added]);
  expect(changedMessages([], list)).toEqual(list);
});
