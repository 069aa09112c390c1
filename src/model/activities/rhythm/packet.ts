/*
 * Defines the written form of one rhythm part and what counts as a valid one. createPacketText
 * gets normalizeRhythm as its check and yields the writer and the reader that the threads use.
 * Parts are bound by references: the first has none, and later ones name both the root and the
 * part before. Hits are checked and sorted here too, so that equal parts are written alike.
 */
import { isExactRecord, isIntegerWithin } from '@/basics/record-checks';
import type { AnyMessage, MessageRef } from '../../messages/message-records';
import { messageKey, packetReader } from '../chat-steps';
import {
  createPacketText,
  type DeletionReply,
  entryRef,
  isCleanText,
  isMessageRef,
  isParticipantList,
  packetDeletionReply,
} from '../packet-text';
import { rhythmWords } from './packet.words';

export const RHYTHM_STEPS = 16;
export const RHYTHM_STEP_MS = 250;
/**
 * 16 steps of 250 ms make 4000 ms. At 120 BPM a beat lasts 500 ms, so it spans two steps.
 */
export const RHYTHM_DURATION_MS = RHYTHM_STEPS * RHYTHM_STEP_MS;
/** How many sounds one part may have. */
export const RHYTHM_MAX_HITS = 32;
export const RHYTHM_MAX_PARTS = 4;
export const RHYTHM_MAX_PARTICIPANTS = 12;
const PADS = 4;
const TITLE_LIMIT = 80;

/** `pad` is the sound: bass, clap, tick or bell. */
export type RhythmHit = { step: number; pad: number };

/** One part of a rhythm. The first, of layer 0, begins it. */
export type RhythmPacket = {
  v: 1;
  kind: 'beat';
  root: MessageRef | null;
  previous: MessageRef | null;
  layer: number;
  title: string;
  participants: string[];
  hits: RhythmHit[];
};

const { encode, parse } = createPacketText<RhythmPacket>({
  tag: 'RHYTHM',
  normalize: normalizeRhythm,
  // People count parts from 1, so layer 0 reads as "1". Length and tempo are fixed words that
  // don't follow the constants above.
  head: ({ title, layer }) => `${rhythmWords.head}\n${title}\n${layer + 1} · 4 s · 120 BPM`,
  invalid: 'Invalid rhythm',
});
export const encodeSharedRhythm = encode;
export const parseSharedRhythm = parse;
export const sharedRhythmMessage = packetReader(parse);

/** A fresh packet with its members in the order in which they are written, or null for a malformed one. */
export function normalizeRhythm(value: unknown): RhythmPacket | null {
  const names = ['v', 'kind', 'root', 'previous', 'layer', 'title', 'participants', 'hits'];
  if (!isExactRecord(value, names)) return null;
  const { v, kind, root, previous, layer, title, participants } = value;
  if (
    v !== 1 ||
    kind !== 'beat' ||
    !isIntegerWithin(layer, 0, RHYTHM_MAX_PARTS - 1) ||
    !isCleanText(title, 1, TITLE_LIMIT) ||
    !isParticipantList(participants, RHYTHM_MAX_PARTICIPANTS)
  ) {
    return null;
  }
  const refs = layer === 0 ? { root: null, previous: null } : { root: copyRef(root), previous: copyRef(previous) };
  // A malformed reference became null in copyRef, so for later layers this one check covers both
  // missing and broken ones.
  if (layer === 0 ? root !== null || previous !== null : !refs.root || !refs.previous) return null;
  // canonicalRhythmHits throws on bad hits, whereas callers of this function expect null.
  try {
    const hits = canonicalRhythmHits(value.hits);
    return { v, kind, ...refs, layer, title, participants: [...participants], hits };
  } catch {
    return null;
  }
}

function copyRef(value: unknown): MessageRef | null {
  return isMessageRef(value) ? { ...value } : null;
}

/** Fresh hits by step, then by pad. */
export function canonicalRhythmHits(hits: unknown): RhythmHit[] {
  if (!Array.isArray(hits) || hits.length < 1 || hits.length > RHYTHM_MAX_HITS) throw new Error('Invalid rhythm part');
  const sorted = hits.map(parseHit).sort((one, other) => hitOrder(one) - hitOrder(other));
  // Runs after sorting by the same number, so two hits collide just when both step and pad are
  // equal.
  if (new Set(sorted.map(hitOrder)).size < sorted.length) throw new Error('Duplicate rhythm hit');
  return sorted;
}

export function parseHit(value: unknown): RhythmHit {
  if (
    !isExactRecord(value, ['step', 'pad']) ||
    !isIntegerWithin(value.step, 0, RHYTHM_STEPS - 1) ||
    !isIntegerWithin(value.pad, 0, PADS - 1)
  ) {
    throw new Error('Invalid rhythm hit');
  }
  return { step: value.step, pad: value.pad };
}

function hitOrder({ step, pad }: RhythmHit): number {
  // As pad stays below PADS, no two pairs share a number: step 4 with pad 1 gives 17, and step 0
  // with pad 3 gives 3 and comes first.
  return step * PADS + pad;
}

export function sharedRhythmDeletionReply(message: AnyMessage): DeletionReply | undefined {
  return packetDeletionReply(message, rhythmWords.deleted, () => {
    // A first part has null references and a message without a packet has none at all; both end in
    // null.
    const { root, previous } = sharedRhythmMessage(message) ?? {};
    return root && previous ? { root, quoted: previous } : null;
  });
}

export const sharedRhythmKey = messageKey;
export const sharedRhythmRef = entryRef;
