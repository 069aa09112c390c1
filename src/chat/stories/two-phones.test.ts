import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { connectPhones, newPhone, type Phone, restartableServer, startPhone } from '../personal/phones.fixture';
import { newStory } from './stories.fixture';

const folder = mkdtempSync(join(tmpdir(), 'rivu-stories-'));
let server: Awaited<ReturnType<typeof restartableServer>>;
beforeAll(async () => {
  server = await restartableServer(folder);
});
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true, force: true });
});

/** The engine of the phone that was started last. */
async function withStories(phone: Phone) {
  const feed = await import('./feed');
  const { refreshServerStories } = await import('./refresh');
  const { publishServerStory, discardServerStoryUpload } = await import('./publish');
  const { deleteServerStory, flushStoryRemovals } = await import('./removals');
  const views = await import('./views');
  const ids = async (owner = 'me') => {
    await refreshServerStories(phone.hub, owner);
    return feed.serverStoryEntries(phone.hub, owner).map(({ id }) => id);
  };
  const api = { publishServerStory, discardServerStoryUpload, deleteServerStory, flushStoryRemovals };
  return { ...phone, ...feed, ...views, ...api, refreshServerStories, ids };
}

async function twoPhones() {
  const anna = await withStories(await newPhone('Anna', server));
  const boris = await withStories(await newPhone('Boris', server));
  await connectPhones(anna, boris);
  await Promise.all([anna.dialog(boris), boris.dialog(anna)]);
  return { anna, boris };
}

test('a status reaches a contact whole, and its author learns who has looked', async () => {
  const { anna, boris } = await twoPhones();
  const story = await newStory();
  const phases: string[] = [];
  await anna.publishServerStory(anna.hub, story, undefined, ({ phase, completedBytes }) =>
    phases.push(`${phase} ${completedBytes}`),
  );
  expect(phases).toEqual(['preparing 0', 'uploading 0', 'uploading 262144', 'uploading 262149', 'committing 262149', 'saved 262149']);
  expect(anna.serverStoryCount(anna.hub)).toBe(1);
  expect(await boris.ids(anna.key)).toEqual([story.story.id]);
  expect(boris.serverHasUnseenStories(boris.hub, anna.key)).toBe(true);
  const [entry] = boris.serverStoryEntries(boris.hub, anna.key);
  expect(entry).toMatchObject({ peer: anna.key, story: story.story, attachment: story.meta });
  expect(Buffer.from(await entry!.read()).equals(story.bytes)).toBe(true);
  await boris.markServerStoryViewed(boris.hub, entry!);
  expect(boris.serverHasUnseenStories(boris.hub, anna.key)).toBe(false);
  await boris.reactToStory(boris.hub, entry!, '👍');
  const [own] = anna.serverStoryEntries(anna.hub);
  expect(await anna.storyEngagement(anna.hub, own!)).toMatchObject({ viewers: [{ publicKey: boris.key, reaction: '👍' }] });
  boris.kill();
  anna.kill();
});
