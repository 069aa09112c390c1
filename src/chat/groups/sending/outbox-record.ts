import type { Identity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { openStoredWire, storedWire } from '@/model/messages/groups/stored-wire';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { electBlob, guardBlob, readBlob } from './blob-space';
import type { GroupOutboxRecord } from './wire-records';

/** Where what is sent for an own message waits for the server. */
export function outboxKey({ blobPrefix }: GroupCore, messageId: string): string {
  return `${blobPrefix}outbox:${messageId}`;
}

/** Nothing when there is none. A record that can't be opened names no parts, and could never be sent. */
export async function readOutbox(chat: GroupCore, messageId: string): Promise<Partial<GroupOutboxRecord> | undefined> {
  const key = outboxKey(chat, messageId);
  try {
    return (await readBlob(chat, key)) as GroupOutboxRecord | undefined;
  } catch {
    chat.assertOpen();
    return (await chat.hub.storage.blobGet(key)) === null ? undefined : {};
  }
}

/** As what the wires that were put into the outbox lie there: whoever takes one out again needn't open it. */
const storedTexts = new WeakMap<GroupOutboxRecord, string>();

/** Puts a wire into the outbox, or gives the one that is there already. */
export async function electWire(chat: GroupCore, wire: GroupOutboxRecord): Promise<GroupOutboxRecord> {
  const { identity, storage, random } = chat.hub;
  const key = outboxKey(chat, wire.messageId);
  if (wire.format !== 2) return electBlob(chat, key, wire);
  chat.assertOpen();
  const text = storedWire(wire, identity, random);
  const stored = await storage.blobGetOrSet(key, text);
  await guardBlob(chat, key);
  if (stored !== text) return openStoredWire(stored, identity) as GroupOutboxRecord;
  storedTexts.set(wire, text);
  return wire;
}

/** Takes a wire that was sent out of the outbox, with its sealed parts. A text may have another wire there by now. */
export async function removeSentWire(chat: GroupConversation, wire: GroupOutboxRecord): Promise<void> {
  const { storage } = chat.hub;
  const { messageId: id, kind } = wire;
  const isText = kind === 'text' && !('file' in wire && wire.file);
  const text = isText ? storedTexts.get(wire) : undefined;
  const key = outboxKey(chat, id);
  if (text === undefined) await chat.removeOutbox({ id, from: 'me' }, isText ? wire.id : undefined);
  else if ((await storage.blobGet(key)) === text) await storage.blobRemove(key);
  chat.sentOutbox.delete(id);
}

/** What an app that was killed has left of messages that were sent. */
export async function clearSentOutbox(chat: GroupConversation, ids: readonly string[] = []): Promise<void> {
  for (const id of ids) chat.sentOutbox.add(id);
  for (const id of ids) {
    await chat.removeOutbox({ id, from: 'me' });
    chat.sentOutbox.delete(id);
  }
}

/** Puts a new wire in the place of an old one, unless somebody was faster. Gives what is stored then. */
export async function replaceWire(
  chat: GroupCore,
  old: GroupOutboxRecord,
  wire: GroupOutboxRecord,
): Promise<GroupOutboxRecord> {
  const { identity, storage, random } = chat.hub;
  const key = outboxKey(chat, wire.messageId);
  // Its sealed parts first: without its record nobody knows of them any more.
  await storage.blobRemovePrefix(`${chat.blobPrefix}wire:${old.id}:`);
  let held = wire;
  await storage.blobChange(key, text => {
    chat.assertOpen();
    const stored = text === null ? undefined : (openStoredWire(text, identity) as GroupOutboxRecord);
    held = stored && stored.id !== old.id ? stored : wire;
    if (text !== null && held === stored) return text;
    return wire.format === 2 ? storedWire(wire, identity, random) : encryptLocal(wire, identity, random);
  });
  await guardBlob(chat, key);
  return held;
}

/** Whether it is this very wire that waits for the server. */
export async function isInOutbox(chat: GroupCore, wire: GroupOutboxRecord, identity: Identity): Promise<boolean> {
  const text = await chat.hub.storage.blobGet(outboxKey(chat, wire.messageId));
  return text !== null && JSON.stringify(openStoredWire(text, identity)) === JSON.stringify(wire);
}
