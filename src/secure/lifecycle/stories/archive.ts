/*
 * Keeps the secure statuses that a profile may still look at and joins them with the drafts into
 * one archive. A received message is checked first, then noted as a publication if it is an own
 * one, then stored in the `received` lane unless it has ended. Looking up a status clears what has
 * ended, then reads the row and its record and compares room and device. Records are opened for
 * the given profile at each call, and the app shares one archive made on first use.
 */
import { isExactRecord, isHex } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { StoryManifest } from '@/core/crypto/story-packets';
import type { SecureReceivedMessage } from '@/secure/protocol/chat/received-message';
import { deviceRecords } from '@/secure/protocol/journals/device-records';
import { isSameRecord, ProfileRecords, type RecordSources } from '@/secure/protocol/journals/profile-records';
import {
  demandStory,
  parseSecureStoryManifest,
  rejectingStories,
  SECURE_STORY_FORMAT,
  secureStoryPeerContext,
} from '@/secure/protocol/records/stories';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { createStoryDrafts, type SecureStoryDrafts } from './drafts';
import { STORIES_CHANGED, StoryLane } from './lanes';
import { isPublication, recordPublication } from './publications';
import { parseReceivedSecureStory, type ReceivedSecureStory } from './records';

/** The secure statuses of this device: those to look at until they end, and own ones on their way out. */
export type SecureStoryArchive = SecureStoryDrafts & {
  /** `contextKey` is that of the message's room. A message that is no sound status fails with `SecureStoryRejectedError`. */
  receive(owner: string, message: SecureReceivedMessage, contextKey: string): Promise<void>;
  saveOwn(author: string, manifest: StoryManifest): Promise<void>;
  /** Whether the own message `id` of `room` was a status. */
  isOwnPublication(owner: string, room: string, id: string): Promise<boolean>;
  /** Nothing for a status that hasn't come, or has ended. */
  manifest(
    owner: string,
    author: string,
    id: string,
    room: string,
    senderDevice: string,
  ): Promise<StoryManifest | undefined>;
};

export function createSecureStoryArchive(sources: RecordSources & { readonly now?: () => number }): SecureStoryArchive {
  const { now = sharedTime } = sources;
  const open = (owner: string) => ProfileRecords.open(owner, sources, STORIES_CHANGED);

  async function store(records: ProfileRecords, owner: string, story: ReceivedSecureStory): Promise<void> {
    const { id, expiresAt: expires } = story.manifest.story;
    const lane = new StoryLane(records, owner, 'received');
    // Ended statuses go first, so they don't take up room that the new one needs.
    await lane.removeExpired(now());
    await lane.store({ author: story.author, id, expires }, story, held => demandStory(isSameRecord(held, story)));
  }

  return {
    ...createStoryDrafts(sources, now),

    async receive(owner, message, contextKey) {
      // Checked before the records are opened, so a message that fails leaves no trace in them.
      const manifest = storyIn(owner, message, contextKey, now());
      const records = await open(owner);
      const { sender: author, own, id } = message;
      // Comes before the test of the end: an own status that arrives after it has ended must still
      // be known as a publication. A repeated message finds its receipt and isn't counted again.
      if (own) await recordPublication(records, owner, message.room, id);
      if (manifest.story.expiresAt <= now()) return;
      // Own statuses get an empty room and device here as in `saveOwn`, so the record is the same
      // whichever of the two comes first; otherwise the second would fail as a different record.
      const [room, senderDevice] = own ? ['', ''] : [message.room, message.senderDevice];
      await store(records, owner, { v: 3, author, senderDevice, room, own, manifest });
    },

    async saveOwn(author, manifest) {
      const sound = parseSecureStoryManifest(manifest, now());
      if (sound.story.expiresAt <= now()) throw new Error('Срок истории истёк.');
      const story = { v: 3, author, senderDevice: '', room: '', own: true, manifest: sound } as const;
      await store(await open(author), author, story);
    },

    async isOwnPublication(owner, room, id) {
      return isPublication(await open(owner), owner, room, id);
    },

    async manifest(owner, author, id, room, senderDevice) {
      const lane = new StoryLane(await open(owner), owner, 'received');
      await lane.removeExpired(now());
      const row = (await lane.rows()).find(listed => listed.author === author && listed.id === id);
      // A row that isn't ready belongs to a store or removal that broke off and counts as not
      // there. The end is tested again because time passes while the rows are cleared and read.
      if (!row?.ready || row.expires <= now()) return undefined;
      const held = await lane.read(row);
      if (held === undefined) throw new Error('История ещё сохраняется. Повторите просмотр.');
      const story = parseReceivedSecureStory(held, owner, row);
      demandStory(story.own || (story.room === room && story.senderDevice === senderDevice));
      return story.manifest;
    },
  };
}

/** The status in a message, when the message is what its author sends to this profile, or from it. */
function storyIn(owner: string, message: SecureReceivedMessage, contextKey: string, now: number): StoryManifest {
  return rejectingStories(() => {
    const { sender, own, senderDevice, id, room, payload } = message;
    const { type, time, data } = payload;
    // `own` has to agree with the sender: a status from somebody else that is marked own would
    // otherwise be noted as this profile's publication.
    demandStory(
      type === 'story' &&
        isExactRecord(data, ['format', 'manifest', 'owner']) &&
        data.format === SECURE_STORY_FORMAT &&
        data.owner === sender &&
        own === (sender === owner) &&
        isHex(senderDevice, 32),
    );
    const manifest = parseSecureStoryManifest(data.manifest, now);
    const { story } = manifest;
    // An own message doesn't name the other account, so it is taken from the context key: in
    // `a:b:c` with `b` as the owner, the piece at 0 is skipped, `b` is passed over and `c` is the
    // peer. If nothing is left, the next check fails.
    const peer = own ? contextKey.split(':').find((account, at) => at > 0 && account !== owner) : sender;
    demandStory(story.id === id && story.createdAt === time && peer !== undefined);
    // Works out the room again from both accounts and the context key, so a message whose room
    // doesn't belong to that key is refused.
    demandStory(secureConversationId(secureStoryPeerContext(owner, peer, contextKey)) === room);
    return manifest;
  });
}

let archive: SecureStoryArchive | undefined;

/** That of the app, for whatever profile is signed in. */
export function secureStoryArchive(): SecureStoryArchive {
  archive ??= createSecureStoryArchive(deviceRecords('Профиль изменился. Откройте истории снова.'));
  return archive;
}

export function receiveSecureStory(owner: string, message: SecureReceivedMessage, contextKey: string): Promise<void> {
  return secureStoryArchive().receive(owner, message, contextKey);
}

export function isOwnSecureStoryPublication(owner: string, room: string, id: string): Promise<boolean> {
  return secureStoryArchive().isOwnPublication(owner, room, id);
}
