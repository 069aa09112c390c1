/*
 * Runs whole phones against one secure server and checks what survives kills, broken connections
 * and a server that starts to demand secure chats. `startSecurePhone` adds to a group phone the
 * means to break its connection, to share from outside the app and to publish statuses. A restart
 * passes what `kill` returned into a new start, and the variable is then set to the new phone. The
 * tests share the server, and the second one changes its rule for secure chats, so their order
 * matters.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { keyOf } from '@/basics/numbered-ids.fixture';
import { groupOfPhones, startGroupPhone } from '@/chat/groups/phones.fixture';
import { newFile } from '@/chat/media/file.fixture';
import type { OpenChat } from '@/chat/open-chat';
import { connectPhones } from '@/chat/personal/phones.fixture';
import type { NewStory } from '@/chat/stories/publish';
import { newStory } from '@/chat/stories/stories.fixture';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import { startSecureServer } from './phones.fixture';
import { createShareHost } from './share/host.fixture';
import type { SecureShareFile, SecureShareTarget } from './share/job';

let server: Awaited<ReturnType<typeof startSecureServer>>;
beforeAll(async () => {
  server = await startSecureServer();
});
afterAll(() => server.close());

/**
 * The modules are imported after the phone has started, so the class patched below is the one the
 * module registry holds at that moment. `content` is what an earlier `kill` gave back; without it
 * the phone starts new.
 */
