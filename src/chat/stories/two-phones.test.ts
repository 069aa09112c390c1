/*
 * Runs the status engine of two phones against one server and checks what each of them sees.
 * `withStories` gathers the engine's functions for a phone and adds switches that break its
 * connection after a chosen number of requests. The tests publish on Anna's phone, refresh on
 * Boris's and compare, with requests or answers lost, deletions made offline, an app killed and
 * old chat messages moved over. All tests share the server, while each starts with two new phones
 * of its own.
 */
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
// The server is closed first, so that its folder isn't removed while it still runs.
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true, force: true });
});

/** The engine of the phone that was started last. */
async function withStories(phone: Phone) {
  // Imported at call time, not at the top, to get the modules of the phone just started. Each
  // phone thus patches its own `ServerClient`, and cutting off Anna leaves Boris connected.
  const feed = await import('./feed');
  const { refreshServerStories } = await import('./refresh');
  const { publishServerStory, discardServerStoryUpload } = await import('./publish');
  const { deleteServerStory, flushStoryRemovals } = await import('./removals');
  const views = await import('./views');
  // Asks the server before it lists, so the result shows what a phone learns, not just what it
  // remembers.
  const ids = async (owner = 'me') => {
    await refreshServerStories(phone.hub, owner);
    return feed.serverStoryEntries(phone.hub, owner).map(({ id }) => id);
  };
  const { ServerClient } = await import('@/net/api/client/server-client');
  // The untouched method is kept here, so a second `cutOff` replaces the first instead of stacking
  // on it, and `reconnect` can put it back.
  const { storyRequest } = ServerClient.prototype;
  /** Lets so many more requests through. The next one gets lost, or its answer does, and so do all after it. */
  const cutOff = (requests: number, lost: 'request' | 'answer' = 'request') => {
    let sent = 0;
    // With `cutOff(3, 'answer')` calls one to three pass. The fourth raises `sent` to 4, which is
    // `requests + 1`, so it reaches the server and then throws; the fifth throws without being
    // sent.
    ServerClient.prototype.storyRequest = async function (...request) {
      if (sent++ < requests) return storyRequest.apply(this, request);
      if (sent === requests + 1 && lost === 'answer') await storyRequest.apply(this, request);
      throw new Error('No connection');
    };
  };
  const reconnect = () => {
    ServerClient.prototype.storyRequest = storyRequest;
  };
  const { migrateLegacyServerStories } = await import('./old-copies');
  const { sendStoryComment } = await import('./comment');
  const api = {
    sendStoryComment,
    migrateLegacyServerStories,
    publishServerStory,
    discardServerStoryUpload,
    deleteServerStory,
    flushStoryRemovals,
  };
  return { ...phone, ...feed, ...views, ...api, refreshServerStories, ids, cutOff, reconnect };
}

async function twoPhones() {
  // One after the other, not in parallel: `withStories` has to run before the next phone is
  // started, or it would pick up the wrong modules.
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
  // The content is one part of 262144 bytes and a second of 5, so the progress ends at 262149.
  expect(phases).toEqual([
    'preparing 0',
    'uploading 0',
    'uploading 262144',
    'uploading 262149',
    'committing 262149',
    'saved 262149',
  ]);
  expect(anna.serverStoryCount(anna.hub)).toBe(1);
  expect(await boris.ids(anna.key)).toEqual([story.story.id]);
  expect(boris.serverHasUnseenStories(boris.hub, anna.key)).toBe(true);
  const [entry] = boris.serverStoryEntries(boris.hub, anna.key);
  expect(entry).toMatchObject({ peer: anna.key, story: story.story, attachment: story.meta });
  expect(Buffer.from(await entry!.read()).equals(story.bytes)).toBe(true);
  // Without any connection, looking at a status still counts at once on Boris's phone. Sending it
  // to the server is a separate step, which fails until he is connected again and then succeeds
  // with the same view.
  boris.cutOff(0);
  await boris.markServerStoryViewed(boris.hub, entry!);
  expect(boris.serverHasUnseenStories(boris.hub, anna.key)).toBe(false);
  await expect(boris.flushStoryViews(boris.hub)).rejects.toThrow('No connection');
  boris.reconnect();
  const [own] = anna.serverStoryEntries(anna.hub);
  await boris.flushStoryViews(boris.hub);
  expect(await anna.storyEngagement(anna.hub, own!)).toMatchObject({
    viewers: [{ publicKey: boris.key, reaction: '' }],
  });
  // The reaction joins the view that is already there: the list still has exactly one viewer.
  await boris.reactToStory(boris.hub, entry!, '👍');
  expect(await anna.storyEngagement(anna.hub, own!)).toMatchObject({
    viewers: [{ publicKey: boris.key, reaction: '👍' }],
  });
  boris.kill();
  anna.kill();
});

