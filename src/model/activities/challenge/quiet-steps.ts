import { groupBy, type Step, stepAuthor, stepKey } from '../chat-steps';
import { entryRef, refKey, sameRef, type ToolEntry } from '../packet-text';
import {
  CHALLENGE_ROSTER_CHUNK,
  CHALLENGE_SNAPSHOT_CHUNK,
  type ChallengePacket,
  type ChallengeRoster,
  type ChallengeSnapshot,
} from './packet';
import { type ChallengeItem, type ChallengeThread, collectChallengeSteps, indexChallenges } from './threads';

/** How the pieces of one list must look. */
type ListRules<Packet> = {
  capacity: number;
  most: number;
  /** The key of the first item of all. */
  first: string;
  itemsOf(packet: Packet): readonly string[];
  /** All of them count without it. */
  known?: ReadonlySet<string>;
};

/**
 * The steps of a group's challenges that only keep the books: they raise no notice and don't count as unread. Launch and
 * finish are news. A step that doesn't fit in with the others is not trusted to be quiet. Who has left the group since
 * doesn't matter: nobody could read these steps in the chat, which doesn't show them.
 */
export function quietChallengeSteps(entries: readonly ToolEntry[], groupId: string): string[] {
  const chatSteps = collectChallengeSteps(entries);
  const later = chatSteps.steps.filter(
    ({ entry, packet }) => 'root' in packet && sameRef(entry.message.replyTo, packet.root),
  );
  const repliesTo = groupBy(later, ({ packet }) => ('root' in packet ? refKey(packet.root) : ''));
  const quiet: ChallengeItem[] = [];
  for (const thread of indexChallenges(chatSteps, { groupId }).threads.values()) {
    const { root, launch, conflict, completion, events } = thread;
    const replies = repliesTo.get(stepKey(root)) ?? [];
    quiet.push(root, ...quietSetup(thread, replies));
    if (!launch || conflict) continue;
    if (completion) quiet.push(...events.filter(step => step.packet.kind === 'finish' && step !== completion));
    const answers = quietAnswers(thread);
    quiet.push(...answers, ...quietSnapshots(thread, replies, [root, ...answers]));
  }
  return quiet.map(stepKey);
}

function quietSetup({ root }: ChallengeThread, replies: readonly ChallengeItem[]): ChallengeItem[] {
  const owner = stepAuthor(root);
  const byOwner = replies.filter(step => stepAuthor(step) === owner);
  const rosters = byOwner.filter(isRoster);
  const soundRosters = soundPieces<ChallengeRoster>(rosters, {
    capacity: CHALLENGE_ROSTER_CHUNK,
    most: root.packet.participantCount,
    first: owner,
    itemsOf: ({ members }) => members,
  });
  return [...byOwner.filter(({ packet }) => packet.kind === 'example'), ...soundRosters];
}

/** The answers in their order, as far as each is the only one of its author, and in turn. */
function quietAnswers({ root, participants, events }: ChallengeThread): ChallengeItem[] {
  const isOrdered = root.packet.mode === 'ordered';
  const byAuthor = groupBy(
    events.filter(({ packet }) => packet.kind === 'entry'),
    stepAuthor,
  );
  const answers: ChallengeItem[] = [];
  for (const participant of participants.slice(1)) {
    const previous = isOrdered ? entryRef((answers.at(-1) ?? root).entry) : null;
    const [answer, ...more] = byAuthor.get(participant) ?? [];
    const isInTurn = answer?.packet.kind === 'entry' && sameRef(answer.packet.previous, previous);
    if (isInTurn && !more.length) answers.push(answer);
    else if (isOrdered) break;
  }
  return answers;
}

function quietSnapshots(
  { root, launch, participants }: ChallengeThread,
  replies: readonly ChallengeItem[],
  answers: readonly ChallengeItem[],
): ChallengeItem[] {
  const known = new Set(answers.map(stepKey));
  const start = entryRef(launch!.entry);
  const snapshots = replies.filter(isSnapshot).filter(({ packet }) => sameRef(packet.launch, start));
  const byAuthor = groupBy(snapshots, stepAuthor);
  return participants.flatMap(participant =>
    soundPieces<ChallengeSnapshot>(byAuthor.get(participant) ?? [], {
      capacity: CHALLENGE_SNAPSHOT_CHUNK,
      most: participants.length,
      first: stepKey(root),
      itemsOf: ({ entries }) => entries.map(refKey),
      known,
    }),
  );
}

/**
 * The pieces of a list that are what they should be, like all pieces before them. Each is looked at once, however many anybody
 * has sent: a list may go on in several ways, so what one way holds is put down again before the next.
 */
function soundPieces<Packet extends ChallengeRoster | ChallengeSnapshot>(
  pieces: readonly Step<Packet>[],
  { capacity, most, first, itemsOf, known }: ListRules<Packet>,
): Step<Packet>[] {
  const following = groupBy(pieces, ({ packet }) => (packet.previous ? refKey(packet.previous) : ''));
  const sound: Step<Packet>[] = [];
  const held = new Set<string>();
  /** Whose items are held, by their numbers. */
  const way: Step<Packet>[] = [];
  const waiting = (following.get('') ?? []).filter(({ packet }) => packet.index === 0 && itemsOf(packet)[0] === first);
  for (let piece = waiting.pop(); piece; piece = waiting.pop()) {
    const { index } = piece.packet;
    while (way.length > index) for (const item of itemsOf(way.pop()!.packet)) held.delete(item);
    const items = itemsOf(piece.packet);
    if (held.size + items.length > most) continue;
    if (items.some(item => held.has(item) || known?.has(item) === false)) continue;
    sound.push(piece);
    way.push(piece);
    for (const item of items) held.add(item);
    if (items.length < capacity) continue;
    for (const next of following.get(stepKey(piece)) ?? []) if (next.packet.index === index + 1) waiting.push(next);
  }
  return sound;
}

function isRoster(step: Step<ChallengePacket>): step is Step<ChallengeRoster> {
  return step.packet.kind === 'roster';
}

function isSnapshot(step: Step<ChallengePacket>): step is Step<ChallengeSnapshot> {
  return step.packet.kind === 'snapshot';
}
