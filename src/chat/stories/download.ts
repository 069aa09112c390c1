/*
 * Puts the bytes of one photo or video together from its sealed parts, each taken from the part
 * cache or else from the server. They fill one buffer, which is handed out only when its digest
 * matches the manifest. The right to look can end during a wait, so it is checked again between
 * steps.
 */
import { sharedTime } from '@/basics/shared-time';
import { digestFile } from '@/core/crypto/codecs';
import { decryptStoryPart, type SealedStoryPart, type StoryManifest } from '@/core/crypto/story-packets';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { runMediaParts } from '@/core/formats/part-pipelines';
import { readStoryPartCache, removeStoryPartCache, writeStoryPartCache } from '@/core/storage/cache/story-parts';
import type { StoryFeed } from './feed';

/** The photo or video of a status, as long as the profile may look at it. */
export async function readStory(
  feed: StoryFeed,
  owner: string,
  { story, meta, key }: StoryManifest,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  const { id, expiresAt: expires } = story;
  // An expiry equal to the present time already counts as over.
  const assertShown = () => {
    feed.assertOpen();
    if (expires <= sharedTime() || feed.hub.blocked.has(owner) || !feed.index.get(owner)?.includes(id)) {
      throw new Error('История больше недоступна.');
    }
  };
  assertShown();
  const client = await feed.open();
  const content = new Uint8Array(meta.bytes);

  await runMediaParts(
    meta.parts,
    signal,
    async (part, run) => {
      // With parts of 100 bytes and a file of 250, part 2 starts at 200 and is opened as 50 bytes.
      const start = part * FILE_PART_BYTES;
      const open = (box: unknown) => decryptStoryPart(box, key, Math.min(FILE_PART_BYTES, meta.bytes - start));
      const place = { account: feed.owner, owner, id, part, expires };
      const cached = await readStoryPartCache(place);
      assertShown();
      if (cached) {
        try {
          return content.set(open(cached), start);
        } catch {
          // A cached box that doesn't open is dropped, and the part is fetched below.
          await removeStoryPartCache(place);
        }
      }
      const query = new URLSearchParams({ owner, id, part: `${part}` });
      const box = (await client.storyRequest(`/api/stories/files/part?${query}`, undefined, run)) as SealedStoryPart;
      assertShown();
      content.set(open(box), start);
      // Stored only after it has opened, and still sealed.
      await writeStoryPartCache(place, { nonce: box.nonce, ciphertext: box.ciphertext });
      assertShown();
    },
    1,
  );
  if ((await digestFile(content)) !== meta.digest) throw new Error('Проверка подлинности истории не пройдена.');
  assertShown();
  return content;
}
