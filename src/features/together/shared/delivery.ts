import { useEffect } from 'react';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { useGroups, watchGroups } from '@/chat/groups/runtime/use-groups';
import { isDeletedForAll } from '@/chat/personal/changes/deletion-commands';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { encodeUtf8, hex } from '@/core/crypto/codecs';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { experimentMessage } from '@/model/activities/experiment/packet';
import type { ToolEntry } from '@/model/activities/packet-text';
import { photoPointPresentation } from '@/model/activities/photo-point/presentation';
import { readTogetherSharedCard, type TogetherSharedCardRecord } from '@/model/activities/shared-cards/card-text';
import { type CardRecipient, deliverTogetherCard, togetherDeliveryKey } from '@/model/activities/shared-cards/delivery';
import { togetherCardDeliveryLedger } from '@/model/activities/shared-cards/receipts';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import { createSha256 } from '@/platform/sha256';
import { steadyTimers } from '@/platform/steady-timers';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { photoPointSubject } from '../photo-point/thread-card';
import { roomEntries, sharedRoom } from './shared-room';

const RETRY_MS = 15_000;
const TITLE_LIMIT = 120;

/** Brings the cards for what the user begins in rooms to everybody there. */
export function TogetherSharedDelivery(): null {
  const { watch } = useMessengerSource();
  const { hub, owner } = useHub(hub => ({ hub, owner: hub?.publicKey }));
  const groups = useGroups(({ hub }) => hub);
  useEffect(() => {
    if (!hub || !groups || groups.publicKey !== owner) return;
    const delivery = keepSharedCards(hub, groups);
    const ends = [watch(delivery.update), watchGroups(delivery.update)];
    return () => {
      for (const end of ends) end();
      delivery.close();
    };
  }, [hub, owner, groups, watch]);
  return null;
}

/**
 * Everybody in a room gets one card for each thing that the user has begun there, in their own chat with the user. `update` is
 * to be called after every change of the chats.
 */