async function startSecurePhone(name: string, content?: DeviceContent) {
  const phone = await startGroupPhone(name, server, content);
  const { feedOf, serverStoryEntries } = await import('@/chat/stories/feed');
  const { refreshServerStories } = await import('@/chat/stories/refresh');
  const { publishServerStory } = await import('@/chat/stories/publish');
  const { cancelSecureStory, resumeSecureStory } = await import('@/chat/stories/secure-publisher');
  const { finishLeftDrafts } = await import('@/chat/stories/left-drafts');
  const { secureStoryArchive } = await import('./stories/archive');
  const { ServerClient } = await import('@/net/api/client/server-client');
  // Taken before anything is patched. The replacements below call these originals, so switching a
  // fault on and off again puts a new replacement in place instead of wrapping the last one.
  const { request, storyRequest } = ServerClient.prototype;
  const { provideNativeModule } = await import('@/native/find-module.memory');
  const { androidRuntime } = await import('@/native/android-runtime');
  const installation = `installation of ${name}`;
  provideNativeModule('RuzeZivuvorIzovera', {
    ...androidRuntime(),
    pushRegistration: async () => ({ installation, token: '' }),
  });
  const bind = vi.spyOn(ServerClient.prototype, 'secureMessagingBind');
  // The feed is opened anew for each call. The identity must be there by then, which is why this
  // is a function and not a value.
  const publication = async () => ({ identity: phone.hub.identity!, client: await feedOf(phone.hub).open() });
  const { pairEpoch } = await import('@/core/storage/history/pair-state');
  const { secureMessaging } = await import('@/secure/protocol/engine/bridge');
  const { resumeSecureShareJob } = await import('@/secure/protocol/chat/share-job');
  const { prepareSecureShare, sendSecureShare } = await import('./share/send');
  const { shareSecureStatus } = await import('./share/host');
  const { listSocialLetters } = await import('@/model/letters/letter-store');
  return Object.assign(phone, {
    letters: listSocialLetters,
    /** Resolves when the server knows which installation to wake for the secure device. */
    async isBound() {
      const { device } = (await secureMessaging.status(phone.key))!.device!;
      // The arguments show just that the request went out. Awaiting the promise it returned waits
      // for the server's answer too.
      await vi.waitFor(() => expect(bind).toHaveBeenCalledWith(device, installation));
      await bind.mock.results[0]!.value;
    },
    epochWith: (other: { key: string }) => pairEpoch(phone.key, other.key)!,
    async shareSheet(bytes: Uint8Array) {
      const host = createShareHost(phone.key, secureMessaging, phone.hub.api!, bytes);
      // The status is read right before the job is prepared. `send` then carries the job to its
      // end in the sheet, while `leave` hands the same kind of job to the app's own code to
      // finish.
      const prepare = async (target: SecureShareTarget, text: string, file?: SecureShareFile) =>
        prepareSecureShare(host, target, text, file, await shareSecureStatus(host, phone.key, target));
      return {
        send: async (...share: Parameters<typeof prepare>) => sendSecureShare(host, await prepare(...share), () => {}),
        leave: async (...share: Parameters<typeof prepare>) => resumeSecureShareJob(await prepare(...share), bytes),
      };
    },
    /** Of a file only the message leaves any more. */
    holdFiles() {
      // Nothing puts the old method back, here or in `goOffline`. A test that uses them goes on
      // with a phone started anew.
      ServerClient.prototype.putFileParts = async () => {
        throw new Error('No connection');
      };
    },
    goOffline() {
      ServerClient.prototype.request = async () => {
        throw new Error('No connection');
      };
    },
    /** The connection breaks whenever a message was sealed. */
    cutOffSealed(isCutOff: boolean) {
      // A plain function, since `this` has to be the client on which the original is called. The
      // failure comes before the request leaves, so the server never sees the sealed message,
      // while other paths still work.
      ServerClient.prototype.request = async function (path, ...call) {
        if (isCutOff && path.endsWith('/append')) throw new Error('No connection');
        return request.call(this, path, ...call);
      };
    },
    /** The sealed parts that have gone to the server. */
    sentParts: [] as unknown[],
    publish: (story: NewStory) => publishServerStory(phone.hub, story),
    finishLeftDrafts: () => finishLeftDrafts(phone.hub),
    resume: async (id: string) => resumeSecureStory(await publication(), id),
    cancel: async (id: string) => cancelSecureStory(await publication(), id),
    drafts: () => secureStoryArchive().drafts(phone.key),
    async storiesOf(other: { key: string }) {
      await refreshServerStories(phone.hub, other.key);
      return serverStoryEntries(phone.hub, other.key);
    },
    /** From the second part of a status on nothing gets through. */
    watchParts(isCutOff: boolean) {
      const sent = this.sentParts;
      ServerClient.prototype.storyRequest = async function (path, body, signal) {
        if (path.endsWith('files/part')) {
          // With the cut on, the first part finds an empty list, is noted and goes out; the second
          // finds one entry and fails. Emptying the list therefore lets one more part through.
          if (isCutOff && sent.length > 0) throw new Error('No connection');
          sent.push(body);
        }
        return storyRequest.call(this, path, body, signal);
      };
    },
  });
}

