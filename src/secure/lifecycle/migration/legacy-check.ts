/*
 * Compares the two old review lists, of messages and of stories, with the manifests of the
 * archive. A row without a manifest adds to its count, which makes the gate stop; a row with one
 * is read in full and must equal what was archived, or the scan fails.
 */
import { legacyRecoveryPrefix, parseLegacyRecoveryIndex } from '@/secure/protocol/journals/legacy-inbox-review';
import { readList } from '@/secure/protocol/journals/listed-records';
import { isSameRecord, type ProfileRecords } from '@/secure/protocol/journals/profile-records';
import { readKeptMessage } from '../recovery/open-kept';
import type { LegacyResolutions } from '../recovery/service';
import { parseStoryReviewRecord, storyReviewKey, storyReviewRules } from '../recovery/story-review';
import { demandScan } from './local-reader';

/** Counts what was kept of the ordinary ways and isn't in the archive. What is there must be the very same. */
export async function countLegacy(
  records: ProfileRecords,
  owner: string,
  { manifests }: LegacyResolutions,
): Promise<{ legacyMessages: number; legacyStories: number }> {
  // One map serves both lists: messages are found by their token, stories by `author:id`, and
  // other kinds by their own key.
  const moved = new Map(
    manifests.map(({ descriptor }) => {
      const { link } = descriptor;
      if (link.kind === 'message') return [link.token, descriptor];
      return [link.kind === 'story' ? `${link.author}:${link.id}` : link.key, descriptor];
    }),
  );
  // Two manifests with one key would overwrite each other in the map: three manifests under two
  // keys give a size of 2, and the scan stops.
  demandScan(moved.size === manifests.length);

  const messages = await records.read(`${legacyRecoveryPrefix(owner)}:index`, held =>
    readList(held, { parse: parseLegacyRecoveryIndex }),
  );
  let legacyMessages = 0;
  for (const row of messages.rows) {
    const descriptor = moved.get(row.token);
    if (descriptor) {
      const { body, source } = await readKeptMessage(records, owner, row);
      demandScan(isSameRecord(body.raw, descriptor.raw) && isSameRecord(source, descriptor.source));
    } else legacyMessages++;
  }

  const stories = await records.read(storyReviewKey(owner, 'index'), held => readList(held, storyReviewRules));
  let legacyStories = 0;
  for (const { author, id } of stories.rows) {
    const descriptor = moved.get(`${author}:${id}`);
    if (descriptor) {
      // A record that has gone missing reaches the parser as undefined instead of being counted as
      // moved.
      const stored = await records.get(storyReviewKey(owner, `${author}:${id}`));
      demandScan(isSameRecord(parseStoryReviewRecord(stored?.held, author, id).item, descriptor.raw));
    } else legacyStories++;
  }
  return { legacyMessages, legacyStories };
}
