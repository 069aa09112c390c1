/*
 * Builds the packets for each step of a challenge. Every builder passes its result through
 * `checked`, so a packet that can't be encoded throws here and is never returned. Since later
 * steps refer to earlier ones, the caller needs the reference of a step before it can build the
 * next. Answers, snapshots and the finish are made from a thread, and only when the rules for
 * turns allow that member to act.
 */
import type { MessageRef } from '../../messages/message-records';
import { type DeletionReply, entryRef, isMessageRef, isPersonKey } from '../packet-text';
import {
  CHALLENGE_TITLE_LIMIT,
  type ChallengeEntry,
  type ChallengeExample,
  type ChallengeFinish,
  type ChallengeLaunch,
  type ChallengeMode,
  type ChallengePacket,
  type ChallengeRoster,
  type ChallengeSnapshot,
  type ChallengeSource,
  type ChallengeStart,
  encodeChallenge,
} from './packet';
import { challengeWords } from './packet.words';
import type { ChallengeThread } from './threads';
import { canContributeChallenge, canFinishChallenge } from './turns';

/**
 * The steps that a client sends. Launch: start, example if any, roster steps, launch. Finish: snapshot steps, finish. All
 * but the start quote the start.
 */

/** The packet itself, once it is known to fit into a message. */
function checked<Packet extends ChallengePacket>(packet: Packet): Packet {
  // Called for what it throws; the encoded text is dropped.
  encodeChallenge(packet);
  return packet;
}

/** What every step but the start is sent with. */
export function challengeOptions(
  root: MessageRef,
  title: string = challengeWords.untitled,
): { replyTo: DeletionReply } {
  if (!isMessageRef(root)) throw new Error('Invalid challenge root');
  // The title "Run" gives the quote "◉ Run". The cut counts UTF-16 units, so 60 emoji of two units
  // each just fit.
  return { replyTo: { ...root, text: `◉ ${title.slice(0, CHALLENGE_TITLE_LIMIT)}` } };
}

export type ChallengePlan = {
  groupId: string;
  title: string;
  description: string;
  mode: ChallengeMode;
  /** Public keys in the order of the roster, the owner first. */
  participants: readonly string[];
  owner: string;
  comment?: string;
  source?: ChallengeSource | null;
};

/**
 * Takes the members it needs by name, so a stored start can be passed in again with its
 * participants and owner: its old `participantCount` is ignored and counted anew.
 */
export function createChallengePlan(plan: ChallengePlan): ChallengeStart {
  const { groupId, title, description, mode, participants, owner, comment = '', source = null } = plan;
  // An empty list fails at the first condition, having no owner in front. A lone owner passes all
  // three, but a start needs a `participantCount` of at least 2.
  if (
    participants[0] !== owner ||
    !participants.every(isPersonKey) ||
    new Set(participants).size !== participants.length
  ) {
    throw new Error('Invalid challenge participants');
  }
  // The start carries only the number; the keys themselves follow in the roster steps.
  const participantCount = participants.length;
  return checked({ v: 1, kind: 'start', groupId, title, description, mode, participantCount, comment, source });
}

export function challengeRosterChunk(
  root: MessageRef,
  members: readonly string[],
  index: number,
  previous: MessageRef | null,
): ChallengeRoster {
  return checked({ v: 1, kind: 'roster', root, previous, index, members: [...members] });
}

export function challengeExample(root: MessageRef, comment = ''): ChallengeExample {
  return checked({ v: 1, kind: 'example', root, comment });
}

export function challengeLaunch(
  root: MessageRef,
  roster: MessageRef,
  example: MessageRef | null = null,
): ChallengeLaunch {
  return checked({ v: 1, kind: 'launch', root, roster, example });
}

export function createChallengeContribution(thread: ChallengeThread, member: string, comment = ''): ChallengeEntry {
  const { launch, contributions, root } = thread;
  if (!launch || !canContributeChallenge(thread, member)) {
    throw new Error('Challenge is not ready for this participant');
  }
  // In an ordered challenge each answer names the one before it, and the first to answer names the
  // start. This relies on the contributions of a launched thread never being empty.
  const previous = root.packet.mode === 'ordered' ? entryRef(contributions.at(-1)!.entry) : null;
  return checked({ v: 1, kind: 'entry', ...challengeRefs(thread, launch), previous, comment });
}

/** `references` are the next of the thread's contributions. */
export function challengeSnapshotChunk(
  thread: ChallengeThread,
  member: string,
  references: readonly MessageRef[],
  index: number,
  previous: MessageRef | null,
): ChallengeSnapshot {
  const refs = finishableRefs(thread, member);
  // Copies, so the packet doesn't share its references with the caller's list.
  const entries = references.map(reference => ({ ...reference }));
  return checked({ v: 1, kind: 'snapshot', ...refs, previous, index, entries });
}

/** `snapshot` is the last snapshot step. */
export function createChallengeFinish(thread: ChallengeThread, member: string, snapshot: MessageRef): ChallengeFinish {
  const refs = finishableRefs(thread, member);
  // Counted from the thread as it is now, so it should be the thread that the snapshots were cut
  // from: 60 contributions make snapshots of 25, 25 and 10 and a total of 60.
  return checked({ v: 1, kind: 'finish', ...refs, snapshot, total: thread.contributions.length });
}

/**
 * Asked again for every snapshot step and for the finish, so a thread that stops being finishable
 * between them ends the sequence with an error.
 */
function finishableRefs(thread: ChallengeThread, member: string): { root: MessageRef; launch: MessageRef } {
  const { launch } = thread;
  if (!launch || !canFinishChallenge(thread, member)) throw new Error('Challenge cannot be completed');
  return challengeRefs(thread, launch);
}

function challengeRefs({ root }: ChallengeThread, launch: NonNullable<ChallengeThread['launch']>) {
  return { root: entryRef(root.entry), launch: entryRef(launch.entry) };
}