test('a text written too early stays in the field until its chat is secure, and a status goes on after a restart', async () => {
  let anna = await startSecurePhone('Anna');
  let boris = await startSecurePhone('Boris');
  await connectPhones(anna, boris);
  const { conversation } = await anna.dialog(boris);
  // Boris is away from here on, so his chat with Anna can't become secure until he is started
  // again with what `kill` gave back.
  const left = boris.kill();

  const accepted = vi.fn();
  const draft = { stamp: '1' } as never;
  const early = conversation.sendText('Hello', undefined, {}, { draft, accepted });
  // The promise stays open for seconds. This empty handler keeps an early failure from counting as
  // unhandled, and `await early` below still throws it.
  early.catch(() => {});
  // That something does not happen can't be waited for, so the test lets real time pass before it
  // looks. By then the draft must not have been accepted, nor the text shown in the chat.
  await new Promise(resolve => setTimeout(resolve, 3000));
  expect([accepted.mock.calls, await anna.texts(boris)]).toEqual([[], []]);
  boris = await startSecurePhone('Boris', left);
  await early;
  await vi.waitFor(async () => expect(await boris.texts(anna)).toEqual(['Hello']));
  for (const phone of [anna, boris]) await phone.isBound();

  // Where somebody was when the connection broke isn't told after they have stopped sharing that.
  const { locations } = conversation;
  const place = (latitude: number) => ({ latitude, longitude: 37, accuracy: 10, updatedAt: Date.now() });
  const walk = await locations.startLocation(place(55), 3_600_000, '');
  anna.cutOffSealed(true);
  await expect(locations.updateLocation(walk, place(56))).rejects.toThrow('No connection');
  await locations.stopLocation(walk);
  anna.cutOffSealed(false);
  // Latitude 55 went out with the start, and 56 failed at the append. Were the failed place sent
  // along with the stop, Boris would see 56 here.
  await vi.waitFor(async () => {
    const { location } = (await boris.dialog(anna)).messages.at(-1)!;
    expect(location).toMatchObject({ latitude: 55, stoppedAt: expect.any(Number) });
  });

  const groupId = await groupOfPhones([anna, boris]);
  await (await boris.chat(groupId)).sendText('To all');
  const chat = await anna.chat(groupId);
  await vi.waitFor(() => expect(chat.messages.map(({ text }) => text)).toEqual(['To all']));

  // From another app: the share sheet sends a text by itself, and leaves a file to the app.
  const { meta, bytes } = await newFile('b.jpg', 300_000);
  const { name, mime, digest } = meta;
  const shared: SecureShareFile = { id: 'b', kind: 'image', name, mime, digest, bytes: bytes.length };
  const sheet = await anna.shareSheet(bytes);
  const personal = { kind: 'peer', id: boris.key, epoch: anna.epochWith(boris) } as const;
  const { revision, members } = (await anna.chat(groupId)).summary;
  // A group is named together with the revision and members it had when it was chosen, a personal
  // chat with the epoch of the pair.
  const common = { kind: 'group', id: groupId, revision, members } as const;
  for (const target of [personal, common]) await sheet.send(target, 'Shared');
  await sheet.send(personal, '', shared);
  await sheet.leave(common, 'Look', shared);
  const received = async (): Promise<OpenChat[]> => [
    (await boris.dialog(anna)).conversation,
    await boris.chat(groupId),
  ];
  // The chats are fetched anew on each try. Until a file has come whole, `find` gives nothing and
  // the next line throws, which makes `waitFor` try again.
  await vi.waitFor(async () => {
    for (const chat of await received()) {
      expect(chat.messages.map(({ text }) => text)).toContain('Shared');
      const message = chat.messages.find(({ attachment, mediaDownload }) => attachment && !mediaDownload)!;
      expect(Buffer.compare((await chat.attachmentData(message)).bytes, bytes)).toBe(0);
    }
  });

  // The app is killed while a status is on its way.
  const story = await newStory();
  anna.watchParts(true);
  await expect(anna.publish(story)).rejects.toThrow('No connection');
  // Kept before `anna` is set to the restarted phone, which has a list of its own.
  const sent = anna.sentParts;
  // The argument is evaluated first, so the old phone is dead before the new one starts with its
  // content.
  anna = await startSecurePhone('Anna', anna.kill());
  anna.watchParts(false);
  const { id } = story.story;
  await anna.finishLeftDrafts();
  // The first part goes out once more although it had been sent before the kill, so there are two
  // entries and not one. Its body has to equal the earlier one, so resuming must use the part as
  // it was sealed then.
  expect(anna.sentParts).toHaveLength(2);
  expect(anna.sentParts[0]).toEqual(sent[0]);
  expect(await anna.drafts()).toEqual([]);
  // `waitFor` passes on what its callback returns, here the stories of the try that succeeded.
  const [shown] = await vi.waitFor(async () => {
    const stories = await boris.storiesOf(anna);
    expect(stories).toMatchObject([{ id, attachment: { caption: 'Утро' } }]);
    return stories;
  });
  expect(await shown!.read()).toEqual(story.bytes);

  const other = await newStory();
  // Without this the two parts of the first status would still be in the list, and the cut would
  // stop the new one at its first part instead of its second.
  anna.sentParts.length = 0;
  anna.watchParts(true);
  await expect(anna.publish(other)).rejects.toThrow('No connection');
  await anna.cancel(other.story.id);
  expect(await anna.drafts()).toEqual([]);
  // Cancelling must take away what a resume would need, not just hide the draft. Boris goes on
  // seeing the first status alone.
  await expect(anna.resume(other.story.id)).rejects.toThrow();
  expect((await boris.storiesOf(anna)).map(({ id }) => id)).toEqual([id]);

  // Nor do those take a status from all others whose chats can't be secure, or who have blocked its author.
  anna.watchParts(false);
  // No phone is started for Vera, so there is nobody to make her chat secure. The status must
  // reach Boris all the same.
  await anna.contacts.saveSharedContact({ publicKey: keyOf(1), name: 'Vera' });
  expect((await anna.contacts.listContacts()).map(({ name }) => name)).toContain('Vera');
  const third = await newStory();
  await anna.publish(third);
  await vi.waitFor(async () => {
    expect((await boris.storiesOf(anna)).map(({ id }) => id)).toContain(third.story.id);
  });
  await boris.setBlocked(anna, true);
  // Two in a row, so that the second also shows whether the first left something behind that holds
  // up the next.
  for (const next of [await newStory(), await newStory()]) await anna.publish(next);
  expect(await anna.drafts()).toEqual([]);
  for (const phone of [anna, boris]) phone.kill();
});

