/*
 * Lets the participants of a chat choose among options by spending tokens and vetoing, and works
 * out the standing from the messages. A choice opens a thread; votes reply to it, and a person's
 * later vote names the one it replaces. createChooseTogether and advanceChooseTogether make
 * packets that the caller encodes and sends, checked by the same normalizers that createPacketText
 * is given. Reading goes through indexThreads, which hands each choice and its votes to
 * countVotes; only then are the chat's members compared and the result settled or not.
 */
import { isExactRecord, isIntegerWithin } from '@/basics/record-checks';
import type { AnyMessage, MessageRef } from '../messages/message-records';
import { groupBy, linkToPrevious, messageKey, packetReader, type Step, stepAuthor } from './chat-steps';
import { chooseTogetherWords } from './choose-together.words';
import {
  createPacketText,
  type DeletionReply,
  entryRef,
  followChain,
  isCleanText,
  isDistinctTexts,
  isMessageRef,
  isParticipantList,
  membersDiffer,
  packetDeletionReply,
  sameRef,
  type ToolEntry,
} from './packet-text';
import { indexThreads, type ThreadIndex } from './thread-index';

/**
 * normalizeChoice rejects whatever exceeds these limits, so lowering one would also make choices
 * already sent unreadable.
 */
export const CHOOSE_QUESTION_LIMIT = 160;
export const CHOOSE_OPTION_LIMIT = 80;
export const CHOOSE_MAX_OPTIONS = 6;
export const CHOOSE_MAX_PARTICIPANTS = 12;
/** What each participant may spend on the options. */
export const CHOOSE_TOKENS = 3;
/** Of one participant. */
const MOST_VOTES = 64;

export type ChooseTogetherChoice = {
  v: 1;
  kind: 'choice';
  question: string;
  options: string[];
  /**
   * Public keys, sorted when createChooseTogether makes the packet. The order also decides that of
   * `waiting`.
   */
  participants: string[];
};
/**
 * A vote holds the whole distribution, not a change to the last one: [2, 0, 1] with veto 1 spends
 * three tokens and rules out the second option.
 */
export type ChooseTogetherVote = {
  v: 1;
  kind: 'vote';
  root: MessageRef;
  /** The same participant's vote that this one replaces. */
  previous: MessageRef | null;
  /** For each option. */
  tokens: number[];
  /** An option without tokens that is out of the question. */
  veto: number | null;
};
export type ChooseTogetherPacket = ChooseTogetherChoice | ChooseTogetherVote;

const { encode, parse } = createPacketText<ChooseTogetherPacket>({
  tag: 'CHOOSE',
  // The two kinds exclude each other, so at most one of the normalizers accepts a value.
  normalize: value => normalizeChoice(value) ?? normalizeVote(value),
  head: packetHead,
  invalid: 'Invalid shared choice',
  tooLong: 'Shared choice too long',
});
export const encodeChooseTogether = encode;
export const parseChooseTogether = parse;
/**
 * Packets from here are remembered for each message object and shared between callers, so nobody
 * may change them.
 */
export const chooseTogetherMessage = packetReader(parse);

/**
 * Null for anything but exactly these fields within their limits. The lists are copied, so the
 * packet doesn't share them with `value`.
 */
function normalizeChoice(value: unknown): ChooseTogetherChoice | null {
  if (!isExactRecord(value, ['v', 'kind', 'question', 'options', 'participants'])) return null;
  const { v, kind, question, options, participants } = value;
  return v === 1 &&
    kind === 'choice' &&
    isCleanText(question, 1, CHOOSE_QUESTION_LIMIT) &&
    isDistinctTexts(options, 2, CHOOSE_MAX_OPTIONS, CHOOSE_OPTION_LIMIT) &&
    isParticipantList(participants, CHOOSE_MAX_PARTICIPANTS)
    ? { v, kind, question, options: [...options], participants: [...participants] }
    : null;
}

/**
 * Checks a vote by itself. Whether it has as many numbers as the choice has options can't be seen
 * here; countVotes compares that.
 */
function normalizeVote(value: unknown): ChooseTogetherVote | null {
  if (!isExactRecord(value, ['v', 'kind', 'root', 'previous', 'tokens', 'veto'])) return null;
  const { v, kind, root, previous, tokens, veto } = value;
  return v === 1 &&
    kind === 'vote' &&
    isMessageRef(root) &&
    (previous === null || isMessageRef(previous)) &&
    isTokenList(tokens) &&
    (veto === null || (isIntegerWithin(veto, 0, tokens.length - 1) && tokens[veto] === 0))
    ? { v, kind, root: { ...root }, previous: previous && { ...previous }, tokens: [...tokens], veto }
    : null;
}

