/*
 * Turns the messages of a chat into rhythm threads and makes the packets that begin or extend one.
 * For each root, followChain links parts by layer and reference, while `continues` decides whether
 * a part may follow the last. addSharedRhythmPart relies on the flags found there and builds only
 * on an undamaged thread. What it writes has to satisfy `continues`, so the two must change
 * together.
 */
import type { AnyMessage } from '../../messages/message-records';
import { type Step, stepAuthor, stepKey } from '../chat-steps';
import {
  type DeletionReply,
  entryRef,
  followChain,
  membersDiffer,
  refKey,
  sameRef,
  type ToolEntry,
} from '../packet-text';
import { indexThreads, type ThreadIndex } from '../thread-index';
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

export type RhythmIndex = ThreadIndex<RhythmThread>;

/** The rhythms of a chat, whatever the order of `entries`. */
export function buildSharedRhythmIndex(
  entries: readonly ToolEntry[],
  members: readonly { publicKey: string }[],
): RhythmIndex {
  const activity = {
    read: sharedRhythmMessage,
    deletionReply: sharedRhythmDeletionReply,
    readCopy: ({ text }: AnyMessage) => parseSharedRhythm(text),
  };
  return indexThreads(entries, activity, (root, related, isDamaged) => {
    // Fresh for each thread and filled while the chain is walked: it holds the authors met so far.
    const authors = new Set<string>();
    const { taken, forked } = followChain([root, ...related], linkLayers, (part, last) => {
      const fits = !last || continues(part, last, authors);
      // Noted only after the check, or else each part would be refused because of its own author.
      authors.add(stepAuthor(part));
      return fits;
    });
    // `related` leaves out the root, hence the + 1. With two rival second parts neither is taken,
    // and 1 < 3 marks the thread incomplete as well as forked.
    return {
      root,
      parts: taken,
      current: taken.at(-1)!,
      conflict: forked,
      incomplete: taken.length < related.length + 1 || isDamaged,
      membersChanged: membersDiffer(members, root.packet.participants),
    };
  });
}

/** Parts of different layers never compete for a place. */
function linkLayers(part: RhythmItem): { key: string; previous: string | null } {
  const { layer, previous } = part.packet;
  // A root has the key "1:" and its name, and a part of layer 1 looks for just that. A part of
  // layer 2 that names the root looks for "2:" and finds nothing.
  return { key: `${layer + 1}:${stepKey(part)}`, previous: previous && `${layer}:${refKey(previous)}` };
}

/**
 * The message must also answer the very part that comes before it; a matching packet alone is not
 * enough.
 */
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
  // Sorted, so that the order in which the chat lists its members doesn't change the packet. `map`
  // has made a new array, so `members` stays as it is.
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
  // A bad title or bad hits end here too, since normalizeRhythm then gives null.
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
  // Layers count from 0, so the number of parts is the next layer: after a root and one more part
  // comes layer 2.
  const refs = { root: entryRef(root.entry), previous, layer: parts.length };
  // Title and participants are taken from the root because `continues` compares them with those of
  // the last part.
  const packet = normalizeRhythm({ ...root.packet, ...refs, hits });
  if (!packet) throw new Error('Invalid rhythm part');
  return { packet, options: { replyTo: { ...previous, text: `🎵 ${root.packet.title}` } } };
}
