import { isIdentifier, isIntegerWithin, isRecord, isTime } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import { hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { groupId } from '@/model/messages/groups/group-record';
import type { MessageOptions } from '@/model/messages/message-records';
import { files } from '@/platform/files';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { incomingShares, type SharedContent } from '@/platform/shared-content';

/** What was picked in a chat also says how it is to be sent. */
export type SendingFile = SharedContent['files'][number] & Partial<Omit<PickedFile, 'cleanCopy'>>;
/**
 * What becomes one message. The message gets this id: so it can't come twice. One that had its place keeps the time of that.
 * `attempts`: so many runs have begun to prepare it anew.
 */
export type SendingItem = { readonly id: string; readonly time?: number | undefined; readonly attempts?: number } & (
  | { readonly text: string; readonly file?: undefined }
  | { readonly text?: undefined; readonly file: SendingFile }
);

/** What is on its way into a chat, or becomes a status: it was picked here, or another app has shared it into this one. */
export type Sending = {
  readonly id: string;
  /** The key of the contact or the id of the group that it goes to, and when they were chosen. */
  readonly to?: string;
  readonly since?: number;
  /** It was picked in the chat itself: it goes there, or nowhere. */
  readonly isPicked?: true;
  readonly options?: MessageOptions | undefined;
  /** The epochs of those who were in the group. */
  readonly audience?: readonly string[] | undefined;
  /** What their chat doesn't have yet. */
  readonly items: readonly SendingItem[];
};

const keyOf = ({ publicKey }: Identity) => `roda.shared-in.v1:${publicKey}`;
const writes = createSerialQueue();
export const newId = () => hex(randomBytes(16));

/** Takes over what other apps have shared meanwhile, and gives back all that still waits, the oldest first. */
export async function collectSendings(identity: Identity): Promise<readonly Sending[]> {
  const keep = async ({ id, texts, files: shared }: SharedContent) => {
    const items = [...texts.flatMap(messagesOf), ...shared.map(file => ({ id: newId(), file }))];
    await changeSendings(identity, known =>
      known.some(sending => sending.id === id) ? known : [...known, { id, items }],
    );
  };
  while (await incomingShares.take(keep));
  const waiting = await changeSendings(identity, known => known);
  // Copies go after a day: what can't be sent any more is not asked about, and a status is over by then. Chats tell of theirs.
  const isSilent = ({ to = identity.publicKey }: Sending) => to === identity.publicKey;
  const gone: SendingItem[] = [];
  for (const item of waiting.filter(isSilent).flatMap(({ items }) => items)) {
    if (item.file && !(await files.info(item.file.uri))) gone.push(item);
  }
  return gone.length ? changeSendings(identity, without(gone)) : waiting;
}

/** For `changeSendings`: takes these items out. */
export function without(gone: readonly SendingItem[]): (sendings: readonly Sending[]) => readonly Sending[] {
  const ids = new Set(gone.map(({ id }) => id));
  return sendings => sendings.map(sending => ({ ...sending, items: sending.items.filter(({ id }) => !ids.has(id)) }));
}

/** Stores what `change` makes of all that waits. It is sealed: other apps may share what is private. */
export function changeSendings(
  identity: Identity,
  change: (sendings: readonly Sending[]) => readonly Sending[],
): Promise<readonly Sending[]> {
  const key = keyOf(identity);
  return writes.run(key, async () => {
    const stored = await keyValueStore.getItem(key);
    const known = stored === null ? [] : parseSendings(stored, identity);
    const changed = change(known);
    if (changed === known) return known;
    const next = changed.filter(({ items }) => items.length);
    if (next.length) await keyValueStore.setItem(key, encryptLocal(next, identity, randomBytes));
    else await keyValueStore.removeItem(key);
    return next;
  });
}

/** A long text takes several messages. None ends within a character. */
function messagesOf(text: string): SendingItem[] {
  const items: SendingItem[] = [];
  for (let start = 0; start < text.length; ) {
    let end = start + MESSAGE_TEXT_LIMIT;
    if (/[\uD800-\uDBFF]/.test(text.charAt(end - 1)) && end < text.length) end--;
    const part = text.slice(start, end).trim();
    if (part) items.push({ id: newId(), text: part });
    start = end;
  }
  return items;
}

/** What can't be read is gone: it would stand before all later ones. */
function parseSendings(text: string, identity: Identity): readonly Sending[] {
  try {
    const sendings = decryptLocal(text, identity);
    return Array.isArray(sendings) && sendings.every(isSending) ? sendings : [];
  } catch {
    return [];
  }
}

function isSending(value: unknown): value is Sending {
  if (!isRecord(value) || !isIdentifier(value.id, 32) || !Array.isArray(value.items)) return false;
  const isSent = (isIdentifier(value.to, 64) || groupId(value.to)) && isTime(value.since);
  return (isSent || (value.to === undefined && value.since === undefined)) && value.items.every(isItem);
}

function isItem(value: unknown): value is SendingItem {
  if (!isRecord(value) || !isIdentifier(value.id, 32)) return false;
  const { text, file, time, attempts = 0 } = value;
  if ((time !== undefined && !isTime(time)) || !isIntegerWithin(attempts, 0)) return false;
  if (file === undefined) return typeof text === 'string';
  return (
    isRecord(file) &&
    [file.uri, file.name, file.mime].every(part => typeof part === 'string') &&
    isIntegerWithin(file.size, 0)
  );
}