/**
 * Spending fewer tokens, even none, is allowed. [2, 2] fails although each number is within range,
 * because the sum is 4.
 */
function isTokenList(value: unknown): value is number[] {
  return (
    Array.isArray(value) &&
    value.length >= 2 &&
    value.length <= CHOOSE_MAX_OPTIONS &&
    value.every(count => isIntegerWithin(count, 0, CHOOSE_TOKENS)) &&
    value.reduce((sum, count) => sum + count, 0) <= CHOOSE_TOKENS
  );
}

function packetHead(packet: ChooseTogetherPacket): string {
  if (packet.kind === 'choice') {
    const options = packet.options.map((option, index) => `${index + 1}. ${option}`);
    return [chooseTogetherWords.choice, packet.question, ...options, chooseTogetherWords.tokens].join('\n');
  }
  const tokens = packet.tokens.map((count, index) => `${index + 1}: ${count}`).join(' · ');
  // Compared with null, since 0 is a veto on the first option. People count from 1, hence the
  // addition.
  const veto = packet.veto === null ? '' : `\n${chooseTogetherWords.veto}${packet.veto + 1}`;
  return `${chooseTogetherWords.vote}\n${tokens}${veto}`;
}

/**
 * Only a vote yields a reply target, its choice. A choice starts its thread and has no earlier
 * step to name.
 */
export function chooseTogetherDeletionReply(message: AnyMessage): DeletionReply | undefined {
  return packetDeletionReply(message, chooseTogetherWords.deleted, () => {
    const packet = chooseTogetherMessage(message);
    return packet?.kind === 'vote' ? { root: packet.root, quoted: packet.root } : null;
  });
}

export const chooseTogetherKey = messageKey;
export const chooseTogetherRef = entryRef;

/** The maps go by the public key of a participant, the lists by option. */
export type ChooseTogetherThread = {
  root: Step<ChooseTogetherChoice>;
  /** The vote of each participant that counts. */
  votes: Map<string, Step<ChooseTogetherVote>>;
  /**
   * How many votes of a participant were accepted, the replaced ones included.
   * advanceChooseTogether holds this against MOST_VOTES.
   */
  voteCounts: Map<string, number>;
  /**
   * Tokens of the counting votes. A vetoed option keeps its total and is only barred from winning.
   */
  totals: number[];
  vetoes: number[];
  /** The options without a veto that have the most tokens. */
  winners: number[];
  /** Who has not voted yet. */
  waiting: string[];
  /** Two votes claim the same place. */
  conflict: boolean;
  /** The history can't be trusted as a whole. */
  incomplete: boolean;
  /** The chat has other members than the participants. */
  membersChanged: boolean;
  /**
   * Everybody has voted, one option wins, and neither the history nor the members stand against
   * it.
   */
  settled: boolean;
};

export type ChooseTogetherIndex = ThreadIndex<ChooseTogetherThread>;

/** The shared choices of a chat, whatever the order of `entries`. */
export function buildChooseTogetherIndex(
  entries: readonly ToolEntry[],
  members: readonly { publicKey: string }[],
): ChooseTogetherIndex {
  const activity = {
    read: chooseTogetherMessage,
    deletionReply: chooseTogetherDeletionReply,
    // Parses the text directly, without the carriesPacket check and the memory of
    // chooseTogetherMessage.
    readCopy: ({ text }: AnyMessage) => parse(text),
  };
  return indexThreads(entries, activity, (root, related, isDamaged) => {
    const thread = countVotes(root, related, isDamaged);
    thread.membersChanged = membersDiffer(members, root.packet.participants);
    // A tie leaves the choice open: totals [2, 2] without a veto give two winners, and somebody
    // has to vote again.
    thread.settled =
      !thread.conflict &&
      !thread.incomplete &&
      !thread.membersChanged &&
      !thread.waiting.length &&
      thread.winners.length === 1;
    return thread;
  });
}

/**
 * Follows each participant's chain of votes to its end and sums up the last ones. Replaced votes
 * add nothing to the totals.
 */
