import type { Messenger } from '@/chat/personal/messenger/messenger';
import { type GeoPoint, locationActive, type SharedLocation } from '@/model/messages/live-location';
import { changedMessages } from '@/model/messages/local/chat-history';
import type { ChatMessage } from '@/model/messages/message-records';

/** An own live location that was begun on this device, and runs in one of the chats. */
export type LiveLocationTarget = {
  /** The contact and the message. */
  readonly key: string;
  readonly location: SharedLocation;
  /** Sends a newer position. */
  readonly update: (point: GeoPoint) => Promise<void>;
};

type Known = { source: readonly ChatMessage[]; shared: readonly ChatMessage[] };

/** Finds them again and again, and reads a chat only when it has changed. */
export function createAndroidLiveLocationIndex(): (
  hub: Pick<Messenger, 'dialogs' | 'blocked'>,
) => LiveLocationTarget[] {
  let known = new Map<string, Known>();
  return ({ dialogs, blocked }) => {
    const next = new Map<string, Known>();
    const targets: LiveLocationTarget[] = [];
    for (const [peer, { initialized, messages, conversation }] of dialogs) {
      if (!initialized || blocked.has(peer)) continue;
      const before = known.get(peer);
      const chat = before?.source === messages ? before : { source: messages, shared: sharedIn(messages, before) };
      next.set(peer, chat);
      for (const { id, location } of chat.shared) {
        if (!location || !locationActive(location) || !conversation.locations.isSharedHere(id)) continue;
        targets.push({
          key: `${peer}:${id}`,
          location,
          update: point => conversation.locations.updateLocation(id, point),
        });
      }
    }
    known = next;
    return targets;
  };
}

/** With what was known before, it looks only at what has changed since. */
function sharedIn(messages: readonly ChatMessage[], before: Known | undefined): readonly ChatMessage[] {
  if (!before) return messages.filter(isShared);
  const left = before.shared.filter(message => messages.includes(message));
  return [...left, ...changedMessages(before.source, messages).filter(isShared)];
}

function isShared({ from, deleted, location }: ChatMessage): boolean {
  return from === 'me' && !deleted && location !== undefined && location.stoppedAt === undefined;
}
