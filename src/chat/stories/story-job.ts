import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import { STATUS_STORY_DURATION_MS } from '@/core/formats/special-content';
import type { AttachmentTask } from '@/core/storage/media/attachment-jobs';
import { ORIGINAL_MEDIA_QUALITY_SETTINGS } from '@/net/api/records/media-quality';
import { type StoryQuality, storyCompressionPolicy } from '@/net/api/records/story-quality';
import { randomBytes } from '@/platform/random';
import { type PreparedAttachment, prepareNativeAttachment } from '../media/prepare/attachment';
import { discardPicked, type PickedFile } from '../media/prepare/picked-file';
import type { Messenger } from '../personal/messenger/messenger';
import { feedOf } from './feed';
import { discardServerStoryUpload, publishServerStory } from './publish';
import type { StoryDraftPreparation } from './story-draft';

/** How the server wants photos and videos of statuses. */
export async function fetchStoryQuality(hub: Messenger, signal: AbortSignal): Promise<StoryQuality> {
  const client = await feedOf(hub).open();
  return client.getStoryPolicy(signal);
}

/** Begins to make a file ready that may become a status. */
export function warmStory(draft: StoryDraftPreparation, file: PickedFile, quality: StoryQuality): void {
  draft.warm(keyOf(file, quality), signal => prepare(file, quality, signal));
}

/**
 * Publishes a photo or video that the user has confirmed, with what `draft` has made ready of it. Each run goes on where the
 * last one failed, and the day of the status counts from now.
 */
export function storyJob(
  hub: Messenger,
  picked: PickedFile,
  quality: StoryQuality,
  draft: StoryDraftPreparation,
  onPublished: () => void,
): AttachmentTask {
  const { name, uri: url, kind } = picked;
  const words = picked.caption?.trim() ? { caption: picked.caption.trim() } : {};
  const createdAt = sharedTime();
  const story = { id: hex(randomBytes(16)), createdAt, expiresAt: createdAt + STATUS_STORY_DURATION_MS };
  const warmed = draft.claim(keyOf(picked, quality));
  let file = picked;
  let prepared: PreparedAttachment | undefined;

  /** What was made ready counts only if the server still wants it like that. */
  const takeWarmed = async (key: string, signal: AbortSignal) => {
    if (warmed?.key !== key) return warmed?.abort();
    signal.addEventListener('abort', warmed.abort, { once: true });
    return warmed.result;
  };
  return {
    scope: hub,
    story,
    name,
    ...words,
    url,
    kind,
    async work(signal, report) {
      report({ phase: 'preparing', completedBytes: 0, totalBytes: 0 });
      if (story.expiresAt <= sharedTime()) throw new Error('Срок статуса истёк. Создайте новый статус.');
      if (!prepared) {
        const current = await fetchStoryQuality(hub, signal);
        prepared = (await takeWarmed(keyOf(file, current), signal)) ?? (await prepare(file, current, signal));
      }
      if (signal.aborted) return;
      const { bytes, meta } = prepared;
      await publishServerStory(hub, { story, bytes, meta: { ...meta, ...words } }, signal, report);
      if (!signal.aborted) onPublished();
    },
    ...(kind === 'image' && {
      useOriginal() {
        file = { ...picked, originalMedia: true, originalPhoto: true };
      },
    }),
    async dispose() {
      warmed?.abort();
      discardServerStoryUpload(hub, story.id);
      await discardPicked(url);
    },
  };
}

function policyOf({ kind, originalMedia, originalPhoto }: PickedFile, quality: StoryQuality) {
  return storyCompressionPolicy(quality, kind === 'video' ? 'video' : 'image', originalMedia ?? originalPhoto);
}

const keyOf = (file: PickedFile, quality: StoryQuality) => `${file.uri}:${JSON.stringify(policyOf(file, quality))}`;

function prepare(file: PickedFile, quality: StoryQuality, signal: AbortSignal): Promise<PreparedAttachment> {
  return prepareNativeAttachment(file, ORIGINAL_MEDIA_QUALITY_SETTINGS, signal, policyOf(file, quality));
}
