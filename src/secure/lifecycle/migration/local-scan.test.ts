/*
 * Runs the scan over records that are really sealed and pass through the real reader, so key
 * sorting, opening and counting are tested together. `inspect` seals plain values, takes a
 * snapshot of them and scans it at a fixed time. The tables give the stored records and the exact
 * keys that must come out; further tests cover paged groups, envelopes, damaged records, the
 * comparison of snapshots and the limits.
 */
import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { STATUS_STORY_DURATION_MS } from '@/core/formats/special-content';
import { writeGroupHistory } from '@/core/storage/history/group-history';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import { createMemoryStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { createLocalReader } from './local-reader';
import { inspectSecureMigrationLocalMetadata, isSameSnapshot } from './local-scan';

const identity = makeIdentity(randomBytes);
const owner = identity.publicKey;
const now = 1_800_000_000_000;
/**
 * Serves as the id of messages, of the letter, of the status and of the group, while `other`
 * stands for packets, controls, reactions and the epoch. An expected key thus shows which of the
 * two ids it was built from.
 */
const id = 'a'.repeat(32);
const other = 'b'.repeat(32);
const peer = 'c'.repeat(64);
const chat = `roda.history.v1:${owner}:${peer}:vps-relay`;
const groupChat = `roda.group-history.v1:${owner}:${id}:${other}`;
const groupOutbox = `group-file:${owner}:${id}:${other}:outbox`;
const letters = `roda.social-letters.v1:${owner}`;

type Stored = { readonly [key: string]: unknown };

/** What the scan finds on a device that holds these records. */
async function inspect(stored: Stored, cancelled: string[] = [], terminal: object = {}) {
  const texts = new Map<string, string>();
  for (const [key, value] of Object.entries(stored)) {
    // These three are opened with `readLocalHistory`, other records with `decryptLocal`, so each
    // must be sealed in the matching way.
    const isHistory = [chat, groupChat, letters].includes(key);
    texts.set(
      key,
      isHistory ? writeLocalHistory(key, value, identity, randomBytes) : encryptLocal(value, identity, randomBytes),
    );
  }
  // The real reader sorts the keys, so a key of a wrong form would be missing from the snapshot
  // instead of failing.
  const read = createLocalReader({
    getAllKeys: async () => [...texts.keys()],
    read: async key => texts.get(key) ?? null,
    uploads: () => 0,
  });
  const rooms = new Map(Object.entries(terminal));
  return inspectSecureMigrationLocalMetadata(owner, identity, await read(owner), now, new Set(cancelled), rooms);
}

const own = { id, from: 'me', status: 'pending', text: 'Hello', time: now };
const theirs = { id, from: 'peer', status: 'delivered', text: 'Hello', time: now };
/**
 * Has an id of its own, so the expected key ends in `other` and not in the id of the message.
 */
const reaction = { emoji: '👍', time: now, id: other, pending: true };
const span = { startedAt: now, expiresAt: now + 1000, sequence: 1 };
const stop = { ...span, stoppedAt: now + 1 };
/**
 * Began one millisecond before `now`, so it is still running when the scan looks.
 */
const story = { id, createdAt: now - 1, expiresAt: now - 1 + STATUS_STORY_DURATION_MS };
/**
 * Moved back by ten durations, it expired nine durations and one millisecond before `now`. The
 * difference from `story` is time alone.
 */
const ended = { ...story, createdAt: story.createdAt - 10 * STATUS_STORY_DURATION_MS };
ended.expiresAt = ended.createdAt + STATUS_STORY_DURATION_MS;
const box = { nonce: '1'.repeat(48), ciphertext: '2'.repeat(64) };
const command = { v: 1, id, from: 'me', packetId: other, envelope: box };
const letter = { id, peer, from: 'me', title: 'Hi', text: 'Hello', mode: 'support', time: now, status: 'pending' };
const group = { messages: [], controls: [], muted: false };
const room = secureConversationId({ kind: 'group', groupId: id });
/**
 * The lifecycle as the group's history stores it. The group counts as left only if the engine's
 * map holds an equal record.
 */
const left = { room, state: 'left', operationId: id, seq: 3 };

// Each row has a name, the stored records, the keys that must wait and, where needed, cancelled
// keys or rooms the engine knows as ended. The order of the keys matters: a group's controls come
// before its messages, and a message's sending before its reaction. The stopped location is stored
// twice, in a mark and in its message, and must still give one key.
test.each<[string, Stored, string[], { cancelled?: string[]; terminal?: object }?]>([
  ['an unsent text', { [chat]: [own] }, [`${chat}:send:${id}`]],
  ['one that was moved into the archive', { [chat]: [own] }, [], { cancelled: [`${chat}:send:${id}`] }],
  ['one that can never be sent', { [chat]: [{ ...own, secureFailure: 'closed' }] }, []],
  ['one that was deleted', { [chat]: [own], [`${chat}:deleted:me:${id}`]: { v: 1, id, from: 'me' } }, []],
  [
    'a deletion under way',
    { [chat]: [own], [`${chat}:delete-all:me:${id}`]: command },
    [`${chat}:delete-all:me:${id}`],
  ],
  ['a finished one', { [`${chat}:delete-all:me:${id}`]: { ...command, sent: true, revoked: true, cleaned: true } }, []],
  [
    'a message and a reaction to it',
    { [chat]: [{ ...own, reactions: { me: reaction } }] },
    [`${chat}:send:${id}`, `${chat}:reaction:${other}`],
  ],
  ['a receipt', { [chat]: [{ ...theirs, readAt: now }] }, [`${chat}:read:${id}`]],
  ['a sent one', { [chat]: [{ ...theirs, readAt: now, readReceiptSent: true }] }, []],
  [
    'a stopped location, told by its mark and its message',
    {
      [chat]: [{ ...own, status: 'sent', locationPending: { id: other, time: now, stop } }],
      [`${chat}:location-stop:me:${id}`]: { v: 1, id, from: 'me', stop, pending: { id: other, time: now } },
    },
    [`${chat}:location:${other}`],
  ],
  [
    'a deleted status that viewers still have',
    { [`${chat}:story-deleted:me:${id}`]: { story, packetId: other, envelope: box } },
    [`${chat}:story-deleted:me:${id}`],
  ],
  ['one that has ended', { [`${chat}:story-deleted:me:${id}`]: { story: ended, packetId: other, envelope: box } }, []],
  ['a letter', { [letters]: [letter] }, [`${letters}:send:${peer}:${id}`]],
  ['news of all', { [`${chat}:admin-pending:${id}`]: { ...own, status: 'queued' } }, [`${chat}:admin-pending:${id}`]],
  [
    'a group',
    { [groupChat]: { ...group, messages: [{ ...own, author: owner }], controls: [{ id: other }] } },
    [`${groupChat}:control:${other}`, `${groupChat}:send:${id}`],
  ],
  [
    'a group that was left',
    { [groupChat]: { ...group, messages: [own], controls: [{ id: other }], secureLifecycle: left } },
    [],
    { terminal: { [room]: left } },
  ],
  [
    'one of which the engine says something else',
    { [groupChat]: { ...group, messages: [own], secureLifecycle: left } },
    [`${groupChat}:send:${id}`],
    { terminal: { [room]: { ...left, seq: 4 } } },
  ],
])('%s', async (_name, stored, pendingKeys, { cancelled, terminal } = {}) => {
  // `toMatchObject` compares arrays item by item and by length, so a key too many fails as well as
  // a missing one.
  expect(await inspect(stored, cancelled, terminal)).toMatchObject({ pendingKeys, localOutgoing: pendingKeys.length });
});

test('what waits in a group is found behind all that was said since, unless it was cleared', async () => {
  const { write, getKeys, multiGet, getAllKeys, getItem } = createMemoryStore();
  const disk = {
    write,
    keys: getKeys,
    // The memory store answers with pairs of key and text, while the group writer is given a disk
    // that answers with texts alone.
    getMany: async (keys: readonly string[]) => (await multiGet(keys)).map(([, text]) => text),
  };
  // Stands for a group that has nothing stored yet.
  const none = { value: { messages: [] as object[] }, text: null, pages: new Map(), unlisted: [] };
  // Nine messages with the ids 000… to 888…, all of them own and pending.
  const messages = Array.from({ length: 9 }, (_, place) => ({ ...own, author: owner, id: `${place}`.repeat(32) }));
  // Hides the messages 1 to 8, so that the oldest, number 0, is the only one left waiting.
  const secureHidden = messages.slice(1, 9).map(message => ({ sender: owner, id: message.id }));
  await writeGroupHistory(groupChat, disk, identity, none, { ...group, messages, ...{ secureHidden } });
  // Takes all keys the writer left in the store, so pages of the group reach the scan as records.
  const snapshot = await createLocalReader({ getAllKeys, read: getItem, uploads: () => 0 })(owner);
  const { pendingKeys } = inspectSecureMigrationLocalMetadata(owner, identity, snapshot, now);
  expect(pendingKeys).toEqual([`${groupChat}:send:${messages[0]!.id}`]);
});

test('sealed envelopes count while something waits that would send them', async () => {
  // Three envelopes lie on the device, but only the first belongs to the waiting message: nothing
  // refers to `other` in this chat, or to the group's envelope.
  const envelopes = { [`${chat}:outbox:${id}`]: {}, [`${chat}:outbox:${other}`]: {}, [`${groupOutbox}:${id}`]: {} };
  expect((await inspect({ [chat]: [own], ...envelopes })).legacyEnvelopes).toBe(1);
  // Once the sending is cancelled, its envelope no longer counts either, though it is still
  // stored.
  expect((await inspect({ [chat]: [own], ...envelopes }, [`${chat}:send:${id}`])).legacyEnvelopes).toBe(0);
});

// Each row breaks one tie: the room against the group's id, the record's id against that in its
// key, and the form of a message id.
test.each<[string, Stored]>([
  ['a group with the room of another', { [groupChat]: { ...group, secureLifecycle: { ...left, room: peer } } }],
  ['a mark of another message', { [`${chat}:deleted:me:${id}`]: { v: 1, id: other, from: 'me' } }],
  ['a message without an id', { [chat]: [{ ...own, id: 1 }] }],
])('%s stops the scan', async (_name, stored) => {
  // Damage must end in an error and not in a count of zero, which would open the gate.
  await expect(inspect(stored)).rejects.toThrow('Не удалось проверить локальные данные');
});

test('two looks are the same when nothing has changed', () => {
  // Sealed once and then shared by all the looks, because the comparison is of the sealed texts
  // and not of what they hold.
  const texts = [chat, groupChat].map((key, at): [string, string] => {
    return [key, writeLocalHistory(key, at ? group : [theirs], identity, randomBytes)];
  });
  const look = (histories: typeof texts, activeUploads = 0) => {
    return { histories, records: [], envelopeKeys: [], activeUploads, scannedKeys: 2 };
  };
  // The order in which a store lists its keys doesn't count as a change.
  expect(isSameSnapshot(look([...texts].reverse()), look(texts))).toBe(true);
  expect(isSameSnapshot(look(texts, 1), look(texts))).toBe(false);
  expect(isSameSnapshot(look(texts.slice(1)), look(texts))).toBe(false);
});

// Each row goes one past a limit. Unrelated keys count towards the 50,000, so any name will do
// there; the 257 histories need distinct peers and get them from a padded number.
test.each([
  [50_001, () => 'roda.other', 'превышает 50 000 ключей'],
  [257, (at: number) => `roda.history.v1:${owner}:${at.toString().padStart(64, '0')}:vps-relay`, 'превышает 256'],
])('a device with more than the screen can wait for is left alone (%i)', async (count, keyOf, failure) => {
  const keys = Array.from({ length: count }, (_, at) => keyOf(at));
  // Short texts keep the limits on length out of the way.
  const read = createLocalReader({ getAllKeys: async () => keys, read: async () => '[]', uploads: () => 0 });
  await expect(read(owner)).rejects.toThrow(failure);
});
