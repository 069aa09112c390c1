import { decodeBase64 } from '@/core/crypto/codecs';
import { type Attachment, cachedFilePart } from '@/core/formats/attachment';
import { parseVoice, type VoiceMessage } from '@/core/formats/voice-message';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { mediaPrefix, readBlob } from '../sending/blob-space';
import { assertMessageAvailable, checkMediaCancelled } from './file-checks';

/** A part that is on this device. One that is damaged counts as missing: the file could never be had otherwise. */
export async function readStoredPart(
  chat: GroupCore,
  message: GroupMessage,
  file: Attachment,
  index: number,
  signal: AbortSignal | undefined,
): Promise<Uint8Array | undefined> {
  const part = await readSound(chat, message, `part:${index}`, signal, value => cachedFilePart(value, file, index));
  return part === undefined ? undefined : decodeBase64(part);
}

/** The same for a recording. */
export function readStoredVoice(
  chat: GroupCore,
  message: GroupMessage,
  signal: AbortSignal | undefined,
): Promise<VoiceMessage | undefined> {
  return readSound(chat, message, 'voice', signal, value => (value === undefined ? undefined : parseVoice(value)));
}

async function readSound<Value>(
  chat: GroupCore,
  message: GroupMessage,
  name: string,
  signal: AbortSignal | undefined,
  parse: (value: unknown) => Value,
): Promise<Value | undefined> {
  const key = `${mediaPrefix(chat, message)}${name}`;
  const value = await readBlob(chat, key, signal)
    .then(parse)
    .catch(() => undefined);
  // What ended the reading may be no damage.
  checkMediaCancelled(signal);
  assertMessageAvailable(chat, message);
  return value;
}
