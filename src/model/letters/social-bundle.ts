import { isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import {
  type AttachmentKind,
  attachmentMaxBytes,
  ENVELOPE_BUNDLE_MIME,
  ORDINARY_VIDEO_MAX_BYTES,
  partCount,
} from '@/core/formats/attachment-limits';
import { VOICE_MAX_MS } from '@/core/formats/voice-message';
import { type VoiceWaveform, validVoiceWaveform } from './voice-waveform';

export const SOCIAL_MEDIA_LIMIT = 10;

export const MEDIUM_KINDS = ['image', 'video', 'audio', 'file'] as const;
export const VIDEO_SHAPES = ['round', 'original'] as const;
const AUDIO_TYPES = ['mp4', 'mpeg', 'wav', 'x-wav', 'aac', 'webm', 'ogg', 'flac', 'x-m4a'].map(type => `audio/${type}`);
// untranslated: every version of the app sends this name
const FILE_NAME = 'Вложения конверта.roda';

/** What a sound is in a letter: one that not everybody can play is a file like any other. */
export const soundKind = (mime: string) => (AUDIO_TYPES.includes(mime) ? 'audio' : 'file');

/** What a medium of a letter is, wherever its bytes lie. */
export type DescribedMedium = {
  name: string;
  mime: string;
  kind: (typeof MEDIUM_KINDS)[number];
  videoShape?: (typeof VIDEO_SHAPES)[number];
  /** Milliseconds, of a video or a sound. */
  duration?: number;
  /** Of a sound. */
  waveform?: VoiceWaveform;
};

/** One of the media that travel in the one file of a letter: where it lies there, and what it is. */
export type SocialBundleItem = DescribedMedium & { bytes: number; offset: number };

export type SocialBundle = {
  attachment: { meta: Attachment; bytes: Uint8Array };
  bundle: SocialBundleItem[];
};

/** Joins the media of a letter into one file. `digest` gives its SHA-256 as hex. */
export async function buildSocialBundle(
  items: readonly (DescribedMedium & { data: Uint8Array })[],
  digest: (bytes: Uint8Array) => Promise<string>,
): Promise<SocialBundle> {
  const total = items.reduce((sum, { data }) => sum + data.length, 0);
  if (items.length < 1 || items.length > SOCIAL_MEDIA_LIMIT || total > ORDINARY_VIDEO_MAX_BYTES) {
    throw new Error('До 10 вложений, не более 100 МБ вместе.');
  }
  const bytes = new Uint8Array(total);
  let offset = 0;
  const described = items.map(({ data, ...medium }) => {
    const kind = medium.kind === 'audio' ? soundKind(medium.mime) : medium.kind;
    const item = { ...medium, kind, bytes: data.length, offset };
    bytes.set(data, offset);
    offset += data.length;
    return item;
  });
  const meta = parseAttachment({
    name: FILE_NAME,
    mime: ENVELOPE_BUNDLE_MIME,
    bytes: total,
    parts: partCount(total),
    digest: await digest(bytes),
    kind: 'file',
  });
  return { attachment: { meta, bytes }, bundle: parseSocialBundle(described, meta) };
}

/** The media of a letter. They must fill its file exactly, one behind the other. */
export function parseSocialBundle(list: unknown, file: Attachment | undefined): SocialBundleItem[] {
  if (
    file?.kind !== 'file' ||
    file.mime !== ENVELOPE_BUNDLE_MIME ||
    !Array.isArray(list) ||
    !isIntegerWithin(list.length, 1, SOCIAL_MEDIA_LIMIT)
  ) {
    throw new Error('Повреждённый набор вложений конверта.');
  }
  let offset = 0;
  const items = list.map(value => {
    const item = parseItem(value, offset, file.digest);
    offset += item.bytes;
    return item;
  });
  if (offset !== file.bytes) throw new Error('Размер вложений не совпадает с конвертом.');
  return items;
}

/** A video that was recorded as a round message. Older ones show it by their name only. */
export function isEnvelopeReel({
  kind,
  videoShape,
  name,
}: {
  kind?: unknown;
  videoShape?: unknown;
  name?: unknown;
}): boolean {
  if (kind !== 'video') return false;
  if (videoShape !== undefined) return videoShape === 'round';
  return typeof name === 'string' && /^video-message-\d{13}\.(?:mp4|webm)$/.test(name);
}

/** The kind of attachment that a medium is sent as: a sound is a file like any other. */
export function sentKind(kind: DescribedMedium['kind']): AttachmentKind {
  return kind === 'audio' ? 'file' : kind;
}

function parseItem(value: unknown, offset: number, digest: string): SocialBundleItem {
  if (!isRecord(value) || !isOneOf(value.kind, MEDIUM_KINDS) || value.offset !== offset) throw damagedItem();
  const { kind, bytes, duration, videoShape, waveform } = value;
  const sentAs = sentKind(kind);
  if (
    !isIntegerWithin(bytes, 0, attachmentMaxBytes(sentAs, isEnvelopeReel(value))) ||
    !(duration === undefined || isDuration(duration, kind))
  ) {
    throw damagedItem();
  }
  const { name, mime } = parseAttachment({
    name: value.name,
    mime: value.mime,
    bytes,
    parts: partCount(bytes),
    digest,
    kind: sentAs,
  });
  if (kind === 'audio' && !AUDIO_TYPES.includes(mime)) throw new Error('Неподдерживаемый формат аудио.');
  const item: SocialBundleItem = { name, mime, kind, bytes, offset };
  if (videoShape !== undefined) {
    if (kind !== 'video' || !isOneOf(videoShape, VIDEO_SHAPES)) throw damagedItem();
    item.videoShape = videoShape;
  }
  if (duration !== undefined) item.duration = duration;
  if (waveform !== undefined) {
    if (kind !== 'audio' || !validVoiceWaveform(waveform)) throw damagedItem();
    item.waveform = [...waveform];
  }
  return item;
}

function isDuration(value: unknown, kind: SocialBundleItem['kind']): value is number {
  const longest = kind === 'audio' ? VOICE_MAX_MS + 2000 : kind === 'video' ? Number.MAX_VALUE : 0;
  return typeof value === 'number' && value > 0 && value <= longest;
}

function damagedItem(): Error {
  return new Error('Повреждённый элемент конверта.');
}