test('a comment goes into the chat with the author and quotes the status, as long as that can be seen', async () => {
  const { anna, boris } = await twoPhones();
  const data = await newStory();
  const { story } = data;
  await anna.publishServerStory(anna.hub, data);
  // The entries come from the last refresh, so without this there would be none to comment on.
  await boris.ids(anna.key);
  const [entry] = boris.serverStoryEntries(boris.hub, anna.key);
  const noPreview = vi.fn();
  await boris.sendStoryComment(boris.hub, entry!, ' How lovely ', noPreview);
  expect(noPreview).not.toHaveBeenCalled();
  const { conversation } = await anna.dialog(boris);
  await vi.waitFor(() => expect(conversation.messages.at(-1)?.text).toBe('How lovely'));
  // The quote takes its picture from the preview in the status, which is why the `noPreview`
  // callback isn't called.
  const quote = { id: story.id, author: anna.key, story: true, thumbnail: story.preview, mediaKind: 'image' };
  expect(conversation.messages.at(-1)).toMatchObject({ replyTo: quote });

  // A copy that ended long ago stands for a status that ran out while it was on screen. One's own
  // status is refused with the same message.
  const over = { ...entry!, story: { ...story, expiresAt: 1 } };
  const [own] = anna.serverStoryEntries(anna.hub);
  await expect(boris.sendStoryComment(boris.hub, over, 'Late', noPreview)).rejects.toThrow('больше недоступна');
  await expect(anna.sendStoryComment(anna.hub, own!, 'To myself', noPreview)).rejects.toThrow('больше недоступна');
  boris.kill();
  anna.kill();
});

test('wherever the connection breaks, all have a status whole or nobody does', async () => {
  const { anna, boris } = await twoPhones();
  // The requests of one upload in their order. The index of a step is the number of requests that
  // get through before the break, so 2 lets the start and the first part pass and hits the second
  // part.
  const steps = ['start', 'first part', 'second part', 'commit'];
  for (const [step, name] of steps.entries()) {
    for (const lost of ['request', 'answer'] as const) {
      for (const end of ['retried', 'thrown away'] as const) {
        const story = await newStory();
        const { id } = story.story;
        anna.cutOff(step, lost);
        await expect(anna.publishServerStory(anna.hub, story)).rejects.toThrow('No connection');
        // Only a commit that reached the server makes the status visible, even though its author
        // was told of a failure.
        const isThere = name === 'commit' && lost === 'answer';
        expect(await boris.ids(anna.key), `${name} ${lost}`).toEqual(isThere ? [id] : []);
        if (end === 'thrown away') anna.discardServerStoryUpload(anna.hub, id);
        anna.reconnect();
        if (end === 'retried') {
          // The same story goes in again. After a commit whose answer was lost, it must succeed as
          // well and leave one status, not two.
          await anna.publishServerStory(anna.hub, story);
          expect(await boris.ids(anna.key)).toEqual([id]);
          const [entry] = boris.serverStoryEntries(boris.hub, anna.key);
          expect(Buffer.from(await entry!.read()).equals(story.bytes)).toBe(true);
          await anna.deleteServerStory(anna.hub, id);
        }
        // The phones are used for all 16 rounds, so each has to end with nothing left. That
        // includes a status that was thrown away after its commit had arrived.
        await anna.flushStoryRemovals(anna.hub);
        expect([await anna.ids(), await boris.ids(anna.key)]).toEqual([[], []]);
      }
    }
  }
  boris.kill();
  anna.kill();
});

