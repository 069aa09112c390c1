/*
 * Runs three phones against one restartable server and checks that their secure chats end up the
 * same everywhere. Each phone gets an identity on the relay, then Anna creates a room with Boris
 * and one for the group, and the others join. Messages go out in two rounds, the second broken by
 * a server restart and a killed phone. After both rounds the phones must agree, and nothing that
 * was accepted may be missing. At the end a member is removed and the remaining two still reach
 * each other.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { groupOfPhones, startGroupPhone } from '@/chat/groups/phones.fixture';
import { newFile } from '@/chat/media/file.fixture';
import type { OpenChat } from '@/chat/open-chat';
import { connectPhones, restartableServer } from '@/chat/personal/phones.fixture';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import type { SecureMessagingStatus } from '@/native/secure-messaging';

type Server = Awaited<ReturnType<typeof restartableServer>>;
type SecurePhone = Awaited<ReturnType<typeof startSecurePhone>>;
type StatusOf = { status(): Promise<SecureMessagingStatus | null> };

/** A phone that can make its chats secure, as nobody can yet in the app. */
async function startSecurePhone(name: string, server: Server, content?: DeviceContent) {
  const phone = await startGroupPhone(name, server, content);
  const { secureMessagingSession } = await import('./chat/session');
  const { provideSecureSessions } = await import('./chat/session-services');
  const { secureMessaging } = await import('./engine/bridge');
  const { secureProfileLifecycle } = await import('./profile/lifecycle');
  const { secureChatContext } = await import('./chat/target');
  const steps = await import('./room-steps.fixture');
  const status = () => secureMessaging.status(phone.key);
  provideSecureSessions({
    flushRetirements: secureProfileLifecycle.flushRetirements,
    beforeMigration: async () => (await status())!,
    // Nothing to prepare: the test creates and joins the rooms itself.
    prepareChat: async () => {},
    prepareChats: async () => {},
  });
  async function device() {
    const { coordinator, client } = await secureMessagingSession(phone.key);
    return { coordinator, relay: client.secureMessagingRelay(), status };
  }
  type Target = Parameters<typeof secureChatContext>[1];
  return Object.assign(phone, {
    status,
    // Must have run on a phone before another one creates a room with it, since create reads its
    // device from its status.
    async begin() {
      const { accountId } = (await phone.hub.api!.contactCodes()) as { accountId: string };
      await (await device()).coordinator.initialize(accountId, Date.now());
    },
    async create(target: Target, others: readonly StatusOf[]) {
      // The `!` makes this throw while a status or device is missing, so calls to create are
      // wrapped in waitFor and tried again.
      const members = await Promise.all(others.map(async other => (await other.status())!.device!));
      await steps.createSecureRoom(await device(), secureChatContext(phone.key, target), members);
    },
    // The room must exist first: somebody else creates it, then this phone joins.
    join: async (target: Target) => steps.joinSecureRoom(await device(), secureChatContext(phone.key, target)),
  });
}

