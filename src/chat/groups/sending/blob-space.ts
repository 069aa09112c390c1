/*
 * Stores and reads the files, sealed parts and wires of a group chat as blobs whose keys name an
 * author and a message. A write encodes the value, stores it and then checks it against the stored
 * history, which removes the blob again if its message was deleted meanwhile. Since every step may
 * wait, the chat and the identity's keys are checked again after the waits. `BlobGuard` carries
 * the last successful check from one blob to the next.
 */
import { throwIfAborted } from '@/basics/abort';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { type Attachment, parseFilePart } from '@/core/formats/attachment';
import {
  encodePlainMedia,
  isPlainMediaContentKey,
  type MediaValue,
  readPlainMedia,
} from '@/core/storage/media/media-records';
import { MEDIA_REMOVED } from '@/core/storage/media/prepared-media';
import type { MediaMessageRef } from '@/core/storage/media/prepared-media-identity';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { isStoredWire, openStoredWire } from '@/model/messages/groups/stored-wire';
import type { GroupCore } from '../conversation/group-core';
import type { GroupHistoryRecord } from '../conversation/history-record';
import type { BlobGuard } from './wire-records';

const CANCELLED = 'Загрузка отменена.';
const NOT_SAVED = 'Не удалось сохранить историю. Данные не изменены.';

/** What the keys of all files of a message begin with. */
export function mediaPrefix(chat: GroupCore, { id, from, author }: MediaMessageRef): string {
  const own = from === 'me' ? chat.publicKey : undefined;
  // The chat's messages are searched only when the reference names no author and isn't the user's
  // own.
  const writer = author ?? own ?? chat.messages.find(message => message.id === id && message.from === from)?.author;
  if (!writer) throw new Error('Автор сообщения не найден.');
  // The colon at the end matters where a whole prefix is removed: without it, an id that merely
  // begins with this one would match too.
  return `${chat.blobPrefix}${writer}:${id}:`;
}

/** Fails, and removes the blob, when its message is deleted or its files were removed. */
export async function guardBlob(chat: GroupCore, key: string, guard?: BlobGuard): Promise<void> {
  try {
    chat.assertOpen();
    const record = await chat.storedRecord();
    chat.assertOpen();
    // After the chat's prefix, a key such as "K:7:part:0" gives the author "K" and the id "7".
    const [author = '', id = ''] = key.slice(chat.blobPrefix.length).split(':');
    const { identity } = chat.hub;
    const { checked } = guard ?? {};
    // The earlier check holds while the record is the very same object, so the many parts of one
    // file don't each search the history.
    const isChecked =
      checked?.record === record &&
      checked.author === author &&
      checked.id === id &&
      sameKeys(checked.identity, identity);
    if (isChecked) return;
    checkWanted(record, author, id, chat.publicKey, guard);
    // The identity is copied, because a reference to the hub's own object would match itself even
    // after its keys had changed.
    if (guard) guard.checked = { record, author, id, identity: { ...identity } };
  } catch (failure) {
    // Any failure ends here, also that of a chat closed meanwhile: the blob goes first, then the
    // caller gets the error.
    await chat.hub.storage.blobRemove(key);
    throw failure;
  }
}

export async function writeBlob(
  chat: GroupCore,
  key: string,
  value: unknown,
  signal?: AbortSignal,
  guard?: BlobGuard,
): Promise<void> {
  chat.assertOpen();
  throwIfAborted(signal, CANCELLED);
  const { identity, storage } = chat.hub;
  // Kept from before the encoding, which may take a while. If the key is another one afterwards,
  // nothing is written.
  const { historyKey } = identity;
  const text = await encodeBlob(chat, key, value, signal);
  throwIfAborted(signal, CANCELLED);
  chat.assertOpen();
  if (identity.historyKey !== historyKey) throw new Error(NOT_SAVED);
  await storage.blobSet(key, text);
  // Comes after the write on purpose: a deletion that happened during the write is then already in
  // the record, and the blob is removed again.
  await guardBlob(chat, key, guard);
}

/** Nothing when there is none. */
export async function readBlob(chat: GroupCore, key: string, signal?: AbortSignal): Promise<unknown> {
  const { identity, storage } = chat.hub;
  const text = await storage.blobGet(key);
  if (text === null) return undefined;
  const { historyKey } = identity;
  const value = await decodeBlob(chat, key, text, signal);
  throwIfAborted(signal, CANCELLED);
  chat.assertOpen();
  // What was opened under a former key is not handed out.
  if (identity.historyKey !== historyKey) throw new Error('Не удалось прочитать локальную историю.');
  return value;
}

