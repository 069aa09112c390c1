import type { PreparedAttachment } from '@/chat/media/prepare/attachment';
import type { OpenChat } from '@/chat/open-chat';
import {
  type ChallengePacket,
  encodeChallenge,
  ridesOnMedium,
  sameChallengePacket,
} from '@/model/activities/challenge/packet';
import { challengeOptions } from '@/model/activities/challenge/steps';
import {
  buildChallengeIndex,
  type ChallengeIndex,
  type ChallengeThread,
  collectChallengeSteps,
} from '@/model/activities/challenge/threads';
import { entryRef, refKey, sameRef, type ToolEntry } from '@/model/activities/packet-text';
import { saveToolMessage } from '@/model/activities/shared-cards/delivery';
import type { MessageRef } from '@/model/messages/message-records';

export const CHAT_CHANGED = 'Чат изменился. Откройте челендж снова.';

export type ChallengeSending = {
  /** Of a group. */
  chat: OpenChat;
  /** Asked before each message: throws when it isn't wanted any more. */
  check: () => void;
  onProgress: (done: number, total: number) => void;
};

export function chatEntries(chat: OpenChat): ToolEntry[] {
  return chat.messages.map(message => ({ message, author: chat.authorOf(message) }));
}

/** All challenges of a group, as they stand now. */
export function challengesOf(chat: OpenChat): ChallengeIndex {
  const { id: groupId = '', members } = chat.summary ?? {};
  return buildChallengeIndex(chatEntries(chat), { groupId, members });
}

export function challengeThread(chat: OpenChat, root: MessageRef): ChallengeThread {
  const thread = challengesOf(chat).threads.get(refKey(root));
  if (!thread) throw new Error('Челендж ещё синхронизируется. Попробуйте чуть позже.');
  return thread;
}

/** Whom the owner of a challenge chose, as far as the chat says that already: else the owner alone. */
export function chosenPeople(chat: OpenChat, { entry: start, packet }: ChallengeThread['root']): readonly string[] {
  const members = collectChallengeSteps(chatEntries(chat)).steps.flatMap(({ entry, packet: said }) =>
    said.kind === 'roster' && entry.author === start.author && sameRef(said.root, entryRef(start)) ? said.members : [],
  );
  return members.length === packet.participantCount ? members : [start.author];
}

/** The own message that says exactly this; none of those in `except`. */
export function findStep(
  chat: OpenChat,
  packet: ChallengePacket,
  except: readonly string[] = [],
): ToolEntry | undefined {
  return collectChallengeSteps(chatEntries(chat)).steps.find(
    ({ entry, packet: said }) =>
      entry.author === chat.publicKey && !except.includes(entry.message.id) && sameChallengePacket(said, packet),
  )?.entry;
}

/**
 * Gives what puts the `total` steps of one piece of work into the chat. Each stands there once, however often the work is
 * begun: one that is there already is found by what it says.
 */
export function createStepWriter({ chat, check, onProgress }: ChallengeSending, title: string, total: number) {
  let done = 0;
  return async (
    packet: ChallengePacket,
    medium?: PreparedAttachment,
    except?: readonly string[],
  ): Promise<MessageRef> => {
    onProgress(done++, total);
    check();
    if (chat.closed || chat.readOnly) throw new Error(CHAT_CHANGED);
    const known = findStep(chat, packet, except);
    if (known) return entryRef(known);
    const text = encodeChallenge(packet);
    const options = 'root' in packet ? challengeOptions(packet.root, title) : undefined;
    const id = await saveToolMessage(saved => {
      if (!ridesOnMedium(packet)) return chat.sendText(text, saved, options);
      if (!medium) throw new Error('Добавьте фото или видео своего шага.');
      return chat.sendAttachment({ ...medium.meta, caption: text }, medium.bytes, options, saved);
    });
    await dropRefused(chat, packet);
    return { author: chat.publicKey, id };
  };
}

/** What somebody's arrival kept from leaving stands there anew now. Sent by hand later on, it would be there twice. */
async function dropRefused(chat: OpenChat, packet: ChallengePacket): Promise<void> {
  const refused = collectChallengeSteps(chatEntries(chat)).refused.filter(
    ({ packet: said }) =>
      said.kind === packet.kind &&
      ('root' in packet ? 'root' in said && sameRef(said.root, packet.root) : sameChallengePacket(said, packet)),
  );
  if (!refused.length) return;
  // The new one has been saved: people needn't hear that the old one is still there.
  await chat.deleteMessages(refused.map(({ entry }) => entry.message)).catch(() => {});
}
