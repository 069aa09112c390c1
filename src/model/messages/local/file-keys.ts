import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import type { MessageEdit } from '@/core/storage/history/message-pages';
import { type KeyValueChange, keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { sameRecord } from '../history-lists';
import { type ChatMessage, type HistoryRef, historyKey } from '../message-records';

/*
 * The side record with the keys of a chat's files is sealed as a whole: to add one takes the longer the more there are. So
 * the keys that came last lie beside the history, each in a record of its own, and join the side record many at a time.
 * Until then the pages have those messages without what is here, in a form that can be read by itself.
 */
type FileKey = Pick<ChatMessage, 'secureMedia' | 'mediaDownload'>;

/** By the name of `historyKey`. */
export type FileKeys = ReadonlyMap<string, FileKey>;

const MOST_BESIDE = 500;

export const fileKeysPrefix = (historyPath: string) => `${historyPath}:file-key:`;

/** The keys that lie beside a history; `stored` names their records where they are known. */
export async function readFileKeys(
  historyPath: string,
  identity: Identity,
  stored?: readonly string[],
): Promise<FileKeys> {
  const prefix = fileKeysPrefix(historyPath);
  const names = stored ?? (await keyValueStore.getKeys(prefix));
  const records = names.length ? await keyValueStore.multiGet(names) : [];
  return new Map(
    records.flatMap(([name, sealed]) =>
      sealed === null ? [] : [[name.slice(prefix.length), decryptLocal(sealed, identity) as FileKey]],
    ),
  );
}

/** The stored messages with their keys. One that has its key already, or needs none any more, stays as it is. */
export function withFileKeys(messages: readonly unknown[], keys: FileKeys): readonly unknown[] {
  if (!keys.size) return messages;
  return messages.map(message => {
    const key = isRecord(message) && keys.get(historyKey(message as ChatMessage));
    return key && isMissing(message as UnknownRecord, key) ? { ...(message as UnknownRecord), ...key } : message;
  });
}

function isMissing({ deleted, secureMedia, attachment }: UnknownRecord, key: FileKey): boolean {
  return !deleted && !secureMedia && isRecord(attachment) && attachment.digest === key.secureMedia?.digest;
}

/** The message as its page has it while its key lies beside. */
export function withoutFileKey({
  secureMedia: _,
  mediaDownload: __,
  ...message
}: ChatMessage): Omit<ChatMessage, keyof FileKey> {
  return message;
}

/** For messages that were deleted in another way than by an edit. */
export async function removeFileKeys(historyPath: string, deleted: readonly HistoryRef[]): Promise<void> {
  const gone = new Set(deleted.map(message => fileKeysPrefix(historyPath) + historyKey(message)));
  const stored = await keyValueStore.getKeys(fileKeysPrefix(historyPath));
  await keyValueStore.multiRemove(stored.filter(name => gone.has(name)));
}

/** Whose keys lie beside the history after these edits, and the records that come and go for that. */
export function fileKeysAfter(
  historyPath: string,
  identity: Identity,
  { pages, fileKeys }: { pages: readonly unknown[]; fileKeys: ReadonlySet<string> },
  edits: readonly MessageEdit<ChatMessage>[],
): { beside: ReadonlySet<string>; changes: readonly KeyValueChange[] } {
  const prefix = fileKeysPrefix(historyPath);
  // What makes all pages anew makes the side record anew, too.
  if (!pages.length) return { beside: new Set(), changes: [] };
  const beside = new Set(fileKeys);
  const changes: KeyValueChange[] = [];
  for (const { before, after } of edits) {
    const name = historyKey(after);
    const wasBeside = fileKeys.has(name);
    if (!mayLieBeside(after) || (before?.secureMedia && !wasBeside)) {
      if (beside.delete(name)) changes.push([prefix + name, null]);
    } else if (!wasBeside || !sameRecord(keyOf(before!), keyOf(after))) {
      beside.add(name);
      changes.push([prefix + name, encryptLocal(keyOf(after), identity, randomBytes)]);
    }
  }
  if (beside.size <= MOST_BESIDE) return { beside, changes };
  return { beside: new Set(), changes: [...fileKeys].map(name => [prefix + name, null]) };
}

function keyOf({ secureMedia, mediaDownload }: ChatMessage): FileKey {
  return { secureMedia, ...(mediaDownload && { mediaDownload }) };
}

/** Without its key a streamed video could not be read. */
function mayLieBeside({ deleted, secureMedia, mediaV2, mediaV2NativeOnly }: ChatMessage): boolean {
  return !deleted && secureMedia !== undefined && !mediaV2 && !mediaV2NativeOnly;
}
