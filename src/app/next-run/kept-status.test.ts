/*
 * Checks what becomes of a status when the app is killed while publishing it, using two simulated
 * phones and a server that keeps its data in a temporary folder. `withDesk` equips a running phone
 * with publishing and lets its desk look for unfinished work. `cutOff` makes a chosen request
 * hang, the phone is killed at that point, and a new start must finish the rest by itself. The
 * outcome is read from the other phone, the list of pending jobs and the file cache.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { connectPhones, newPhone, type Phone, restartableServer, startPhone } from '@/chat/personal/phones.fixture';

/** The phone that was started last, with what publishes its statuses. */
async function withDesk(phone: Phone) {
  // Imported at call time, to get the modules in use once this phone has started. Imports at the
  // top would be resolved once, before any phone exists.
  const { createSendingDesk } = await import('./unfinished-sendings');
  const { provideStoryNotes, publishPicked } = await import('@/chat/stories/story-job');
  const { StoryDraftPreparation } = await import('@/chat/stories/story-draft');
  const { DEFAULT_STORY_QUALITY } = await import('@/net/api/records/story-quality');
  const { refreshServerStories } = await import('@/chat/stories/refresh');
  const { serverStoryEntries } = await import('@/chat/stories/feed');
  const { flushStoryRemovals } = await import('@/chat/stories/removals');
  const jobs = await import('@/core/storage/media/attachment-jobs');
  const { jpeg, pickedFile, cached } = await import('@/chat/media/prepare/photo.fixture');
  const { ServerClient } = await import('@/net/api/client/server-client');
  const desk = createSendingDesk(phone.hub, () => {});
  provideStoryNotes(desk.noteStory);
  await desk.look();
  return {
    ...phone,
    cached,
    pending: () => jobs.pendingAttachmentJobs(phone.hub),
    async publish(caption: string) {
      const photo = { ...(await pickedFile(`${caption}.jpg`, jpeg(40, 30, 300_000))), caption, originalMedia: true };
      await publishPicked(phone.hub, photo, DEFAULT_STORY_QUALITY, new StoryDraftPreparation(), () => {});
    },
    async captions(owner = 'me') {
      await refreshServerStories(phone.hub, owner);
      return serverStoryEntries(phone.hub, owner).map(({ attachment }) => attachment.caption);
    },
    /** Resolves when this request is sent, which gets lost, or its answer does. */
    cutOff(step: string, lost: string): Promise<void> {
      // The real method is kept before it is replaced, so that requests of other kinds still go
      // through with their own `this`.
      const { storyRequest } = ServerClient.prototype;
      return new Promise(resolve => {
        ServerClient.prototype.storyRequest = async function (...request) {
          if (!request[0].endsWith(step)) return storyRequest.apply(this, request);
          // With a lost answer the server has carried out the request and the phone never learns
          // of it. With a lost request the server sees nothing.
          if (lost === 'answer') await storyRequest.apply(this, request);
          resolve();
          // Never settles: the sender gets neither a result nor an error to react to, as when the
          // app dies while waiting.
          return new Promise(() => {});
        };
      });
    },
    flush: () => flushStoryRemovals(phone.hub),
  };
}

async function startServer() {
  const folder = mkdtempSync(join(tmpdir(), 'rivu-kept-'));
  const server = await restartableServer(folder, { now: () => Date.now() });
  onTestFinished(async () => {
    // The server is closed before its folder is deleted from under it.
    await server.close();
    rmSync(folder, { recursive: true, force: true });
  });
  return server;
}

test('a status that is shown as on its way is published once, whenever the app is killed', async () => {
  const server = await startServer();
  const boris = await withDesk(await newPhone('Boris', server));
  let anna = await withDesk(await newPhone('Anna', server));
  await connectPhones(anna, boris);
  const expected: string[] = [];
  for (const step of ['start', 'part', 'commit']) {
    for (const lost of ['request', 'answer']) {
      const caption = `${step} ${lost}`;
      // Set up before publishing, or the request could already have passed.
      const isCut = anna.cutOff(step, lost);
      await anna.publish(caption);
      // The job must be on record as soon as `publish` returns, before the cut is known to have
      // happened.
      expect(anna.pending()).toHaveLength(1);
      await isCut;
      // `kill` runs before `startPhone`, since it supplies its argument, so the two runs of the
      // phone do not overlap.
      anna = await withDesk(await startPhone('Anna', server, anna.kill()));
      await vi.waitFor(() => expect(anna.pending()).toEqual([]));
      await anna.flush();
      expected.push(caption);
      // The whole list is compared, so a status published twice would show as an extra caption.
      // After the third round it holds exactly three, in the order of publishing.
      expect([await boris.captions(anna.key), anna.cached()]).toEqual([expected, []]);
    }
  }
  boris.kill();
  anna.kill();
});

test('a status that was out for its day is no failure on the next, though the app was left right after it was', async () => {
  const server = await startServer();
  let anna = await withDesk(await newPhone('Anna', server));
  const isPublished = anna.cutOff('index', 'request');
  await anna.publish('Sea');
  await isPublished;
  await vi.waitFor(() => expect(anna.cached()).toEqual([]));
  // Only `Date` is faked, so real timers keep serving the waits. The server reads `Date.now()` at
  // each call and moves on with it: 25 hours is one more than the day.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 25 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  anna = await withDesk(await startPhone('Anna', server, anna.kill()));
  expect(anna.pending()).toEqual([]);
  anna.kill();
});
