import { sharedTime } from '@/basics/shared-time';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import type { ToolEntry } from '@/model/activities/packet-text';
import {
  matchesTogetherSharedRoom,
  readTogetherRoom,
  type SharedCardDiscussion,
} from '@/model/activities/shared-cards/card-room';
import type { TogetherSharedCardRecord } from '@/model/activities/shared-cards/card-text';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';

/** The group that a shared card leads to, as far as it has come to this device. */
export type SharedRoom = {
  group?: Group | undefined;
  chat?: GroupConversation | undefined;
  /** What people talk about there. */
  discussion?: SharedCardDiscussion | undefined;
  /** There may be more of it soon. */
  isLoading: boolean;
};

/** A room, and the photo in it, may take longer than the card. */
const ON_ITS_WAY_MS = 3_600_000;

/** `sentAt` is the time of the card's message. */
export function sharedRoom(card: TogetherSharedCardRecord, hub: GroupHub | undefined, sentAt = 0): SharedRoom {
  const isYoung = sharedTime() - sentAt < ON_ITS_WAY_MS;
  const group = hub?.groups.find(({ id }) => id === card.roomId);
  // Once the server's list is here, an older card leads nowhere.
  if (!hub || !group) return { isLoading: isYoung || !hub?.historyBootstrapped };
  if (!matchesTogetherSharedRoom(card, hub.publicKey, group)) return { isLoading: false };
  const chat = hub.conversations.get(group.id);
  if (!chat || chat.epoch !== memberEpoch(group, hub.publicKey)) return { group, isLoading: true };
  const discussion = discussionOf(card, group, chat);
  const hasMore = !chat.archive.isKnown || chat.archive.isLoading || chat.archive.hasOlder;
  const isAwaited = hasMore || isYoung;
  return { group, chat, discussion, isLoading: isAwaited && !chat.messages.some(({ id }) => id === card.root.id) };
}

type ReadRoom = {
  people: string;
  find: ReturnType<typeof readTogetherRoom>;
  /** By the first message of each. */
  found: Map<string, SharedCardDiscussion | undefined>;
};

/** Groups change often, and what is discussed in them seldom: the last answer holds as long as nobody writes there. */
const known = new WeakMap<GroupConversation['messages'], ReadRoom>();

function discussionOf(
  card: TogetherSharedCardRecord,
  group: Group,
  chat: GroupConversation,
): SharedCardDiscussion | undefined {
  const people = group.members.map(({ publicKey }) => publicKey).join();
  let room = known.get(chat.messages);
  if (room?.people !== people) {
    room = { people, find: readTogetherRoom(group, roomEntries(chat)), found: new Map() };
    known.set(chat.messages, room);
  }
  const { id } = card.root;
  if (!room.found.has(id)) room.found.set(id, room.find(card));
  return room.found.get(id);
}

export function roomEntries({ messages }: GroupConversation): ToolEntry[] {
  return messages.map(message => ({ message, author: message.author }));
}
