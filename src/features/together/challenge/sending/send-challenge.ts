import { createSerialQueue } from '@/basics/serial-queue';
import type { PreparedAttachment } from '@/chat/media/prepare/attachment';
import type { ChallengeDraft } from '@/model/activities/challenge/drafts';
import { CHALLENGE_ROSTER_CHUNK, CHALLENGE_SNAPSHOT_CHUNK } from '@/model/activities/challenge/packet';
import {
  challengeExample,
  challengeLaunch,
  challengeRosterChunk,
  challengeSnapshotChunk,
  createChallengeContribution,
  createChallengeFinish,
} from '@/model/activities/challenge/steps';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { canFinishChallenge } from '@/model/activities/challenge/turns';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { entryRef } from '@/model/activities/packet-text';
import type { MessageRef } from '@/model/messages/message-records';
import { type ChallengeSending, challengeThread, createStepWriter } from './put-steps';

/** One at a time in each chat: what somebody left in the middle still finishes its message. */
const works = createSerialQueue();

export type ChallengeMedia = { first?: PreparedAttachment | undefined; example?: PreparedAttachment | undefined };

/** Starts a challenge, or goes on with a start that was broken off. What stands in the chat already needs no media. */
export function launchChallenge(
  sending: ChallengeSending,
  { plan, participants, example, priorRoots }: ChallengeDraft,
  media: ChallengeMedia,
): Promise<MessageRef> {
  return works.run(sending.chat.contextKey, async () => {
    const lists = piecesOf(participants, CHALLENGE_ROSTER_CHUNK);
    const put = createStepWriter(sending, plan.title, lists.length + (example ? 3 : 2));
    const root = await put(plan, media.first, priorRoots);
    const shown = example && (await put(challengeExample(root), media.example));
    let roster: MessageRef | null = null;
    for (const [index, members] of lists.entries()) {
      roster = await put(challengeRosterChunk(root, members, index, roster));
    }
    await put(challengeLaunch(root, roster!, shown));
    return root;
  });
}

/** Adds the own step, once. Whoever answers last also finishes the challenge. */
export function answerChallenge(
  sending: ChallengeSending,
  root: MessageRef,
  medium: PreparedAttachment | undefined,
  comment: string,
): Promise<void> {
  const { chat } = sending;
  return works.run(chat.contextKey, async () => {
    const thread = challengeThread(chat, root);
    if (!hasAnswered(thread, chat.publicKey)) {
      const put = createStepWriter(sending, thread.root.packet.title, 1);
      await put(createChallengeContribution(thread, chat.publicKey, comment), medium);
    }
    const now = challengeThread(chat, root);
    // Where somebody has left without a step, that is for its owner to do.
    if (now.completed && canFinishChallenge(now, chat.publicKey)) await finish(sending, root);
  });
}

/** Also one whose step came too late to count. */
export function hasAnswered({ events }: ChallengeThread, member: string): boolean {
  return events.some(step => step.packet.kind === 'entry' && stepAuthor(step) === member);
}

/** Ends a challenge with the steps that it has now. */
export function finishChallenge(sending: ChallengeSending, root: MessageRef): Promise<void> {
  return works.run(sending.chat.contextKey, () => finish(sending, root));
}

async function finish(sending: ChallengeSending, root: MessageRef): Promise<void> {
  const { chat } = sending;
  const own = chat.publicKey;
  const thread = challengeThread(chat, root);
  const answers = thread.contributions.map(stepKey).join();
  const lists = piecesOf(thread.contributions, CHALLENGE_SNAPSHOT_CHUNK);
  const check = () => {
    sending.check();
    const now = challengeThread(chat, root);
    if (!canFinishChallenge(now, own)) throw new Error('Challenge changed before completion');
    if (now.contributions.map(stepKey).join() !== answers) {
      throw new Error('Challenge gained a new entry; review before completion');
    }
  };
  const put = createStepWriter({ ...sending, check }, thread.root.packet.title, lists.length + 1);
  try {
    let snapshot: MessageRef | null = null;
    for (const [index, steps] of lists.entries()) {
      const answered = steps.map(({ entry }) => entryRef(entry));
      snapshot = await put(challengeSnapshotChunk(thread, own, answered, index, snapshot));
    }
    await put(createChallengeFinish(thread, own, snapshot!));
  } catch (failure) {
    // Somebody else was quicker.
    if (!challengeThread(chat, root).completion) throw failure;
  }
}

function piecesOf<Item>(items: readonly Item[], size: number): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );
}
