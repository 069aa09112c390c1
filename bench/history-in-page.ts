import { idOf } from '@/basics/numbered-ids.fixture';
import { type Identity, makeIdentity } from '@/core/crypto/identity';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { ChatHistory } from '@/model/messages/local/chat-history';
import type { ChatMessage } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';

export type StoredChat = { identity: Identity; key: string; length: number };

export type Times = {
  /** Milliseconds of each try. */
  row: number[];
  /** A row with another one beside it that is as long as the manifest. */
  rows: number[];
  text: number[];
  file: number[];
  /** To open the chat after a start, and the first text then. */
  open: number;
  first: number;
  /** Characters that one text writes on average, beside the manifest. */
  written: number;
};

const [digest, room, senderDevice] = ['d'.repeat(64), 'e'.repeat(64), 'f'.repeat(32)];

function message(index: number, isFile = false): ChatMessage {
  const id = idOf(index + 1);
  const text: ChatMessage = { id, from: 'me', text: '', status: 'sent', time: 1_760_000_000_000 + index };
  if (!isFile) return { ...text, text: `Сообщение ${index}: увидимся завтра у входа?` };
  const attachment = { name: 'a.pdf', mime: 'application/pdf', bytes: 10, parts: 1, digest, kind: 'file' as const };
  const secureMedia = { v: 3 as const, id, room, senderDevice, bytes: 10, parts: 1, digest, key: 'a'.repeat(64) };
  return { ...text, attachment, secureMedia, secureRoom: room, secureSender: senderDevice };
}

/** A chat of which every tenth message is a file. */
export async function storeChat(length: number): Promise<StoredChat> {
  const identity = makeIdentity(randomBytes);
  const key = `roda.history.v1:${identity.publicKey}:${makeIdentity(randomBytes).publicKey}:vps-relay`;
  const messages = Array.from({ length }, (_, index) => message(index, index % 10 === 5));
  await socialLetterStorage.change(key, () => writeLocalHistory(key, messages, identity, randomBytes));
  return { identity, key, length };
}

/** Adds to a chat of which nothing is known yet. */
export async function addMessages({ identity, key, length }: StoredChat): Promise<Times> {
  const history = new ChatHistory(key, identity);
  let next = length;
  const addOne = (isFile: boolean) => history.commit([message(next++, isFile)]);
  const add = () => addOne(false);
  const time = async (work: () => Promise<unknown>) => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };

  const open = await time(() => history.read());
  const times: Times = { row: [], rows: [], text: [], file: [], open, first: await time(add), written: 0 };
  const manifest = (await keyValueStore.getItem(key))!;
  const row = () => [`row:${next}`, JSON.stringify(message(next))] as const;
  const ways = [
    async () => times.row.push(await time(() => keyValueStore.write([row()]))),
    async () => times.rows.push(await time(() => keyValueStore.write([row(), ['manifest', next + manifest]]))),
    async () => times.text.push(await time(add)),
    async () => times.file.push(await time(() => addOne(true))),
  ];
  // They take turns, and each comes first as often as the others.
  for (let round = 0; round < 99; round++) {
    for (let turn = 0; turn < ways.length; turn++) await ways[(round + turn) % ways.length]!();
  }

  const { write } = keyValueStore;
  keyValueStore.write = (changes, condition) => {
    for (const [name, text] of changes) if (name !== key) times.written += text?.length ?? 0;
    return write(changes, condition);
  };
  // So many fill one page.
  const count = 64;
  for (let added = 0; added < count; added++) await add();
  times.written = Math.round(times.written / count);
  keyValueStore.write = write;

  history.close();
  const stored = new ChatHistory(key, identity);
  if ((await stored.read()).length !== next) throw new Error('Messages are missing.');
  stored.close();
  return times;
}
