import { useEffect } from 'react';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { useGroups, watchGroups } from '@/chat/groups/runtime/use-groups';
import { collectChallengeSteps, indexChallenges, isOnServer } from '@/model/activities/challenge/threads';
import { canFinishChallenge } from '@/model/activities/challenge/turns';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { entryRef, refKey } from '@/model/activities/packet-text';
import type { GroupMessage, MessageRef } from '@/model/messages/message-records';
import { steadyTimers } from '@/platform/steady-timers';
import { finishChallenge } from './send-challenge';

/** As long each phone has time to end a challenge before the next one does. */
const TURN_MS = 5000;

/** Ends the challenges of all groups that nobody has ended. */
export function OverdueChallengeEnds(): null {
  const hub = useGroups(({ hub }) => hub);
  useEffect(() => {
    if (!hub) return;
    const ends = endOverdueChallenges(hub);
    const unwatch = watchGroups(ends.update);
    return () => {
      unwatch();
      ends.close();
    };
  }, [hub]);
  return null;
}

/**
 * Whoever answers last ends a challenge, but of several who answer at once nobody knows who that is. Then their phones see to it,
 * that of the last one first: who has ended it isn't told of it. `update` is to be called after every change of the groups.
 */
export function endOverdueChallenges(hub: GroupHub, turnMs = TURN_MS): { update(): void; close(): void } {
  /** By the first step of each challenge that is about to be ended: what keeps it from that. */
  const waits = new Map<string, () => void>();

  function update(): void {
    // Somebody else may have ended it while this phone was away.
    const chats = hub.online ? [...hub.conversations.values()].filter(({ readOnly }) => !readOnly) : [];
    const due = new Map(chats.flatMap(chat => overdueIn(chat).map(each => [refKey(each.root), { chat, ...each }])));
    for (const [key, stop] of waits) {
      if (due.has(key)) continue;
      stop();
      waits.delete(key);
    }
    for (const [key, { chat, root, turn }] of due) {
      if (waits.has(key)) continue;
      const end = async () => {
        // What fails is tried again after the next change.
        await finishChallenge({ chat, check() {}, onProgress() {} }, root).catch(() => {});
        waits.delete(key);
      };
      waits.set(
        key,
        steadyTimers.after(turn * turnMs, () => void end()),
      );
    }
  }

  update();
  return {
    update,
    close() {
      for (const stop of waits.values()) stop();
    },
  };
}

/** A challenge by its first step. The phone whose `turn` is 1 ends it first. */
type Overdue = { root: MessageRef; turn: number };

/** Groups change often, and their challenges seldom. */
const known = new WeakMap<readonly GroupMessage[], { members: readonly unknown[]; overdue: readonly Overdue[] }>();

/** The challenges that all have answered, and that this member may end. */
function overdueIn(chat: GroupConversation): readonly Overdue[] {
  const { id: groupId, members } = chat.summary;
  const { steps } = chat.pendingWork();
  const held = known.get(steps);
  if (held?.members === members) return held.overdue;
  const found = collectChallengeSteps(steps.map(message => ({ message, author: message.author })));
  const threads = [...indexChallenges(found, { groupId, members }).threads.values()].filter(
    thread =>
      thread.completed &&
      canFinishChallenge(thread, chat.publicKey) &&
      isOnServer(thread) &&
      thread.events.every(({ entry }) => entry.message.status !== 'pending') &&
      // Whoever has deleted the card of its end doesn't want it back.
      !found.deleters.has(stepKey(thread.root)),
  );
  const overdue = threads.map(({ root, contributions }) => {
    const place = contributions.findIndex(step => stepAuthor(step) === chat.publicKey);
    return { root: entryRef(root.entry), turn: contributions.length - place };
  });
  known.set(steps, { members, overdue });
  return overdue;
}
