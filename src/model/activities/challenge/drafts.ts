import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { hex } from '@/core/crypto/codecs';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { isMessageId } from '../packet-text';
import type { ChallengeStart } from './packet';
import { createChallengePlan } from './steps';

/** A challenge that is being started: kept until all of its start stands in the chat. */
export type ChallengeDraft = {
  plan: ChallengeStart;
  /** Public keys in the order of the roster, the owner first. */
  participants: readonly string[];
  /** The photo or video of the owner's step, and that of the example. Their files aren't kept. */
  first: Attachment;
  example: Attachment | null;
  /** The ids of the starts that the owner had in the chat before. A later one with this plan is this challenge's. */
  priorRoots: readonly string[];
};

/** The group, and the own membership there: whoever comes back finds nothing of before. An open chat is such a place. */
export type DraftPlace = { readonly publicKey: string; readonly contextKey: string };

/** A long text is stored in parts of this many characters, under the key of the header and the names of its parts. */
const PART = 32_000;
const MOST_PARTS = 525;

type Header = { v: 1; generation: string; parts: number; length: number };

const queue = createSerialQueue();
const keyOf = ({ publicKey, contextKey }: DraftPlace) => `roda.challenge-draft.v1:${publicKey}:${contextKey}`;
const partKeys = (key: string, { generation, parts }: Header) =>
  Array.from({ length: parts }, (_, index) => `${key}:${generation}:${index}`);

/** A group has one draft at most. */
export function loadChallengeDraft(place: DraftPlace): Promise<ChallengeDraft | undefined> {
  const profile = leaseProfile();
  const key = keyOf(place);
  return queue.run(key, async () => {
    const stored = await profile.wait(keyValueStore.getItem(key));
    if (stored === null) return undefined;
    const header = parseHeader(JSON.parse(stored));
    const parts = await profile.wait(keyValueStore.multiGet(partKeys(key, header)));
    const text = parts.map(([, part]) => part).join('');
    if (text.length !== header.length) throw new Error('Incomplete challenge draft');
    return parseDraft(JSON.parse(text), place.publicKey);
  });
}

export function saveChallengeDraft(place: DraftPlace, draft: ChallengeDraft): Promise<void> {
  const profile = leaseProfile();
  const key = keyOf(place);
  return queue.run(key, async () => {
    // A cut between the halves of a sign would spoil it: not every store takes half a sign.
    const text = JSON.stringify({ v: 1, ...draft, receipt: {} }).replace(
      /[\ud800-\udfff]/g,
      half => `\\u${half.charCodeAt(0).toString(16)}`,
    );
    const parts = Math.ceil(text.length / PART);
    const header: Header = { v: 1, generation: hex(randomBytes(16)), parts, length: text.length };
    const former = await profile.wait(keyValueStore.getKeys(`${key}:`));
    await keyValueStore.write([
      ...partKeys(key, header).map((part, index) => [part, text.slice(index * PART, (index + 1) * PART)] as const),
      [key, JSON.stringify(header)],
      ...former.map(part => [part, null] as const),
    ]);
  });
}

/** Also removes one that can't be read. */
export function removeChallengeDraft(place: DraftPlace): Promise<void> {
  const key = keyOf(place);
  return queue.run(key, async () => keyValueStore.multiRemove(await keyValueStore.getKeys(key)));
}

function parseHeader(value: unknown): Header {
  if (!isRecord(value) || value.v !== 1 || !isIntegerWithin(value.parts, 1, MOST_PARTS)) {
    throw new Error('Invalid challenge draft header');
  }
  return value as Header;
}

function parseDraft(value: unknown, owner: string): ChallengeDraft {
  const { plan, participants, first, example, priorRoots = [] } = isRecord(value) ? value : {};
  if (!isRecord(plan) || !Array.isArray(participants) || !Array.isArray(priorRoots)) {
    throw new Error('Invalid challenge draft');
  }
  return {
    plan: createChallengePlan({ ...(plan as ChallengeStart), participants, owner }),
    participants,
    first: parseAttachment(first),
    example: example ? parseAttachment(example) : null,
    priorRoots: priorRoots.filter(isMessageId),
  };
}