export function keepSharedCards(hub: Messenger, groups: GroupHub): { update(): void; close(): void } {
  const own = groups.publicKey;
  const profile = leaseProfile('Profile changed');
  const ledger = togetherCardDeliveryLedger(own);
  /** Who has a card for sure: chats change all the time, and nobody needs to ask the ledger again. */
  const served = new Set<string>();
  const messageIds = new Map<string, string>();
  let isRunning = false;
  let isDue = false;
  let hasEnded = false;
  let endTimer = () => {};
  const isOpen = () => !hasEnded && !hub.closed && !groups.closed && !profile.signal.aborted;

  async function run(): Promise<void> {
    isDue = true;
    if (isRunning) return;
    isRunning = true;
    endTimer();
    let isWhole = true;
    while (isDue && isOpen()) {
      isDue = false;
      isWhole = await pass();
    }
    isRunning = false;
    if (!isWhole && isOpen()) endTimer = steadyTimers.after(RETRY_MS, update);
  }

  /** False when something is to be tried again by itself. */
  async function pass(): Promise<boolean> {
    let isWhole = true;
    for (const group of groups.groups) {
      const chat = groups.conversations.get(group.id);
      if (group.purpose?.creator !== own || !chat || chat.readOnly) continue;
      for (const { card, begunAt } of cardsOf(group, chat)) {
        const check = () => {
          profile.check();
          const room = sharedRoom(card, groups);
          if (!isOpen() || room.chat !== chat || chat.readOnly || !room.discussion)
            throw new Error('Discussion unavailable');
        };
        const keyOf = (peer: string) => `${togetherDeliveryKey(card)}:${peer}`;
        if (!(await letGo(group, keyOf))) isWhole = false;
        const recipients = recipientsOf(group, keyOf, begunAt).filter(({ peer }) => !served.has(keyOf(peer)));
        if (!recipients.length) continue;
        try {
          await deliverTogetherCard(card, recipients, ledger, check);
          for (const { peer } of recipients) served.add(keyOf(peer));
        } catch {
          // A card that isn't current any more is nobody's loss.
          isWhole &&= !isCurrent(check);
        }
      }
    }
    return isWhole;
  }

  /**
   * Whoever had a card that the user has deleted for both sides leaves the room with it, unless another card still leads them
   * there. False when that is to be tried again.
   */
  async function letGo({ id: roomId, members }: Group, keyOf: (peer: string) => string): Promise<boolean> {
    for (const { publicKey: peer } of members) {
      const chat = peer === own ? undefined : hub.dialogs.get(peer)?.conversation;
      const card = chat?.messageOf({ author: own, id: messageId(keyOf(peer)) });
      if (!chat || !card?.deleted || !(await isDeletedForAll(chat, card.id))) continue;
      const isInvited = chat.messages.some(
        message => readTogetherSharedCard({ message, author: chat.authorOf(message) })?.roomId === roomId,
      );
      if (isInvited) continue;
      try {
        profile.check();
        await groups.remove(roomId, peer);
      } catch {
        return false;
      }
    }
    return true;
  }

  /** Those with whom there is no chat get theirs as soon as there is one: that is a change, too. */
  function recipientsOf({ id, members }: Group, keyOf: (peer: string) => string, time: number): CardRecipient[] {
    return members.flatMap(({ publicKey: peer, epoch }) => {
      const dialog = hub.dialogs.get(peer);
      if (peer === own || !dialog?.initialized || hub.blocked.has(peer)) return [];
      const assertCurrent = () => {
        const group = groups.groups.find(each => each.id === id);
        const isSame = hub.dialogs.get(peer) === dialog && dialog.initialized && !hub.blocked.has(peer);
        if (!isSame || !group || memberEpoch(group, peer) !== epoch) throw new Error('Recipient changed');
      };
      const sendText: CardRecipient['sendText'] = (text, saved) => {
        const { conversation } = dialog;
        // A new phone puts it back to where it was, and not below what was said since.
        const place = conversation.reserveOutgoing('text', { id: messageId(keyOf(peer)), time });
        return conversation.sendText(text, saved, undefined, undefined, place);
      };
      return { peer, messages: () => dialog.messages, assertCurrent, sendText };
    });
  }

  /** A new phone knows the rooms, but not who has which card. Both phones give it the same id, so it arrives once. */
  function messageId(key: string): string {
    let id = messageIds.get(key);
    if (!id) {
      const digest = createSha256();
      digest.update(encodeUtf8(`${groups.identity.historyKey}:${key}`));
      id = hex(digest.digest().subarray(0, 16));
      messageIds.set(key, id);
    }
    return id;
  }

  const update = () => void run();
  update();
  return {
    update,
    close() {
      hasEnded = true;
      endTimer();
    },
  };
}

function isCurrent(check: () => void): boolean {
  try {
    check();
    return true;
  } catch {
    return false;
  }
}

type BegunCard = { readonly card: TogetherSharedCardRecord; readonly begunAt: number };

const known = new WeakMap<GroupConversation['messages'], BegunCard[]>();

/** For each thing that the creator of a room has begun there. */
function cardsOf({ id: roomId, purpose }: Group, chat: GroupConversation): BegunCard[] {
  const held = known.get(chat.messages);
  if (held) return held;
  const { tool, cardId, creator } = purpose!;
  const begun = (tool === 'point' ? photosOf : surprisesOf)(roomEntries(chat));
  const own = begun.filter(({ entry }) => entry.author === creator);
  const cards = own.map(({ entry, title }): BegunCard => {
    const root = { author: creator, id: entry.message.id };
    const card = { v: 1, roomId, cardId, tool, creator, root, title: lineOf(title) } as const;
    return { card, begunAt: entry.message.time };
  });
  known.set(chat.messages, cards);
  return cards;
}

function lineOf(title: string): string {
  // With a control character, or with half a sign at the end, nobody would read the card as one.
  return title
    .replace(/[\s\u0000-\u001f\u007f]+/g, ' ')
    .trim()
    .slice(0, TITLE_LIMIT)
    .replace(/[\ud800-\udbff]$/, '')
    .trim();
}

type Begun = { entry: ToolEntry; title: string };

function photosOf(entries: readonly ToolEntry[]): Begun[] {
  return [...photoPointPresentation(entries).roots.values()].map(thread => {
    return { entry: thread.root, title: photoPointSubject(thread) };
  });
}

function surprisesOf(entries: readonly ToolEntry[]): Begun[] {
  return entries.flatMap(entry => {
    const packet = experimentMessage(entry.message);
    return packet?.kind === 'start' && packet.tool === 'surprise' ? { entry, title: packet.title } : [];
  });
}
