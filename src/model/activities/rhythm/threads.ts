import { collectSteps, groupBy, readSteps, type Step, stepAuthor, stepKey } from '../chat-steps';
import {
  type DeletionReply,
  entryRef,
  followChain,
  membersDiffer,
  refKey,
  sameRef,
  type ToolEntry,
} from '../packet-text';
import {
  normalizeRhythm,
  parseSharedRhythm,
  RHYTHM_MAX_PARTS,
  type RhythmHit,
  type RhythmPacket,
  sharedRhythmDeletionReply,
  sharedRhythmMessage,
} from './packet';

export type RhythmItem = Step<RhythmPacket>;

export type RhythmThread = {
  root: RhythmItem;
  /** By layer, the root first. */
  parts: RhythmItem[];
  /** The last part. */
  current: RhythmItem;
  /** Two parts claim the same place. */
  conflict: boolean;
  /** The history can't be trusted as a whole. */
  incomplete: boolean;
  /** The chat has other members than the participants. */
  membersChanged: boolean;
};

/** `targets` leads from the key of each part to the key of its root, which is the key of its thread. */
export type RhythmIndex = { threads: Map<string, RhythmThread>; targets: Map<string, string> };

/** The rhythms of a chat, whatever the order of `entries`. */
export function buildSharedRhythmIndex(
  entries: readonly ToolEntry[],
  members: readonly { publicKey: string }[],
): RhythmIndex {
  const index: RhythmIndex = { threads: new Map(), targets: new Map() };
  const { steps, repeated, deleters } = collectSteps(entries, sharedRhythmMessage, sharedRhythmDeletionReply);
  const parts = groupBy(steps, rootKeyOf);
  const repeatedParts = groupBy(
    readSteps(repeated, message => parseSharedRhythm(message.text)),
    rootKeyOf,
  );

  for (const root of parts.get('') ?? []) {
    const { participants } = root.packet;
    if (!participants.includes(stepAuthor(root))) continue;
    const key = stepKey(root);
    const related = [root, ...(parts.get(key) ?? []).filter(part => participants.includes(stepAuthor(part)))];
    const authors = new Set<string>();
    const { taken, forked } = followChain(related, linkLayers, (part, last) => {
      const fits = !last || continues(part, last, authors);
      authors.add(stepAuthor(part));
      return fits;
    });
    index.threads.set(key, {
      root,
      parts: taken,
      current: taken.at(-1)!,
      conflict: forked,
      incomplete:
        taken.length < related.length ||
        repeatedParts.has(key) ||
        participants.some(participant => deleters.get(key)?.has(participant)),
      membersChanged: membersDiffer(members, participants),
    });
    for (const part of related) index.targets.set(stepKey(part), key);
  }
  return index;
}

/** Empty for the part that begins a rhythm. */
function rootKeyOf({ packet }: RhythmItem): string {
  return packet.root ? refKey(packet.root) : '';
}

/** Parts of different layers never compete for a place. */
function linkLayers(part: RhythmItem): { key: string; previous: string | null } {
  const { layer, previous } = part.packet;
  return { key: `${layer + 1}:${stepKey(part)}`, previous: previous && `${layer}:${refKey(previous)}` };
}

function continues({ entry, packet }: RhythmItem, last: RhythmItem, authors: ReadonlySet<string>): boolean {
  return (
    !authors.has(entry.author) &&
    packet.title === last.packet.title &&
    packet.participants.join() === last.packet.participants.join() &&
    sameRef(entry.message.replyTo, entryRef(last.entry))
  );
}

export function createSharedRhythm(
  title: string,
  hits: readonly RhythmHit[],
  members: readonly { publicKey: string }[],
  own: string,
): RhythmPacket {
  const participants = members.map(member => member.publicKey).sort();
  const packet = normalizeRhythm({
    v: 1,
    kind: 'beat',
    root: null,
    previous: null,
    layer: 0,
    title,
    participants,
    hits,
  });
  if (!packet?.participants.includes(own)) throw new Error('Invalid rhythm participants');
  return packet;
}

/** The next part, and what to send it with. */
export function addSharedRhythmPart(
  thread: RhythmThread,
  own: string,
  hits: readonly RhythmHit[],
): { packet: RhythmPacket; options: { replyTo: DeletionReply } } {
  const { root, parts, current, conflict, incomplete, membersChanged } = thread;
  if (
    conflict ||
    incomplete ||
    membersChanged ||
    !root.packet.participants.includes(own) ||
    parts.some(part => stepAuthor(part) === own) ||
    parts.length >= RHYTHM_MAX_PARTS
  ) {
    throw new Error('Rhythm history changed');
  }
  const previous = entryRef(current.entry);
  const refs = { root: entryRef(root.entry), previous, layer: parts.length };
  const packet = normalizeRhythm({ ...root.packet, ...refs, hits });
  if (!packet) throw new Error('Invalid rhythm part');
  return { packet, options: { replyTo: { ...previous, text: `🎵 ${root.packet.title}` } } };
}
