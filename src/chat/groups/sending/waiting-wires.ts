import type { Identity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { openStoredWire, storedWire } from '@/model/messages/groups/stored-wire';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { electBlob, guardBlob, readBlob } from './blob-space';
import type { OrdinaryWire } from './wire-records';

/** Where the wire of an own message waits for the server. */
export function waitingWireKey({ blobPrefix }: GroupCore, messageId: string): string {
  return `${blobPrefix}outbox:${messageId}`;
}

/** Nothing when there is none. A record that can't be opened names no parts, and could never be sent. */
export async function readWaitingWire(chat: GroupCore, messageId: string): Promise<Partial<OrdinaryWire> | undefined> {
  const key = waitingWireKey(chat, messageId);
  try {
    return (await readBlob(chat, key)) as OrdinaryWire | undefined;
  } catch {
    chat.assertOpen();
    return (await chat.hub.storage.blobGet(key)) === null ? undefined : {};
  }
}

/** Under which id the server may know a message: an own one can have come there without a reply. */
export async function wireIdOf(chat: GroupCore, message: GroupMessage): Promise<string | undefined> {
  if (message.remote) return message.remote.wireId;
  if (message.from !== 'me') return undefined;
  return (await readWaitingWire(chat, message.id))?.id;
}

/** Removes the wire of an own message, with its sealed parts. With `wireId` only if it still waits under that name. */
export async function removeWaitingWire(
  chat: GroupCore,
  { id, from }: Pick<GroupMessage, 'id' | 'from'>,
  wireId?: string,
): Promise<void> {
  if (from !== 'me') return;
  const { storage } = chat.hub;
  const stored = await readWaitingWire(chat, id);
  if (!stored || (wireId !== undefined && stored.id !== wireId)) return;
  const isText = wireId !== undefined && stored.kind === 'text' && !('file' in stored && stored.file);
  // The record last: it names the parts.
  if (!isText && stored.id) await storage.blobRemovePrefix(`${chat.blobPrefix}wire:${stored.id}:`);
  await storage.blobRemove(waitingWireKey(chat, id));
}

/** As what the wires that were put there are stored: whoever takes one out again needn't open it. */
const storedTexts = new WeakMap<OrdinaryWire, string>();

/** Stores a wire until the server has it, or gives the one that waits already. */
export async function electWire(chat: GroupCore, wire: OrdinaryWire): Promise<OrdinaryWire> {
  const { identity, storage, random } = chat.hub;
  const key = waitingWireKey(chat, wire.messageId);
  if (wire.format !== 2) return electBlob(chat, key, wire);
  chat.assertOpen();
  const text = storedWire(wire, identity, random);
  const stored = await storage.blobGetOrSet(key, text);
  await guardBlob(chat, key);
  if (stored !== text) return openStoredWire(stored, identity) as OrdinaryWire;
  storedTexts.set(wire, text);
  return wire;
}

/** Removes a wire that was sent, with its sealed parts. A text may have another wire there by now. */
export async function removeSentWire(chat: GroupCore, wire: OrdinaryWire): Promise<void> {
  const { storage } = chat.hub;
  const { messageId: id, kind } = wire;
  const isText = kind === 'text' && !('file' in wire && wire.file);
  const text = isText ? storedTexts.get(wire) : undefined;
  const key = waitingWireKey(chat, id);
  if (text === undefined) await removeWaitingWire(chat, { id, from: 'me' }, isText ? wire.id : undefined);
  else if ((await storage.blobGet(key)) === text) await storage.blobRemove(key);
}

/** Puts a new wire in the place of an old one, unless somebody was faster. Gives what is stored then. */
export async function replaceWire(chat: GroupCore, old: OrdinaryWire, wire: OrdinaryWire): Promise<OrdinaryWire> {
  const { identity, storage, random } = chat.hub;
  const key = waitingWireKey(chat, wire.messageId);
  // Its sealed parts first: without its record nobody knows of them any more.
  await storage.blobRemovePrefix(`${chat.blobPrefix}wire:${old.id}:`);
  let held = wire;
  await storage.blobChange(key, text => {
    chat.assertOpen();
    const stored = text === null ? undefined : (openStoredWire(text, identity) as OrdinaryWire);
    held = stored && stored.id !== old.id ? stored : wire;
    if (text !== null && held === stored) return text;
    return wire.format === 2 ? storedWire(wire, identity, random) : encryptLocal(wire, identity, random);
  });
  await guardBlob(chat, key);
  return held;
}

/** Whether it is this very wire that waits for the server. */
export async function isWaitingWire(chat: GroupCore, wire: OrdinaryWire, identity: Identity): Promise<boolean> {
  const text = await chat.hub.storage.blobGet(waitingWireKey(chat, wire.messageId));
  return text !== null && JSON.stringify(openStoredWire(text, identity)) === JSON.stringify(wire);
}
