import { settlesWithin } from '@/basics/settles-within';
import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import { STATUS_STORY_DURATION_MS, type StatusStory } from '@/core/formats/special-content';
import { type AttachmentTask, enqueueAttachmentJob } from '@/core/storage/media/attachment-jobs';
import { ORIGINAL_MEDIA_QUALITY_SETTINGS } from '@/net/api/records/media-quality';
import { type StoryQuality, storyCompressionPolicy } from '@/net/api/records/story-quality';
import { askBeforeLeaving } from '@/platform/app-leaving';
import { randomBytes } from '@/platform/random';
import { secureStoryArchive } from '@/secure/lifecycle/stories/archive';
import { type PreparedAttachment, prepareNativeAttachment } from '../media/prepare/attachment';
import { discardPicked, type PickedFile } from '../media/prepare/picked-file';
import type { Messenger } from '../personal/messenger/messenger';
import { LONGEST_NOTE_MS } from '../send-picked';
import { feedOf } from './feed';
import { discardServerStoryUpload, publishServerStory } from './publish';
import { refreshServerStories } from './refresh';
import { deleteServerStory } from './removals';
import type { StoryDraftPreparation, StoryPreparation } from './story-draft';

/** What the next run of the app publishes if this one ends before the status is out. */
export type StoryNote = {
  /** Where that run finds the file. */
  readonly uri: string;
  /** The status is published under another id from now on. */
  rename(id: string): Promise<void>;
  /** It is out, or given up. Its file goes, too. */
  forget(): Promise<void>;
};
/** Resolves when it is noted what is to be published; with nothing where that isn't possible. */
export type NoteStory = (file: PickedFile, story: StatusStory) => Promise<StoryNote | undefined>;

let noteStory: NoteStory | undefined;
export function provideStoryNotes(note: NoteStory | undefined): void {
  noteStory = note;
}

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
 * Leaves to the queue of the whole app what the user has confirmed, with what `draft` has made ready of it. The file is the
 * queue's from then on. Resolves when it is shown, and that is not before it is noted: what people see there isn't lost with
 * the app.
 */
export async function publishPicked(
  hub: Messenger,
  picked: PickedFile,
  quality: StoryQuality,
  draft: StoryDraftPreparation,
  onPublished: () => void,
): Promise<void> {
  const story = newStory(sharedTime());
  const warmed = draft.claim(keyOf(picked, quality));
  let isNoted = false;
  const noted = noteStory?.(picked, story).then(
    note => {
      isNoted = !!note;
      return note;
    },
    () => undefined,
  );
  if (noted) await settlesWithin(noted, LONGEST_NOTE_MS);
  const job = storyJob(hub, picked, { story, warmed, noted, onPublished });
  // The profile was closed meanwhile: its next run publishes what is noted.
  if (hub.closed) return void job.dispose(true);
  // A browser can't keep the largest films.
  const allowLeaving = isNoted ? undefined : askBeforeLeaving();
  enqueueAttachmentJob({
    ...job,
    dispose(isCut) {
      allowLeaving?.();
      return job.dispose(isCut);
    },
  });
}

/** Goes on with a status that an earlier run has noted, and maybe published, as `id`. Its day goes on as well. */
export function publishLeft(hub: Messenger, picked: PickedFile, id: string, since: number, note: StoryNote): void {
  enqueueAttachmentJob(storyJob(hub, picked, { story: newStory(since), noted: Promise.resolve(note), earlier: id }));
}

function newStory(createdAt: number): StatusStory {
  return { id: hex(randomBytes(16)), createdAt, expiresAt: createdAt + STATUS_STORY_DURATION_MS };
}

type StoryOrigin = {
  story: StatusStory;
  warmed?: StoryPreparation | undefined;
  noted?: Promise<StoryNote | undefined> | undefined;
  /** The id that it had in an earlier run. */
  earlier?: string;
  onPublished?: () => void;
};

/** Publishes a photo or video. Each run goes on where the last one failed. */
function storyJob(hub: Messenger, picked: PickedFile, origin: StoryOrigin): AttachmentTask {
  const { story, warmed, noted, onPublished } = origin;
  const { name, uri: url, kind } = picked;
  const words = picked.caption?.trim() ? { caption: picked.caption.trim() } : {};
  let { earlier } = origin;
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
    async work(signal, report, handOn) {
      report({ phase: 'preparing', completedBytes: 0, totalBytes: 0 });
      if (story.expiresAt <= sharedTime()) throw new Error('Срок статуса истёк. Создайте новый статус.');
      if (earlier) {
        const isDone = await isOut(hub, earlier);
        if (!isDone) await (await noted)?.rename(story.id);
        earlier = undefined;
        if (isDone) return;
      }
      if (!prepared) {
        const current = await fetchStoryQuality(hub, signal);
        prepared = (await takeWarmed(keyOf(file, current), signal)) ?? (await prepare(file, current, signal));
      }
      if (signal.aborted) return;
      // The upload may take minutes, and what was sent to a chat meanwhile needn't wait for it.
      handOn();
      const { bytes, meta } = prepared;
      await publishServerStory(hub, { story, bytes, meta: { ...meta, ...words } }, signal, progress => {
        report(progress);
        // It is out: what follows may take long, and a run that begins after its day would take it for a failed one.
        if (progress.phase === 'saved') noted?.then(note => note?.forget()).catch(() => {});
      });
      if (!signal.aborted) onPublished?.();
    },
    useOriginal() {
      file = { ...picked, originalMedia: true, originalPhoto: kind === 'image' };
    },
    async dispose(isCut) {
      warmed?.abort();
      discardServerStoryUpload(hub, story.id);
      const note = await noted;
      if (!isCut) {
        // It may have been published after all.
        if (earlier) await deleteServerStory(hub, earlier);
        await note?.forget();
      }
      if (note?.uri !== url) await discardPicked(url);
    },
  };
}

/** Whether a status has been published, or is sure to be. If not, it never will be: the keys of its upload are lost. */
async function isOut(hub: Messenger, id: string): Promise<boolean> {
  const feed = feedOf(hub);
  await refreshServerStories(hub);
  if (feed.active(feed.owner).includes(id)) return true;
  // A secure one that was sealed goes on by itself.
  const secure = await secureStoryArchive()
    .draftParts(feed.owner, id)
    .catch(() => undefined);
  if (secure && !secure.cancelled) return true;
  await deleteServerStory(hub, id);
  return false;
}

function policyOf({ kind, originalMedia, originalPhoto }: PickedFile, quality: StoryQuality) {
  return storyCompressionPolicy(quality, kind === 'video' ? 'video' : 'image', originalMedia ?? originalPhoto);
}

const keyOf = (file: PickedFile, quality: StoryQuality) => `${file.uri}:${JSON.stringify(policyOf(file, quality))}`;

function prepare(file: PickedFile, quality: StoryQuality, signal: AbortSignal): Promise<PreparedAttachment> {
  return prepareNativeAttachment(file, ORIGINAL_MEDIA_QUALITY_SETTINGS, signal, policyOf(file, quality));
}
