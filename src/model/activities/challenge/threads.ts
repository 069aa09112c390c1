import { isHex } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { MessageRef } from '../../messages/message-records';
import {
  type ChatSteps,
  collectSteps,
  compareSteps,
  groupBy,
  readSteps,
  type Step,
  stepAuthor,
  stepKey,
} from '../chat-steps';
import { entryRef, refKey, sameRef, type ToolEntry } from '../packet-text';
import { type ChatPerson, stillThere } from '../still-there';
import type { ThreadIndex } from '../thread-index';
import {
  CHALLENGE_ROSTER_CHUNK,
  CHALLENGE_SNAPSHOT_CHUNK,
  type ChallengeEntry,
  type ChallengeExample,
  type ChallengeFinish,
  type ChallengeLaunch,
  type ChallengePacket,
  type ChallengeRoster,
  type ChallengeSnapshot,
  type ChallengeStart,
  challengeDeletionReply,
  challengeMessage,
} from './packet';

export type ChallengeItem = Step<ChallengePacket>;

export type ChallengeThread = {
  root: Step<ChallengeStart>;
  /** In the order of the roster, the owner first. Empty until the challenge is launched. */
  participants: string[];
  launch?: Step<ChallengeLaunch>;
  example?: Step<ChallengeExample>;
  /** The accepted answers in their order. The owner's is the start. */
  contributions: Step<ChallengeStart | ChallengeEntry>[];
  completion?: Step<ChallengeFinish>;
  /** Every step that belongs to the challenge, the start first. */
  events: ChallengeItem[];
  completed: boolean;
  /** The history can't be trusted as a whole, or the challenge is not launched yet. */
  incomplete: boolean;
  /** It was launched twice. */
  conflict: boolean;
  /** The participants who have been in the group ever since the launch. Nobody waits for the others. */
  present: readonly string[];
};

export type ChallengeIndex = ThreadIndex<ChallengeThread>;

/** The group whose messages are read. Without `members` nobody counts as gone. */
export type ChallengeChat = { groupId: string; members?: readonly ChatPerson[] };

export type ChallengeSteps = ChatSteps<ChallengePacket>;

export function collectChallengeSteps(entries: readonly ToolEntry[]): ChallengeSteps {
  return collectSteps(entries, challengeMessage, challengeDeletionReply);
}

/** The challenges of a group, whatever the order of `entries`. */
export function buildChallengeIndex(entries: readonly ToolEntry[], chat: ChallengeChat): ChallengeIndex {
  return indexChallenges(collectChallengeSteps(entries), chat);
}

/**
 * Whether the server still has the first photo, and so all that came after it. Whoever hasn't fetched something by then never
 * gets it, unless it is a text.
 */
export function isOnServer({ root }: Pick<ChallengeThread, 'root'>, now = sharedTime()): boolean {
  const { message } = root.entry;
  return !('remote' in message && message.remote) || now < message.remote.expiresAt;
}

export function indexChallenges(chatSteps: ChallengeSteps, { groupId, members }: ChallengeChat): ChallengeIndex {
  const index: ChallengeIndex = { threads: new Map(), targets: new Map() };
  if (!isHex(groupId, 32)) return index;

  // Every later step answers the start that it names: the others are none.
  const later = chatSteps.steps.filter(
    ({ entry, packet }) => 'root' in packet && sameRef(entry.message.replyTo, packet.root),
  );
  const related = groupBy(later, rootKeyOf);
  const repeated = groupBy(readSteps(chatSteps.repeated, challengeMessage), rootKeyOf);

  for (const root of chatSteps.steps) {
    if (!isKind(root, 'start') || root.packet.groupId !== groupId || root.entry.message.replyTo) continue;
    const key = stepKey(root);
    const thread: ChallengeThread = {
      root,
      participants: [],
      contributions: [root],
      events: [root],
      completed: false,
      incomplete: true,
      conflict: false,
      present: [],
    };
    index.threads.set(key, thread);
    const steps = related.get(key);
    if (steps && launchThread(thread, steps)) {
      const people = new Set(thread.participants);
      const { participants, launch } = thread;
      thread.present = members ? stillThere(participants, members, launch!.entry.message) : participants;
      readEntries(thread, steps, people);
      readFinishes(thread, steps, people);
      const answered = new Set(thread.contributions.map(stepAuthor));
      const isOver = Boolean(thread.completion) || thread.present.every(person => answered.has(person));
      // People may delete a photo that never counted: the second one of the same person, or one that came after the end.
      const isMissed = (author: string) => people.has(author) && (author === stepAuthor(root) || !answered.has(author));
      if (
        repeated.get(key)?.some(({ entry }) => people.has(entry.author)) ||
        (!isOver && [...(chatSteps.deleters.get(key) ?? [])].some(isMissed))
      ) {
        thread.incomplete = true;
      }
      thread.completed = !thread.incomplete && isOver;
      if (root.packet.mode === 'free') {
        thread.contributions = [root, ...thread.contributions.filter(step => step !== root).sort(compareSteps)];
      }
    }
    for (const step of thread.events) index.targets.set(stepKey(step), key);
  }
  return index;
}