test('deleted is deleted, though there is no connection and the app is killed right after', async () => {
  const { anna, boris } = await twoPhones();
  const [kept, deleted, unsure] = [await newStory(), await newStory(), await newStory()];
  for (const story of [kept, deleted]) await anna.publishServerStory(anna.hub, story);
  // The commit of the third status arrives and its answer is lost. From then on every request
  // fails, so the deletions below can't reach the server.
  anna.cutOff(3, 'answer');
  await expect(anna.publishServerStory(anna.hub, unsure)).rejects.toThrow();
  expect(await boris.ids(anna.key)).toHaveLength(3);

  anna.discardServerStoryUpload(anna.hub, unsure.story.id);
  await anna.deleteServerStory(anna.hub, deleted.story.id);
  const idsOf = (phone: typeof anna) => phone.serverStoryEntries(phone.hub).map(({ id }) => id);
  expect(idsOf(anna)).toEqual([kept.story.id]);
  // The argument is evaluated first, so the old app is killed before the new one starts. The new
  // one can know of the deletions only from what was stored.
  const again = await withStories(await startPhone('Anna', server, anna.kill()));
  // The server still lists them.
  expect(await again.ids()).toEqual([kept.story.id]);
  await again.flushStoryRemovals(again.hub);
  expect(await boris.ids(anna.key)).toEqual([kept.story.id]);
  // A request that was under way all the time comes late.
  const late = await again.hub.api!.storyRequest('/api/stories/commit', { id: deleted.story.id }).catch(String);
  // `catch(String)` turns the refusal into text to compare. A commit that came through would fail
  // this check, as a deleted status must not come back.
  expect(late).toContain('История больше недоступна');
  boris.kill();
  again.kill();
});

test('what is deleted while another deletion is on its way leaves with it', async () => {
  const { anna, boris } = await twoPhones();
  const [first, second] = [await newStory(), await newStory()];
  for (const story of [first, second]) await anna.publishServerStory(anna.hub, story);
  // Taken from Anna's own client, since each phone has its own class.
  const client = Object.getPrototypeOf(anna.hub.api);
  const { storyRequest } = client;
  vi.spyOn(client, 'storyRequest').mockImplementationOnce(async (...request) => {
    // The second deletion is awaited inside the first request, so `deleteServerStory` must not
    // wait for a request under way: both would hang.
    await anna.deleteServerStory(anna.hub, second.story.id);
    return storyRequest.apply(anna.hub.api, request);
  });
  await anna.deleteServerStory(anna.hub, first.story.id);
  await anna.flushStoryRemovals(anna.hub);
  expect(await boris.ids(anna.key)).toEqual([]);
  boris.kill();
  anna.kill();
});

test('a status of the time when they were messages moves to the server, and leaves both chats', async () => {
  const { anna, boris } = await twoPhones();
  const { migrateLegacyServerStories } = anna;
  const [lasting, other] = [await newStory(), await newStory()];
  const chats = [(await anna.dialog(boris)).conversation, (await boris.dialog(anna)).conversation] as const;
  for (const chat of chats) {
    chat.hooks.error = () => {};
    await chat.sendAttachment(lasting.meta, lasting.bytes, { statusStory: lasting.story }).catch(() => {});
  }
  const received = { id: other.story.id, from: 'peer', text: '', status: 'delivered', time: 1 } as const;
  const old = { ...received, attachment: other.meta, statusStory: other.story };
  // Puts a status that came from the other side straight into Anna's chat, next to her own.
  await chats[0].serial(() => chats[0].commit([old]));
  const statuses = () => chats[0].pendingWork().storiesAndCovers.length;
  expect(statuses()).toBe(2);

  // The first attempt is cut off, and nothing is lost.
  anna.cutOff(3);
  // One of the two has left the chat, while the one whose move failed has to stay for the next
  // attempt.
  await expect(migrateLegacyServerStories(anna.hub)).rejects.toThrow('No connection');
  expect(statuses()).toBe(1);
  anna.reconnect();
  await migrateLegacyServerStories(anna.hub);
  expect(statuses()).toBe(0);
  // Only Anna's own status is published under her key; the received one just leaves her chat.
  expect(await boris.ids(anna.key)).toEqual([lasting.story.id]);
  const [entry] = boris.serverStoryEntries(boris.hub, anna.key);
  expect(Buffer.from(await entry!.read()).equals(lasting.bytes)).toBe(true);
  boris.kill();
  anna.kill();
});
