/*
 * Works out where the prepared media of a message lies and what its file must be. `placeOf` checks
 * the parts and joins them into three keys, each beginning with the one before; the folder
 * functions cut off that beginning, hash the rest and nest the folders in the same order.
 * `describeMedia` adds the signature by which a stored file is later matched to its message.
 */
import { isHex, isIdentifier, isIntegerWithin, isTextWithin } from '@/basics/record-checks';
import { digestFile, encodeUtf8 } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { type Attachment, FILE_MAX_BYTES, parseAttachment } from '@/core/formats/attachment';
import type { VoiceMetadata } from '@/core/formats/voice-message';
import { files } from '@/platform/files';

/** One message of a chat. `author` tells the people of a group apart. */
export type MediaMessageRef = { id: string; from: 'me' | 'peer'; author?: string };

export type MediaMessage = MediaMessageRef & { attachment?: Attachment; voice?: VoiceMetadata };

/** Where a message's prepared media belongs: each key covers what the next one names. */
export type MediaPlace = { owner: string; chat: string; message: string };

/** What a prepared file must be, to be the media of its message. */
export type MediaDescription = { signature: string; bytes: number; mime: string; digest?: string; name: string };

const ROOT = `${files.documents}rivu-local-media-v1/`;
const LONGEST_SCOPE = 256;

/**
 * Each ending has to fit `FILE_NAME` in prepared-media.ts, 1 to 8 lower-case letters or digits. A
 * record that names any other file is refused when read, and its media would be prepared again
 * each time.
 */
const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ['image/jpeg', 'jpg'],
  ['image/png', 'png'],
  ['image/webp', 'webp'],
  ['image/heic', 'heic'],
  ['image/heif', 'heif'],
  ['image/gif', 'gif'],
  ['image/avif', 'avif'],
  ['video/mp4', 'mp4'],
  ['video/quicktime', 'mov'],
  ['video/webm', 'webm'],
  ['video/ogg', 'ogg'],
  ['audio/webm', 'webm'],
  ['audio/ogg', 'ogg'],
  ['audio/mp4', 'm4a'],
  ['audio/mpeg', 'mp3'],
  ['application/pdf', 'pdf'],
]);

export function extension(mime: string): string {
  return EXTENSIONS.get(mime) ?? 'bin';
}

/** Under which name a recording is played and shared. */
export function voiceFileName(mime: string): string {
  if (mime.includes('webm')) return 'voice.webm';
  return mime.includes('ogg') ? 'voice.ogg' : 'voice.m4a';
}

export function ownerOf(identity: Pick<Identity, 'publicKey'>): string {
  if (!isIdentifier(identity.publicKey, 64)) throw new Error('Неверный профиль.');
  return identity.publicKey;
}

export function placeOf(identity: Pick<Identity, 'publicKey'>, scope: string, message: MediaMessageRef): MediaPlace {
  const owner = ownerOf(identity);
  const { id, from, author } = message;
  const isSound =
    isHex(id, 32) && (from === 'me' || from === 'peer') && (author === undefined || isIdentifier(author, 64));
  if (!isSound) throw new Error('Неверное сообщение.');
  if (!isTextWithin(scope, 1, LONGEST_SCOPE)) throw new Error('Неверный диалог.');
  // Owner O, scope "personal:P", a received message M: the keys are "O", "O:personal:P" and
  // "O:personal:P:peer:M". In a group the author stands in place of "peer", so equal ids from two
  // people don't meet.
  return { owner, chat: `${owner}:${scope}`, message: `${owner}:${scope}:${author ?? from}:${id}` };
}

export function ownerFolder(owner: string): string {
  return `${ROOT}${owner}/`;
}

/**
 * The 1 skips the colon after the owner: "O:personal:P" leaves "personal:P" to be hashed.
 */
export async function chatFolder({ owner, chat }: Pick<MediaPlace, 'owner' | 'chat'>): Promise<string> {
  return `${ownerFolder(owner)}${await nameFor(chat.slice(owner.length + 1))}/`;
}

export async function messageFolder(place: MediaPlace): Promise<string> {
  return `${await chatFolder(place)}${await nameFor(place.message.slice(place.chat.length + 1))}/`;
}

/**
 * A digest as folder name has the same length for any scope, and lets no character of the text
 * into the path.
 */
function nameFor(text: string): Promise<string> {
  return digestFile(encodeUtf8(text));
}

/** Fails for a message without sound media. */
export function describeMedia({ attachment, voice }: Pick<MediaMessage, 'attachment' | 'voice'>): MediaDescription {
  // An attachment wins over a voice. Its name is left out of the signature, so a file prepared
  // under another name still matches.
  if (attachment) {
    const { digest, mime, bytes, name } = parseAttachment(attachment);
    return { signature: JSON.stringify(['attachment', digest, mime, bytes]), bytes, mime, digest, name };
  }
  // The type must be bare and in lower case: "audio/ogg" passes, "audio/ogg;codecs=opus" doesn't.
  // A length of 0 is allowed.
  if (
    !voice ||
    typeof voice.mime !== 'string' ||
    !/^audio\/[a-z0-9.+-]+$/.test(voice.mime) ||
    !isIntegerWithin(voice.bytes, 0, FILE_MAX_BYTES)
  ) {
    throw new Error('Неверное аудиосообщение.');
  }
  // No digest is known for a recording, so its duration helps to tell it from another of the same
  // type and length.
  const { mime, bytes, duration } = voice;
  return { signature: JSON.stringify(['voice', mime, bytes, duration]), bytes, mime, name: voiceFileName(mime) };
}