function rootKeyOf({ packet }: ChallengeItem): string {
  return 'root' in packet ? refKey(packet.root) : '';
}

function isKind<Kind extends ChallengePacket['kind']>(
  step: ChallengeItem | undefined,
  kind: Kind,
): step is Step<Extract<ChallengePacket, { kind: Kind }>> {
  return step?.packet.kind === kind;
}

function ofKind<Kind extends ChallengePacket['kind']>(steps: readonly ChallengeItem[], kind: Kind) {
  return steps.filter(step => isKind(step, kind)) as Step<Extract<ChallengePacket, { kind: Kind }>>[];
}

/** Accepts the one launch of the owner, when the roster and the example that it names are there. */
function launchThread(thread: ChallengeThread, steps: readonly ChallengeItem[]): boolean {
  const { root } = thread;
  const byOwner = steps.filter(step => stepAuthor(step) === stepAuthor(root));
  const launches = ofKind(byOwner, 'launch');
  const launch = launches[0];
  if (!launch || launches.length > 1) {
    thread.conflict = launches.length > 1;
    return false;
  }
  const rosters = new Map(ofKind(byOwner, 'roster').map(step => [stepKey(step), step]));
  const size = root.packet.participantCount;
  const roster = collectChunks(rosters, launch.packet.roster, size, CHALLENGE_ROSTER_CHUNK, ({ members }) => members);
  if (!roster) return false;
  const participants = roster.flatMap(step => step.packet.members);
  if (participants[0] !== stepAuthor(root) || new Set(participants).size !== size) return false;
  const named = launch.packet.example;
  const example = named && ofKind(byOwner, 'example').find(step => sameRef(entryRef(step.entry), named));
  if (named && !example) return false;

  thread.launch = launch;
  thread.participants = participants;
  thread.incomplete = false;
  thread.events = [...thread.events, ...roster, launch];
  if (example) {
    thread.example = example;
    thread.events.push(example);
  }
  return true;
}

/**
 * The steps of a list that was sent in pieces, from the first one to `last`, or null when they don't hold exactly `total`
 * items in full pieces. Their numbers must fall towards the first one, so this ends on any chain.
 */
function collectChunks<Packet extends ChallengeRoster | ChallengeSnapshot>(
  chunks: ReadonlyMap<string, Step<Packet>>,
  last: MessageRef,
  total: number,
  capacity: number,
  itemsOf: (packet: Packet) => readonly unknown[],
): Step<Packet>[] | null {
  const lastIndex = Math.ceil(total / capacity) - 1;
  const found: Step<Packet>[] = [];
  let next: MessageRef | null = last;
  for (let index = lastIndex; next; index--) {
    const chunk = chunks.get(refKey(next));
    const expected = index === lastIndex ? total - lastIndex * capacity : capacity;
    if (chunk?.packet.index !== index || itemsOf(chunk.packet).length !== expected) return null;
    found.push(chunk);
    next = chunk.packet.previous;
  }
  return found.length === lastIndex + 1 ? found.reverse() : null;
}

