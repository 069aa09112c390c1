import { makeIdentity } from '@/core/crypto/identity';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { compare } from './compare';

const identity = makeIdentity(randomBytes);
const ADDED = 64;

function message(index: number) {
  return {
    id: index.toString(16).padStart(32, '0'),
    from: index % 2 ? 'me' : 'peer',
    text: `Сообщение ${index}: увидимся завтра у входа?`,
    status: 'delivered',
    time: 1_760_000_000_000 + index,
    // Every tenth brings a file with its key.
    ...(index % 10 ? {} : { secureMedia: { id: index, key: 'a'.repeat(64) } }),
  };
}

let read = 0;
let written = 0;
let keys = 0;
const { getItem, multiGet } = keyValueStore;
keyValueStore.getItem = async key => {
  const text = await getItem(key);
  read += text?.length ?? 0;
  return text;
};
keyValueStore.multiGet = async wanted => {
  const found = await multiGet(wanted);
  for (const [, text] of found) read += text?.length ?? 0;
  return found;
};
keyValueStore.beforeWrite = (_key, value) => {
  if (value === null) return;
  keys++;
  written += value.length;
};

const table: Record<string, Record<string, number>> = {};
for (const length of [1000, 100_000]) {
  const key = `roda.history.v1:${identity.publicKey}:${makeIdentity(randomBytes).publicKey}:vps-relay`;
  const history = Array.from({ length }, (_, index) => message(index));
  const write = () => writeLocalHistory(key, history, identity, randomBytes);
  const add = async (index: number) => {
    history.push(message(index));
    const text = write();
    await socialLetterStorage.change(key, () => text);
  };
  await socialLetterStorage.change(key, write);
  await add(1);

  const count = async (index: number) => {
    read = written = keys = 0;
    for (let added = 0; added < ADDED; added++) await add(index);
    const manifest = keyValueStore.entries.get(key)!.length;
    return {
      'keys written': keys / ADDED,
      'characters written': Math.round(written / ADDED),
      'of these in the manifest': manifest,
      'characters read': Math.round(read / ADDED),
    };
  };
  table[`one text after ${length}`] = await count(1);
  table[`one file after ${length}`] = await count(10);

  if (length < 100_000) continue;
  // What the storage adds to the work of putting the history into words.
  await compare('one text after 100000', { wanted: 1 / 2, baseline: write, candidate: () => add(1) });
}
console.table(table);

// The manifest names every page, so it grows with the chat. Nothing else may.
const [short, long] = [1000, 100_000].map(length => {
  const counts = table[`one text after ${length}`]!;
  return counts['characters written']! - counts['of these in the manifest']!;
});
if (long! > 1.2 * short!)
  throw new Error(`One text writes ${long} characters to a long chat, ${short} to a short one.`);
