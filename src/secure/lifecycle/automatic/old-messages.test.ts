/*
 * Plays whole conversations between phones on one test server while it goes over from the old app
 * to the one that demands secure chats. Phones are killed and started again from the content that
 * they left behind, which is how an update, a crash or an old phone is acted out. The tests look
 * at the texts that the chats end up with, so they cover order, loss and duplicates across the
 * change. Nearly everything arrives in the background, hence the repeated waiting instead of
 * single checks.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type GroupPhone, groupOfPhones, startGroupPhone } from '@/chat/groups/phones.fixture';
import type { OpenChat } from '@/chat/open-chat';
import { connectPhones } from '@/chat/personal/phones.fixture';
import { newStory } from '@/chat/stories/stories.fixture';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import { startSecureServer } from '../phones.fixture';

let server: Awaited<ReturnType<typeof startSecureServer>>;
beforeAll(async () => {
  server = await startSecureServer();
});
afterAll(() => server.close());

/** With the old app, or with the one in which every chat must be secure. */
async function startApp(name: string, isNew: boolean, content?: DeviceContent) {
  // The setting belongs to the server that all phones here share, not to the phone. It is made
  // before the phone starts, and stays until the next call.
  await server.requireSecureChats(isNew);
  const phone = await startGroupPhone(name, server, content);
  const { publishServerStory } = await import('@/chat/stories/publish');
  const { refreshServerStories } = await import('@/chat/stories/refresh');
  const { serverStoryEntries } = await import('@/chat/stories/feed');
  const { legacyRecoveryService } = await import('../recovery/service');
  return Object.assign(phone, {
    /** A message that was kept out of its secure chat. */
    async keptMessage(id: string) {
      return (await legacyRecoveryService(phone.key).items(phone.key)).find(({ source }) => source?.id === id);
    },
    publish: async () => publishServerStory(phone.hub, await newStory()),
    async storiesOf(other: GroupPhone) {
      await refreshServerStories(phone.hub, other.key);
      return serverStoryEntries(phone.hub, other.key);
    },
  });
}

/**
 * The personal chat comes first and the group second; the pairs of expected texts below rely on
 * both being there.
 */
const chatsOf = async (phone: GroupPhone, other: GroupPhone, groupId: string): Promise<OpenChat[]> => [
  (await phone.dialog(other)).conversation,
  await phone.chat(groupId),
];
const textsOf = async (...chats: Parameters<typeof chatsOf>) =>
  (await chatsOf(...chats)).map(({ messages }) => messages.map(({ text }) => text));

/** Tries until the text is stored: then it leaves by itself. */
function write(chat: OpenChat, text: string): Promise<void> {
  // A failure before the text was stored is thrown on, so waitFor tries again. A failure after
  // that is swallowed, because another attempt would send the text a second time. Each attempt has
  // its own mock, so an earlier one can't be taken for this one.
  return vi.waitFor(async () => {
    const stored = vi.fn();
    await chat.sendText(text, stored).catch(failure => {
      if (!stored.mock.calls.length) throw failure;
    });
  });
}

test('what waits at the server when all chats must become secure is read in its chat, once, however often the app is killed', async () => {
  let anna = await startApp('Anna', false);
  let boris = await startApp('Boris', false);
  await connectPhones(anna, boris);
  const groupId = await groupOfPhones([anna, boris]);
  await anna.dialog(boris);
  let left = boris.kill();
  for (const chat of await chatsOf(anna, boris, groupId)) await chat.sendText('While you were away');

  // Arguments are evaluated first, so the old app is dead before the server begins to demand
  // secure chats.
  anna = await startApp('Anna', true, anna.kill());
  const chats = await chatsOf(anna, boris, groupId);
  let writing: Promise<unknown> | undefined;
  for (const writes of [6, 0, 20]) {
    boris = await startApp('Boris', true, left);
    // Starts in the first round only, as ??= skips the right side afterwards: each chat gets the
    // text once, though Boris starts three times here. It isn't awaited inside the loop, so that
    // his phone is killed while the sending may still be going on.
    writing ??= Promise.all(chats.map(chat => write(chat, 'And now?')));
    left = await boris.killAfter(writes);
  }
  boris = await startApp('Boris', true, left);
  await writing;
  await vi.waitFor(async () => {
    const texts = ['While you were away', 'And now?'];
    // Whole lists are compared, so a message that stays lost, doubled or out of order keeps this
    // from passing until waitFor gives up.
    expect(await textsOf(boris, anna, groupId)).toEqual([texts, texts]);
  });
  for (const phone of [anna, boris]) phone.kill();
});