function countVotes(
  root: Step<ChooseTogetherChoice>,
  related: readonly Step<ChooseTogetherVote>[],
  damaged: boolean,
): ChooseTogetherThread {
  const { participants, options } = root.packet;
  const rootRef = entryRef(root.entry);
  const votes = new Map<string, Step<ChooseTogetherVote>>();
  const voteCounts = new Map<string, number>();
  const waiting: string[] = [];
  let conflict = false;
  // Votes that found their place in a chain. If fewer than `related`, some came from outsiders,
  // didn't fit the choice or hang on a missing vote, and the thread is incomplete.
  let counted = 0;
  const byAuthor = groupBy(related, stepAuthor);
  for (const participant of participants) {
    const { taken, forked } = followChain(
      byAuthor.get(participant) ?? [],
      linkToPrevious,
      ({ entry, packet }) => packet.tokens.length === options.length && sameRef(entry.message.replyTo, rootRef),
      MOST_VOTES,
    );
    conflict ||= forked;
    counted += taken.length;
    // The end of the chain is the vote that counts; without one the participant is still waited
    // for.
    const vote = taken.at(-1);
    if (!vote) {
      waiting.push(participant);
      continue;
    }
    votes.set(participant, vote);
    voteCounts.set(participant, taken.length);
  }

  const packets = [...votes.values()].map(vote => vote.packet);
  const totals = options.map((_, option) => packets.reduce((sum, { tokens }) => sum + tokens[option]!, 0));
  const vetoes = options.map((_, option) => packets.filter(({ veto }) => veto === option).length);
  // Vetoed options are left out before the maximum is taken, so with totals [3, 2] and a veto on
  // the first, the second wins with 2. The 0 covers the case that all are vetoed, where Math.max
  // would give -Infinity; options without tokens never win.
  const highest = Math.max(0, ...totals.filter((_, option) => !vetoes[option]));
  return {
    root,
    votes,
    voteCounts,
    totals,
    vetoes,
    winners: totals.flatMap((total, option) => (total && total === highest && !vetoes[option] ? [option] : [])),
    waiting,
    conflict,
    incomplete: damaged || counted < related.length,
    membersChanged: false,
    settled: false,
  };
}

export function createChooseTogether(
  question: string,
  options: readonly string[],
  participants: readonly { publicKey: string }[],
  own: string,
): ChooseTogetherChoice {
  // `map` gives a new array, so sorting leaves the caller's list as it was.
  const keys = participants.map(member => member.publicKey).sort();
  if (new Set(keys).size < keys.length) throw new Error('Invalid choice participants');
  const packet = normalizeChoice({ v: 1, kind: 'choice', question, options, participants: keys });
  // Also throws when normalizeChoice gave null, as the optional call is then undefined.
  if (!packet?.participants.includes(own)) throw new Error('Invalid shared choice');
  return packet;
}

/** The actor's next vote, and what to send it with. */
export function advanceChooseTogether(
  thread: ChooseTogetherThread,
  actor: string,
  tokens: readonly number[],
  veto: number | null,
): { packet: ChooseTogetherVote; options: { replyTo: DeletionReply } } {
  const { question, options, participants } = thread.root.packet;
  // Nothing is built on a history that is damaged or forked, or after the members changed. A
  // participant with 64 accepted votes can't add another.
  if (
    thread.conflict ||
    thread.incomplete ||
    thread.membersChanged ||
    !participants.includes(actor) ||
    tokens.length !== options.length ||
    (thread.voteCounts.get(actor) ?? 0) >= MOST_VOTES
  ) {
    throw new Error('Shared choice history changed');
  }
  const root = entryRef(thread.root.entry);
  const latest = thread.votes.get(actor);
  const previous = latest ? entryRef(latest.entry) : null;
  const packet = normalizeVote({ v: 1, kind: 'vote', root, previous, tokens, veto });
  // Without an earlier vote the first comparison is undefined against a number or null, hence
  // false, and `latest` isn't read further. So a first vote without any tokens is still accepted.
  const unchanged =
    latest?.packet.veto === veto && latest.packet.tokens.every((count, option) => count === tokens[option]);
  if (!packet || unchanged) throw new Error('Invalid or unchanged choice');
  // Replies to the choice even when it replaces a vote, because countVotes accepts only votes that
  // answer the choice itself.
  return { packet, options: { replyTo: { ...root, text: `🎯 ${question}` } } };
}