function readEntries(thread: ChallengeThread, steps: readonly ChallengeItem[], people: ReadonlySet<string>): void {
  const { root, launch, contributions } = thread;
  const owner = stepAuthor(root);
  const isOrdered = root.packet.mode === 'ordered';
  const entries = ofKind(steps, 'entry')
    .filter(step => people.has(stepAuthor(step)) && stepAuthor(step) !== owner && isOfLaunch(step, launch))
    .filter(({ packet }) => (packet.previous !== null) === isOrdered)
    .sort(compareSteps);
  // Whom an answer follows doesn't matter: who leaves is passed over, and may just have answered.
  const known = new Set([root, ...entries].map(stepKey));
  const isMissing = entries.some(({ packet: { previous } }) => previous && !known.has(refKey(previous)));
  if (isMissing && isOnServer(thread)) thread.incomplete = true;

  // From two devices somebody may have answered twice.
  const byAuthor = groupBy(entries, stepAuthor);
  for (const participant of thread.participants) {
    const answer = byAuthor.get(participant)?.[0];
    if (answer) contributions.push(answer);
  }
  // Not with `push`: it fails on more arguments than fit on the stack.
  thread.events = [...thread.events, ...entries];
}

function isOfLaunch(
  { packet }: Step<ChallengeEntry | ChallengeSnapshot | ChallengeFinish>,
  launch: Step<ChallengeLaunch> | undefined,
): boolean {
  return launch !== undefined && sameRef(packet.launch, entryRef(launch.entry));
}

type FinishCandidate = {
  finish: Step<ChallengeFinish>;
  snapshot: Step<ChallengeSnapshot>[];
  contributions: ChallengeThread['contributions'];
};

/** Several may end it at the same moment: the finish with the most answers counts, and of several such the earliest. */
function readFinishes(thread: ChallengeThread, steps: readonly ChallengeItem[], people: ReadonlySet<string>): void {
  const finishes = ofKind(steps, 'finish').filter(
    step => people.has(stepAuthor(step)) && isOfLaunch(step, thread.launch),
  );
  if (!finishes.length) return;
  const snapshots = ofKind(steps, 'snapshot').filter(step => isOfLaunch(step, thread.launch));
  const byAuthor = groupBy(snapshots, stepAuthor);
  const answers = new Map([thread.root, ...ofKind(thread.events, 'entry')].map(step => [stepKey(step), step]));

  const chunksOf = new Map<string, ReadonlyMap<string, Step<ChallengeSnapshot>>>();
  for (const [author, own] of byAuthor) chunksOf.set(author, new Map(own.map(step => [stepKey(step), step])));
  const candidates: FinishCandidate[] = [];
  // Without the photos that a phone has missed for good, it still hears of the end.
  const mayCome = isOnServer(thread);
  for (const finish of finishes.sort(compareSteps)) {
    const { snapshot: last, total } = finish.packet;
    const chunks = chunksOf.get(stepAuthor(finish));
    const mayFinish = stepAuthor(finish) === stepAuthor(thread.root) || total === people.size;
    if (!chunks || !mayFinish || (mayCome && total > answers.size)) continue;
    const snapshot = collectChunks(chunks, last, total, CHALLENGE_SNAPSHOT_CHUNK, ({ entries }) => entries);
    if (!snapshot) continue;
    const keys = snapshot.flatMap(step => step.packet.entries.map(refKey));
    const contributions = keys.flatMap(key => answers.get(key) ?? []);
    const expected = mayCome ? total : contributions.length;
    if (contributions[0] !== thread.root || new Set(contributions.map(stepAuthor)).size !== expected) continue;
    candidates.push({ finish, snapshot, contributions });
  }

  const [first] = candidates.sort((one, other) => other.contributions.length - one.contributions.length);
  if (!first) return;
  thread.completion = first.finish;
  thread.contributions = first.contributions;
  const closing = candidates.flatMap(({ finish, snapshot }) => [...snapshot, finish]);
  thread.events = [...thread.events, ...new Set<ChallengeItem>(closing)];
}
