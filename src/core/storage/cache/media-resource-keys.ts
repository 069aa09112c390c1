import { sha512 } from '@noble/hashes/sha2.js';
import { encodeMediaBase64, encodeUtf8 } from '@/core/crypto/codecs';
import type { SecureMedia } from '@/core/formats/secure-media';
import type { MediaMessage } from '@/core/storage/media/prepared-media-identity';

/** What a message says of its media, and of how long it may be shown. */
export type ResourceMessage = MediaMessage & {
  deleted?: boolean;
  statusStory?: { expiresAt: number };
  mediaV2?: { state: 'open' | 'final' };
  secureRoom?: string;
  secureSender?: string;
  secureMedia?: SecureMedia;
  secureFailure?: string;
};

const VOICE = 'voice:';
const ATTACHMENT = 'attachment:';

/** Two messages with the same key show the same media. */
export function mediaResourceKey(message: ResourceMessage): string {
  if (isVoice(message)) return VOICE + voiceMediaIdentity(message);
  return `${senderOf(message)}:${message.attachment?.digest ?? ''}`;
}

export function voiceMessageIdentity({ author, from, id }: ResourceMessage): string {
  return JSON.stringify([author ?? from, from, id]);
}

/** Also changes when the recording of a message is another one, or comes by another way. */
export function voiceMediaIdentity(message: ResourceMessage): string {
  const { voice, secureRoom, secureSender, secureMedia, secureFailure } = message;
  return JSON.stringify([
    voiceMessageIdentity(message),
    voice?.mime,
    voice?.bytes,
    voice?.duration,
    secureRoom,
    secureSender,
    secureMedia && digestOf(secureMedia),
    secureFailure,
  ]);
}

const digests = new WeakMap<SecureMedia, { text: string; digest: string }>();

/** The descriptor holds the key of the file, which has no place in a key of a cache. */
function digestOf(media: SecureMedia): string {
  const { v, id, room, senderDevice, bytes, parts, digest, key } = media;
  const text = JSON.stringify([v, id, room, senderDevice, bytes, parts, digest, key]);
  const known = digests.get(media);
  if (known?.text === text) return known.digest;
  const fresh = encodeMediaBase64(sha512(encodeUtf8(text)));
  digests.set(media, { text, digest: fresh });
  return fresh;
}

/**
 * Those of the cached keys whose media the messages still show. `memo` remembers where in the list each was found, so
 * that the usual call looks at few messages. With `now`, expired statuses count as gone.
 */
export function retainedMediaResourceKeys(
  keys: readonly string[],
  messages: readonly ResourceMessage[],
  keyOf: (message: ResourceMessage) => string,
  memo: Map<string, number> = new Map(),
  now?: number,
): Set<string> {
  const kept = new Set<string>();
  for (const key of memo.keys()) if (!keys.includes(key)) memo.delete(key);

  const undecided = new Set<string>();
  const wanted = new Set<string>();
  for (const key of keys) {
    const candidate = candidateOfKey(key);
    if (candidate === undefined) continue;
    const message = messages[memo.get(key) ?? -1];
    if (message && isShown(message, now) && candidateOf(message) === candidate && keyOf(message) === key) {
      kept.add(key);
      continue;
    }
    memo.delete(key);
    undecided.add(key);
    wanted.add(candidate);
  }
  for (let index = 0; index < messages.length && undecided.size > 0; index++) {
    const message = messages[index]!;
    if (!isShown(message, now) || !wanted.has(candidateOf(message))) continue;
    const key = keyOf(message);
    if (!undecided.delete(key)) continue;
    kept.add(key);
    memo.set(key, index);
  }
  return kept;
}

function isShown({ deleted, voice, attachment, statusStory }: ResourceMessage, now: number | undefined): boolean {
  if (deleted || !(voice || attachment)) return false;
  return !statusStory || now === undefined || statusStory.expiresAt > now;
}

/** Names the message of a key without its media: cheap to build for a whole chat. */
function candidateOf(message: ResourceMessage): string {
  return isVoice(message) ? VOICE + voiceMessageIdentity(message) : ATTACHMENT + senderOf(message);
}

function candidateOfKey(key: string): string | undefined {
  if (!key.startsWith(`${VOICE}[`)) return ATTACHMENT + key.slice(0, key.lastIndexOf(':'));
  try {
    const [message]: unknown[] = JSON.parse(key.slice(VOICE.length));
    return typeof message === 'string' ? VOICE + message : undefined;
  } catch {
    return undefined;
  }
}

function isVoice({ voice, attachment }: ResourceMessage): boolean {
  return voice !== undefined && attachment === undefined;
}

function senderOf({ author, from, id }: ResourceMessage): string {
  return `${author ?? from}:${from}:${id}`;
}
