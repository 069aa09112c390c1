/*
 * Turns picked media into assets of a draft and stores their bytes with it. The limits are checked
 * for old and new media together before anything is stored. After that the payloads go in first
 * and the draft that names them last, so a failure on the way can be undone by removing the new
 * payloads.
 */
import { classifyPicked } from '@/chat/media/prepare/picked-file';
import { hex } from '@/core/crypto/codecs';
import { ORDINARY_VIDEO_MAX_BYTES } from '@/core/formats/attachment-limits';
import { t } from '@/core/i18n/language';
import type { MailboxDraftRepository } from '@/model/letters/drafts/draft-repository';
import type { MailboxDraft, MailboxDraftAsset } from '@/model/letters/drafts/mailbox-draft';
import { type DescribedMedium, SOCIAL_MEDIA_LIMIT, soundKind } from '@/model/letters/social-bundle';
import { randomBytes } from '@/platform/random';
import type { MailboxMediaItem } from './pickers';

const LONGEST_NAME = 180;

export const newDraftId = () => hex(randomBytes(16));

/** Stores media in a draft that is being written, all of them or none. Gives the draft with them. */
export async function addMedia(
  drafts: MailboxDraftRepository,
  draft: MailboxDraft,
  items: readonly MailboxMediaItem[],
  videoShape: DescribedMedium['videoShape'] = 'original',
): Promise<MailboxDraft> {
  const assets = items.map(item => assetOf(item, videoShape));
  const all = [...draft.assets, ...assets];
  if (all.length > SOCIAL_MEDIA_LIMIT || all.reduce((sum, { bytes }) => sum + bytes, 0) > ORDINARY_VIDEO_MAX_BYTES) {
    throw new Error('До 10 вложений, не более 100 МБ вместе.');
  }
  const next = { ...draft, assets: all };
  try {
    // Payloads come before the draft: saved first, it could name media that were never stored.
    for (const [place, asset] of assets.entries()) await drafts.add(asset, items[place]!.data);
    await drafts.save(next);
    return next;
  } catch (failure) {
    // This also runs over assets the loop never reached. Failures here are swallowed so that the
    // first one is what the caller gets.
    for (const asset of assets) await drafts.removeAsset(asset).catch(() => {});
    throw failure;
  }
}

function assetOf({ data, ...item }: MailboxMediaItem, videoShape: DescribedMedium['videoShape']) {
  // `../sea.jpg` becomes `.._sea.jpg`.
  const name = item.name.replace(/[\\/\0-\x1f]/g, '_').slice(0, LONGEST_NAME) || t('Файл');
  const kind = item.mime.startsWith('audio/') ? soundKind(item.mime) : classifyPicked('', item.mime).kind;
  const asset: MailboxDraftAsset = { ...item, id: newDraftId(), name, kind, bytes: data.length };
  return kind === 'video' ? { ...asset, videoShape } : asset;
}