/** The first that is stored wins, and every caller goes on with it. */
export async function electBlob<Value>(chat: GroupCore, key: string, value: Value, guard?: BlobGuard): Promise<Value> {
  const { identity, storage } = chat.hub;
  // A copy to compare with after each wait, as the hub's identity may change in place.
  const own: Identity = { ...identity };
  const check = () => {
    chat.assertOpen();
    if (!sameKeys(identity, own)) throw new Error(NOT_SAVED);
  };
  check();
  const text = await encodeBlob(chat, key, value);
  check();
  // Two callers may come with different values for one key. The storage keeps the first text and
  // gives it to both, so they go on with the same value.
  const stored = await storage.blobGetOrSet(key, text);
  await guardBlob(chat, key, guard);
  check();
  // The own text came back, so the own value stands and needs no decoding.
  if (stored === text) return value;
  const winner = await decodeBlob(chat, key, stored);
  check();
  return winner as Value;
}

/** A part of a stored file, as base64. */
export async function filePart(
  chat: GroupCore,
  message: MediaMessageRef,
  attachment: Attachment,
  index: number,
  signal?: AbortSignal,
): Promise<string> {
  // Each part is a blob of its own under the prefix of its message, such as "part:0" for the
  // first.
  const part = await readBlob(chat, `${mediaPrefix(chat, message)}part:${index}`, signal);
  if (part === undefined) throw new Error('Файл отсутствует на этом устройстве.');
  return parseFilePart(part, attachment, index);
}
/** Parts of files and recordings lie there as they are; what is on its way to the server is sealed, or lies there as `storedWire`. */
async function encodeBlob(
  { hub, publicKey }: GroupCore,
  key: string,
  value: unknown,
  signal?: AbortSignal,
): Promise<string> {
  // The key alone decides the form here, so the same key must be used for reading.
  if (isPlainMediaContentKey(key, publicKey)) return encodePlainMedia(value as MediaValue, publicKey);
  return hub.storage.blobSeal(value, hub.identity, hub.random, signal);
}

async function decodeBlob(
  { hub, publicKey }: GroupCore,
  key: string,
  text: string,
  signal?: AbortSignal,
): Promise<unknown> {
  // Stored wires are known by their text, so this comes before the look at the key.
  if (isStoredWire(text)) return openStoredWire(text, hub.identity);
  // A text under a plain key that doesn't read as plain media is still opened as a sealed one.
  const plain = isPlainMediaContentKey(key, publicKey) ? readPlainMedia(text, publicKey) : null;
  return plain ? plain.value : hub.storage.blobOpen(text, hub.identity, signal);
}

/** `author` and `id` name a message; of a wire that waits they are "outbox" and its message, of a sealed part "wire" and the wire. */
function checkWanted(
  record: GroupHistoryRecord,
  author: string,
  id: string,
  ownKey: string,
  guard: BlobGuard | undefined,
): void {
  const { messages, localMediaRemoved = [], deletions = [] } = record;
  const isRemoved = (one: { author: string; id: string }) =>
    localMediaRemoved.some(removed => removed.author === one.author && removed.id === one.id);
  // The message that a file is taken from. It must still be there, undeleted and with the same
  // attachment digest, or the blob is refused even if its own message is fine.
  const source = guard?.sourceRow;
  if (source) {
    const held = findGroupMessage(messages, source);
    const isThere =
      held &&
      !held.deleted &&
      !held.serverDeleted &&
      held.attachment?.digest === source.attachment?.digest &&
      !isRemoved(source);
    if (!isThere) throw new Error(MEDIA_REMOVED);
  }
  if (isRemoved({ author, id })) throw new Error(MEDIA_REMOVED);
  // A key "wire:7" is looked up among the user's own deletion markers and the wire ids of deleted
  // messages, "outbox:7" among the user's own messages, and any other by its author and id.
  const isGone =
    author === 'wire'
      ? deletions.some(marker => marker.sender === ownKey && marker.id === id) ||
        messages.some(({ deleted, remote }) => deleted && remote?.wireId === id)
      : author === 'outbox'
        ? findGroupMessage(messages, { author: ownKey, id })?.deleted
        : isDeleted(findGroupMessage(messages, { author, id }));
  if (isGone) throw new Error('Сообщение удалено.');
}

/**
 * A message that the history doesn't hold counts as not deleted, so files can be stored before
 * their message is.
 */
function isDeleted(message: { deleted?: boolean; serverDeleted?: boolean } | undefined): boolean {
  return Boolean(message?.deleted || message?.serverDeleted);
}
