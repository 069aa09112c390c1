/*
 * Defines a draft letter and decides whether a stored value may be used as one.
 * `parseMailboxDraft` first has the shape checked by `isDraft` and `isAsset`, then looks at
 * previews and the total size, which rely on that shape. The other functions make an empty draft,
 * tell whether it holds anything of the user's, and compare two drafts.
 */
import { areDistinct, isHex, isIntegerWithin, isOneOf, isRecord, isTextWithin } from '@/basics/record-checks';
import { attachmentMaxBytes, ORDINARY_VIDEO_MAX_BYTES } from '@/core/formats/attachment-limits';
import { parseProgressiveAttachment } from '@/core/formats/progressive-preview';
import { isBoolean, isOptional } from '../envelope-checks';
import { type DescribedMedium, MEDIUM_KINDS, SOCIAL_MEDIA_LIMIT, sentKind, VIDEO_SHAPES } from '../social-bundle';
import { TEXT_LIMIT, TITLE_LIMIT } from '../social-letter';
import { validVoiceWaveform } from '../voice-waveform';

/** A letter that is being written. */
export type MailboxDraft = {
  version: 1;
  /** Whom it is for; empty as long as nobody is. */
  peer: string;
  /** False while `peer` is only proposed. Old drafts lack it. */
  peerChosen?: boolean;
  title: string;
  text: string;
  assets: MailboxDraftAsset[];
};

/** A medium of a draft. Its content lies beside the draft, under the `id`. */
export type MailboxDraftAsset = DescribedMedium & {
  /**
   * Also the name of the medium's file, hence 32 hex digits and no repeats within a draft.
   */
  id: string;
  /**
   * Reading the medium fails when its file doesn't hold exactly this many bytes.
   */
  bytes: number;
  /** A tiny picture of it. */
  preview?: string;
};

export function emptyMailboxDraft(peer = ''): MailboxDraft {
  return { version: 1, peer, peerChosen: false, title: '', text: '', assets: [] };
}

export function parseMailboxDraft(value: unknown): MailboxDraft {
  if (!isDraft(value)) throw new Error('Не удалось прочитать черновик.');
  for (const { preview } of value.assets) if (preview !== undefined) parseProgressiveAttachment({ v: 1, preview });
  // Each medium has passed its own limit by now, but together they may still be too much: six of
  // 18 MB make 108 MB. A sum equal to the limit passes.
  if (value.assets.reduce((sum, { bytes }) => sum + bytes, 0) > ORDINARY_VIDEO_MAX_BYTES) {
    throw new Error('До 10 вложений, не более 100 МБ вместе.');
  }
  // The same object, not a copy; fields that the checks don't know stay on it.
  return value;
}

/** Whether anything of a draft is the user's own: a recipient that was only proposed isn't. */
export function hasContent({ title, text, assets, peerChosen }: MailboxDraft): boolean {
  return title !== '' || text !== '' || assets.length > 0 || peerChosen === true;
}

export function sameMailboxDraft(one: MailboxDraft, other: MailboxDraft): boolean {
  // Where `peerChosen` is missing, a peer that is named counts as chosen. A proposed one compares
  // like none at all.
  const recipientOf = ({ peer, peerChosen = peer !== '' }: MailboxDraft) => (peerChosen ? peer : undefined);
  // Media are compared by id and place, so another order is a difference. The lengths go first, or
  // the lookup by place could miss.
  return (
    recipientOf(one) === recipientOf(other) &&
    one.title === other.title &&
    one.text === other.text &&
    one.assets.length === other.assets.length &&
    one.assets.every(({ id }, place) => id === other.assets[place]!.id)
  );
}

function isDraft(value: unknown): value is MailboxDraft {
  if (!isRecord(value)) return false;
  const { version, peer, peerChosen, title, text, assets } = value;
  return (
    version === 1 &&
    (peer === '' || isHex(peer, 64)) &&
    isOptional(peerChosen, isBoolean) &&
    isTextWithin(title, 0, TITLE_LIMIT) &&
    isTextWithin(text, 0, TEXT_LIMIT) &&
    Array.isArray(assets) &&
    assets.length <= SOCIAL_MEDIA_LIMIT &&
    assets.every(isAsset) &&
    areDistinct(assets.map(({ id }) => id))
  );
}

function isAsset(value: unknown): value is MailboxDraftAsset {
  // The kind is settled first, because the size limit below is derived from it.
  if (!isRecord(value) || !isOneOf(value.kind, MEDIUM_KINDS)) return false;
  const { id, name, mime, kind, bytes, videoShape, waveform, duration } = value;
  // Zero bytes are allowed, a duration of zero isn't. A round video has a size limit of its own:
  // 21 MB is refused, though an original one may have 100 MB.
  return (
    isHex(id, 32) &&
    isTextWithin(name, 0, 180) &&
    typeof mime === 'string' &&
    isIntegerWithin(bytes, 0, attachmentMaxBytes(sentKind(kind), videoShape === 'round')) &&
    (videoShape === undefined || (kind === 'video' && isOneOf(videoShape, VIDEO_SHAPES))) &&
    (waveform === undefined || (kind === 'audio' && validVoiceWaveform(waveform))) &&
    (duration === undefined || (Number.isFinite(duration) && (duration as number) > 0))
  );
}