// Fills both phones with unsent things while secure chats aren't demanded yet, then kills them,
// changes the rule and starts them again. In the end each chat must hold exactly the expected
// texts, none of them twice.
test('what waited to be sent when all chats had to become secure arrives, and holds up nothing', async () => {
  await server.requireSecureChats(false);
  let anna = await startSecurePhone('Anna');
  let boris = await startSecurePhone('Boris');
  await connectPhones(anna, boris);
  const groupId = await groupOfPhones([anna, boris]);
  const chatsOf = async (phone: typeof anna, other: typeof anna): Promise<OpenChat[]> => [
    (await phone.dialog(other)).conversation,
    await phone.chat(groupId),
  ];
  // `chatsOf` gives the personal chat first and the group second, and this takes the first.
  const [personal] = await chatsOf(anna, boris);
  // This text reaches Boris now and is deleted for everybody while Anna is offline. It must be
  // missing from his texts at the end, which shows that the deletion arrived.
  await personal!.sendText('Oops');
  for (const chat of await chatsOf(boris, anna)) await chat.sendText('Hello');
  // What lies on the server by then is kept aside until somebody has looked at it.
  await vi.waitFor(async () => {
    for (const { messages } of await chatsOf(boris, anna))
      expect(messages.at(-1)).toMatchObject({ status: 'delivered' });
    // Both inboxes have to be empty before the connection is cut. What the rest of the test sees
    // arrive was then waiting on a phone and not on the server.
    for (const { hub, groups } of [anna, boris]) {
      expect(await hub.api!.inbox()).toEqual([]);
      expect(await groups.api.groupRequest('/api/groups/history/inbox')).toMatchObject({ items: [] });
    }
  });
  const photo = await newFile('a.jpg', 300_000);
  anna.holdFiles();
  // Not awaited, as the parts of the file can't go through. The message itself does, and Boris
  // seeing its text is the sign to go offline.
  personal!.sendAttachment(photo.meta, photo.bytes, {}, () => {}).catch(() => {});
  await vi.waitFor(async () => expect(await boris.texts(anna)).toContain('Фото'));
  anna.goOffline();
  // From here on Anna acts without a connection: she reads, reacts, deletes, writes and sends a
  // letter. Each call may fail, which is why the errors are dropped; what counts is that the act
  // is kept until later.
  for (const chat of await chatsOf(anna, boris)) {
    const theirs = chat.messages.findLast(({ from }) => from === 'peer')!;
    await chat.markRead([theirs.id]).catch(() => {});
    await chat.react(theirs, '👍').catch(() => {});
  }
  const { conversation } = await anna.dialog(boris);
  await conversation.deleteMessages([conversation.messages[0]!], 'all').catch(() => {});
  await conversation.sendText('Unsent').catch(() => {});
  await conversation.letters.sendSocial({ title: 'For you', text: 'Hello', mode: 'support' }).catch(() => {});

  // Both phones are down when the rule changes, so each meets it on starting, with its unsent
  // things still in its content.
  const left = [anna.kill(), boris.kill()];
  await server.requireSecureChats(true);
  anna = await startSecurePhone('Anna', left[0]);
  boris = await startSecurePhone('Boris', left[1]);
  // The chats may not be secure yet, so sending is tried until it no longer fails. A try that
  // failed but left its text behind would show up as a second copy in the exact list below.
  for (const chat of await chatsOf(anna, boris)) await vi.waitFor(() => chat.sendText('And now?'));
  const [letter] = await anna.letters();
  // The letter doesn't go by itself in this test: it is looked up in the restarted phone's store
  // and sent again by its id.
  await (await anna.dialog(boris)).conversation.letters.retrySocial(letter!.id);
  await vi.waitFor(async () => expect(await boris.letters()).toMatchObject([{ title: 'For you' }]));
  await vi.waitFor(async () => {
    for (const { messages, target } of await chatsOf(boris, anna)) {
      // A photo still being downloaded is left out, so its text counts once the whole file is
      // there. Deleted messages are left out as well.
      const texts = messages.flatMap(({ deleted, mediaDownload, text }) => (deleted || mediaDownload ? [] : text));
      // The sort goes by character code, which puts Cyrillic after Latin: the personal chat gives
      // And now?, Hello, Unsent, Фото, and the group just the first two.
      expect(texts.sort()).toEqual(['And now?', 'Hello', ...(target.startsWith('personal') ? ['Unsent', 'Фото'] : [])]);
      // The read mark and the reaction may stand in either order in the JSON, hence the two
      // alternatives. Personal and group messages may name the mark differently, so either name
      // will do.
      expect(JSON.stringify(messages)).toMatch(/"(readAt|readBy)".*👍|👍.*"(readAt|readBy)"/);
    }
  });
  for (const phone of [anna, boris]) phone.kill();
});

