/*
 * Goes through the archived drafts that no pending job covers, and discards, cancels or resumes
 * each by its stored parts and its expiry. Where secure stories aren't required of the profile, it
 * leaves the archive alone.
 */
import { sharedTime } from '@/basics/shared-time';
import { pendingAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import { secureStoryArchive } from '@/secure/lifecycle/stories/archive';
import type { Messenger } from '../personal/messenger/messenger';
import { tryAll } from '../try-all';
import { feedOf } from './feed';
import { cancelSecureStory, resumeSecureStory } from './secure-publisher';
import { secureStoriesRequired } from './secure-stories';

/** Goes on with statuses whose publication ended with the app: nobody else does, and no screen shows them. */
export async function finishLeftDrafts(hub: Messenger): Promise<void> {
  const feed = feedOf(hub);
  await feed.runs('left drafts', async () => {
    const archive = secureStoryArchive();
    const { owner, identity, signal } = feed;
    if (!(await secureStoriesRequired(owner))) return;
    await archive.cleanupDraftTransfers(owner);
    // A status with a pending job is still being published by this run; without this set two
    // publishers would work on one draft.
    const running = new Set(pendingAttachmentJobs(hub).map(({ story }) => story?.id));
    const left = (await archive.drafts(owner)).filter(({ manifest }) => !running.has(manifest.story.id));
    await tryAll(left, async ({ manifest }) => {
      const { id, expiresAt } = manifest.story;
      // Asked for per draft: with none left, the feed needn't be opened.
      const publication = { identity, client: await feed.open(), signal };
      // A draft expiring at 1000 is resumed at 999 but cancelled at 1000.
      const transfer = await archive.draftParts(owner, id);
      // Without its whole file nothing of it has gone out.
      if (!transfer) await archive.discardDraft(owner, id);
      else if (transfer.cancelled || expiresAt <= sharedTime()) await cancelSecureStory(publication, id);
      else await resumeSecureStory(publication, id);
    });
  });
}