test('somebody with the old app is read as ever, and keeps no other chat from becoming secure; with the new one theirs do, too', async () => {
  let boris = await startApp('Boris', false);
  const anna = await startApp('Anna', true);
  const clara = await startApp('Clara', true);
  for (const other of [boris, clara]) await connectPhones(anna, other);
  const groupId = await groupOfPhones([anna, boris]);
  const writeBoth = async (phone: GroupPhone, other: GroupPhone, text: string) => {
    for (const chat of await chatsOf(phone, other, groupId)) await write(chat, text);
  };
  const isRead = (phone: GroupPhone, other: GroupPhone, ...texts: string[]) =>
    vi.waitFor(async () => expect(await textsOf(phone, other, groupId)).toEqual([texts, texts]));

  await writeBoth(boris, anna, 'Hello');
  await isRead(anna, boris, 'Hello');
  // Done while Boris still has the old app; the end of the test looks for this mark on his new
  // one.
  for (const chat of await chatsOf(anna, boris, groupId)) await chat.markRead([chat.messages[0]!.id]);
  await write((await anna.dialog(clara)).conversation, 'Hello');
  await vi.waitFor(async () => expect(await clara.texts(anna)).toEqual(['Hello']));
  await writeBoth(boris, anna, 'Still here');
  await isRead(anna, boris, 'Hello', 'Still here');
  await boris.publish();
  expect(await anna.storiesOf(boris)).toHaveLength(1);

  boris = await startApp('Boris', true, boris.kill());
  await writeBoth(anna, boris, 'At last');
  await isRead(boris, anna, 'Hello', 'Still here', 'At last');
  await vi.waitFor(async () => {
    // Takes the personal chat alone. Its first message is his "Hello", whose read mark must have
    // outlasted the change of apps.
    const [{ messages }] = (await chatsOf(boris, anna, groupId)) as [OpenChat];
    expect(messages[0]).toMatchObject({ readAt: expect.any(Number) });
  });
  for (const phone of [anna, boris, clara]) phone.kill();
});

test('what an old phone still sends to a secure chat stays out of it, and keeps no other chat from becoming secure', async () => {
  let boris = await startApp('Boris', false);
  const anna = await startApp('Anna', true);
  const clara = await startApp('Clara', true);
  await connectPhones(anna, boris);
  // This content is used twice: for the new app now, and below for an old phone that knows nothing
  // of what has happened since.
  const left = boris.kill();
  boris = await startApp('Boris', true, left);
  await write((await anna.dialog(boris)).conversation, 'Hello');
  await vi.waitFor(async () => expect(await boris.texts(anna)).toEqual(['Hello']));
  boris.kill();

  const old = await startApp('Boris', false, left);
  const saved = vi.fn<(id: string) => void>();
  await (await old.dialog(anna)).conversation.sendText('From a drawer', saved);
  // The id is handed to the callback of sendText, and is the one way to find this message among
  // those that were kept out.
  const [id] = saved.mock.calls[0]!;
  await vi.waitFor(async () => expect(await anna.keptMessage(id)).toMatchObject({ ready: false }));
  await connectPhones(anna, clara);
  await write((await anna.dialog(clara)).conversation, 'Hello');
  await vi.waitFor(async () => expect(await clara.texts(anna)).toEqual(['Hello']));
  // Anna's secure chat still shows her own text alone, although the message from the old phone has
  // reached her.
  expect(await anna.texts(boris)).toEqual(['Hello']);
  const isMoved = async () => expect(await anna.keptMessage(id)).toMatchObject({ label: 'From a drawer', ready: true });
  await vi.waitFor(isMoved);
  for (const phone of [anna, old, clara]) phone.kill();
});