test('an account that is about to be deleted leaves its group to the others, who write on', async () => {
  const anna = await startGroupPhone('Anna', server);
  const { leaveSecureGroups } = await import('@/secure/protocol/chat/leaving-groups');
  // Imported after Anna's start and before Boris's, like the function above, so both are taken as
  // they are for Anna's phone.
  const { ServerClient } = await import('@/net/api/client/server-client');
  const boris = await startGroupPhone('Boris', server);
  await connectPhones(anna, boris);
  const groupId = await groupOfPhones([anna, boris]);
  await (await anna.chat(groupId)).sendText('Still here');
  const offline = vi.spyOn(ServerClient.prototype, 'request').mockRejectedValue(new Error('No connection'));
  // A lost connection leaves open whether the group was left, so the call has to fail and can be
  // repeated.
  await expect(leaveSecureGroups(anna.key)).rejects.toThrow('No connection');
  const { ServerRequestError } = await import('@/net/api/client/request-errors');
  // With this answer the same call succeeds, though no request got through. Anna is still in the
  // group afterwards, as her next text shows.
  offline.mockRejectedValue(new ServerRequestError('The account is gone', 401));
  await leaveSecureGroups(anna.key);
  offline.mockRestore();
  await vi.waitFor(async () => (await anna.chat(groupId)).sendText('Bye'));
  await vi.waitFor(async () => expect((await boris.chat(groupId)).messages).toHaveLength(2));
  // Now with a working connection, so this time she really leaves. Boris has to end up as the sole
  // member, with the role of admin, and still be able to write.
  await leaveSecureGroups(anna.key);
  anna.kill();
  await vi.waitFor(async () => {
    await boris.refresh();
    expect(boris.groups.groups).toMatchObject([{ members: [{ publicKey: boris.key, role: 'admin' }] }]);
  });
  await (await boris.chat(groupId)).sendText('Alone');
  boris.kill();
});
