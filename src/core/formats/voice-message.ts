import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { base64Size } from '@/core/crypto/codecs';

/** The largest recording that a secure chat carries inside the message. Larger ones are uploaded on their own. */
export const VOICE_INLINE_MAX_BYTES = 512_000;
export const VOICE_MAX_BYTES = 2_750_000;
/** The recorder stops here. It may stop a little late, so parsers accept two seconds more. */
export const VOICE_MAX_MS = 300_000;
/** The longest clear packet that is sealed or opened: it holds the largest recording as base64. */
export const VOICE_MAX_CLEAR_BYTES = 3_750_000;
/** The hex length of a sealed packet of `VOICE_MAX_CLEAR_BYTES` with its authenticator. */
export const VOICE_MAX_CIPHER_HEX = 2 * (VOICE_MAX_CLEAR_BYTES + 16);

export type VoiceMime = 'audio/mp4' | 'audio/webm' | 'audio/ogg';

/** A recording without its sound, as chat histories keep it. */
export type VoiceMetadata = {
  mime: VoiceMime;
  /** Milliseconds, not always whole. */
  duration: number;
  bytes: number;
};

export type VoiceMessage = VoiceMetadata & { base64: string };

const DAMAGED = 'Повреждённое голосовое сообщение.';

const MIME_OF_RECORDER: ReadonlyMap<string, VoiceMime> = new Map([
  ['audio/mp4', 'audio/mp4'],
  ['video/mp4', 'audio/mp4'],
  ['audio/x-m4a', 'audio/mp4'],
  ['audio/webm', 'audio/webm'],
  ['audio/ogg', 'audio/ogg'],
]);

export function parseVoiceMetadata(value: unknown): VoiceMetadata {
  if (!isRecord(value)) throw new Error(DAMAGED);
  const { mime, duration, bytes } = value;
  if (
    (mime !== 'audio/mp4' && mime !== 'audio/webm' && mime !== 'audio/ogg') ||
    typeof duration !== 'number' ||
    !(duration > 0 && duration <= VOICE_MAX_MS + 2000) ||
    !isIntegerWithin(bytes, 1, VOICE_MAX_BYTES)
  ) {
    throw new Error(DAMAGED);
  }
  return { mime, duration, bytes };
}

/** Checks that the base64 text holds exactly `bytes` bytes, without decoding it. */
export function parseVoice(value: unknown): VoiceMessage {
  const metadata = parseVoiceMetadata(value);
  const { base64 } = value as { base64?: unknown };
  if (typeof base64 !== 'string' || base64Size(base64) !== metadata.bytes) throw new Error(DAMAGED);
  return { ...metadata, base64 };
}

/** The type under which a recording is kept, from the container types that the recorder reports. */
export function recordingMime(types: readonly string[]): VoiceMime {
  for (const type of types) {
    const mime = MIME_OF_RECORDER.get(type.split(';')[0]!.trim().toLowerCase());
    if (mime) return mime;
  }
  throw new Error('Браузер вернул неподдерживаемый формат аудиозаписи.');
}