test('people whose chats are secure send texts, files and recordings, with one contact and in a group', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder, { hasSecureRelay: true });
  const phones: SecurePhone[] = [];
  // The order fixes each phone's place in the array, which the table of places repeats.
  const names = ['Anna', 'Boris', 'Vera'];
  for (const name of names) phones.push(await startSecurePhone(name, server));
  const [anna, boris, vera] = phones as [SecurePhone, SecurePhone, SecurePhone];
  for (const other of [boris, vera]) await connectPhones(anna, other);
  const groupId = await groupOfPhones(phones);
  for (const phone of phones) await phone.begin();
  await anna.dialog(boris);
  await boris.dialog(anna);

  await vi.waitFor(() => anna.create({ kind: 'peer', peer: boris.key }, [boris]));
  await boris.join({ kind: 'peer', peer: anna.key });
  const group = { kind: 'group', groupId } as const;
  await vi.waitFor(() => anna.create(group, [boris, vera]));
  for (const other of [boris, vera]) await other.join(group);

  // The content depends on the size, so the two recordings differ: 5000 bytes are filled with 231,
  // and 700,000 with 212.
  const recording = (bytes: number) => ({
    mime: 'audio/webm' as const,
    duration: 3000,
    bytes,
    base64: encodeMediaBase64(new Uint8Array(bytes).fill(bytes % 251)),
  });
  const places: Record<string, number> = { Anna: 0, Boris: 1, Vera: 2 };
  // Ids that a phone has taken on for sending. Being a set, it counts a message once even if it is
  // reported again.
  const accepted = new Set<string>();
  const accept = (id: string) => void accepted.add(id);
  /** Sends all that people send, whatever happens meanwhile. */
  const say = async (name: string, round: number) => {
    // Looked up at each call, because Boris's place gets a new phone after the restart.
    const phone = phones[places[name]!]!;
    const other = phones[name === 'Anna' ? 1 : 0]!;
    const chats: OpenChat[] = [await phone.chat(groupId)];
    // Vera writes in the group only. One round is thus 6 messages from Anna, 6 from Boris and 3
    // from Vera.
    if (name !== 'Vera') chats.push((await phone.dialog(other)).conversation);
    for (const chat of chats) {
      const { meta, bytes } = await newFile(`${name} ${round}.jpg`, 300_000 + round);
      const sent = [
        chat.sendText(`${name} ${round}`, accept),
        chat.sendAttachment(meta, bytes, {}, accept),
        chat.sendVoice(recording(round ? 700_000 : 5000), {}, accept),
      ];
      // The sends are not awaited, and some may fail when the server or the phone goes down.
      // Without a handler those rejections would fail the run.
      for (const one of sent) one.catch(() => {});
    }
  };
  // Waits until both sides of the personal chat and all three views of the group match, with at
  // least `least` messages accepted.
  const agree = (least: number) =>
    vi.waitFor(async () => {
      const personal = await Promise.all([phones[0]!.dialog(phones[1]!), phones[1]!.dialog(phones[0]!)]);
      const common = await Promise.all(phones.map(phone => phone.chat(groupId)));
      for (const chats of [personal.map(({ messages }) => messages), common.map(({ messages }) => messages)]) {
        // Sorted, so the views must hold the same messages but not in the same order.
        const seen = chats.map(messages => messages.map(({ id, text }) => `${id} ${text}`).sort());
        for (const one of seen) expect(one).toEqual(seen[0]);
        const open = chats.flat().filter(({ status, mediaDownload }) => status === 'pending' || mediaDownload);
        // Compares a list with an empty one rather than its length, so that a failure shows which
        // messages are unfinished.
        expect(open.map(({ text, status, mediaDownload }) => [text, status, mediaDownload])).toEqual([]);
      }
      // One phone's view of each chat is enough here, as the views were just found equal.
      const ids = new Set([personal[0]!, common[0]!].flatMap(({ messages }) => messages.map(({ id }) => id)));
      expect(accepted.size).toBeGreaterThanOrEqual(least);
      // Whatever was accepted must have arrived; this is what the restart puts to the test.
      expect([...accepted].filter(id => !ids.has(id))).toEqual([]);
    });

  for (const name of names) await say(name, 0);
  // Three phones, one round: 6 + 6 + 3.
  await agree(15);

  for (const name of ['Anna', 'Vera']) await say(name, 1);
  // In a secure group nothing is taken on before the server has said who belongs to it.
  await vi.waitFor(() => expect(accepted.size).toBe(24));
  // Returns once the sends have begun, so the server closes while Boris's messages are under way.
  await say('Boris', 1);
  await server.close();
  await vi.waitFor(() => server.start());
  // The new phone starts from what the killed one had stored, and takes its place in the array.
  phones[1] = await startSecurePhone('Boris', server, await phones[1]!.killAfter(5));
  // Still 24, which is 15 and the 9 of Anna and Vera. Boris may have been stopped before his last
  // 6 were accepted; those that were must arrive all the same.
  await agree(24);
  const { conversation, messages } = await phones[1]!.dialog(phones[0]!);
  for (const message of messages) {
    // Each message of the personal chat must name a secure room, either directly or through its
    // checkpoint, so none went the ordinary way.
    expect(message.secureRoom ?? message.secureCheckpoint?.room).toMatch(/^[0-9a-f]{64}$/);
    if (message.attachment)
      expect((await conversation.attachmentData(message)).bytes.length).toBe(message.attachment.bytes);
    if (message.voice) expect((await conversation.voiceData(message)).bytes).toBe(message.voice.bytes);
  }

  // The list of the group says who has its keys.
  const [first, second, third] = phones as [SecurePhone, SecurePhone, SecurePhone];
  // The group's state comes first, then a line for each member, after a refresh so that the list
  // is current.
  const listed = async (phone: SecurePhone) => {
    await phone.refresh();
    const { state, members } = phone.groups.groups.find(({ id }) => id === groupId)!;
    return [state, ...members.map(({ name, role }) => `${name} ${role}`)];
  };
  await first.groups.role(groupId, second.key, 'admin');
  await first.groups.remove(groupId, third.key);
  await vi.waitFor(async () => {
    for (const phone of [first, second]) expect(await listed(phone)).toEqual(['active', 'Anna admin', 'Boris admin']);
    // For the removed phone just the state is checked, not the members it still lists.
    expect((await listed(third))[0]).toBe('left');
  });
  // Sent after the removal, to show that the two who are left can still read each other.
  await (await first.chat(groupId)).sendText('Just us');
  await vi.waitFor(async () => {
    expect((await second.chat(groupId)).messages.map(({ text }) => text)).toContain('Just us');
  });
  for (const phone of phones) phone.kill();
  await server.close();
  await rm(folder, { recursive: true });
});
