import { followSignals, followWithin } from '@/basics/abort';
import { isHex, isIdentifier, isRecord } from '@/basics/record-checks';
import type { ServerClient } from '@/net/api/client/server-client';
import type { InboxPart } from '@/net/api/operations/envelopes';
import type { InboxEnvelope } from '../reception/inbox';
import { type InboxPace, READING_MS, SHORT } from './inbox-portion';

/** A reply holds so many envelopes, and so many characters of ciphertext, at most. */
const MOST_ENVELOPES = 100;
const MOST_CHARACTERS = 8 * 2 ** 20;
/** One envelope can be as long as this: where less room was left, another one may not have found place. */
const LONGEST_ENVELOPE = 7_500_032;

/** A read that takes longer gives way to a call, and to what a push has announced. */
const LONG_MS = 2000;

/** What waited at the server when it was asked, by this device's steady clock. */
export type Inbox = {
  readonly askedAt: number;
  readonly envelopes: readonly InboxEnvelope[];
  /** Not all was asked for that one reply can hold. */
  readonly isPart: boolean;
};

/** An item that is no envelope is left out: the others needn't wait for it. With `sender` only theirs are read. */
export async function readInbox(
  api: ServerClient,
  sender?: string,
  part?: InboxPart,
  signal?: AbortSignal,
): Promise<Inbox> {
  const askedAt = performance.now();
  const envelopes = (await api.inbox(sender, part, signal)).filter(isEnvelope);
  return { askedAt, envelopes, isPart: part !== undefined };
}

/** All that waits, or as much of it as the network carries in time. */
export async function readInboxAtPace(api: ServerClient, pace: InboxPace, isForCall = false): Promise<Inbox> {
  const part = isForCall ? pace.forCall() : pace.next();
  const { controller, close } = part ? followSignals() : followWithin(READING_MS);
  const end = () => controller.abort();
  const noteLong = () => {
    if (!part && (isForCall || pace.isHurried)) end();
    else pace.endLongRead = end;
  };
  if (part && part.room > SHORT.room) noteLong();
  const timer = part ? undefined : setTimeout(noteLong, LONG_MS);
  try {
    const inbox = await readInbox(api, undefined, part, controller.signal);
    pace.noteReply(
      inbox.envelopes.map(({ ciphertext }) => ciphertext.length),
      part,
      performance.now() - inbox.askedAt,
    );
    return inbox;
  } catch (failure) {
    const isGivenUp = controller.signal.aborted;
    if (part || isGivenUp) pace.noteSlowness();
    if (isGivenUp) return readInboxAtPace(api, pace, isForCall);
    throw failure;
  } finally {
    clearTimeout(timer);
    close();
    if (pace.endLongRead === end) pace.endLongRead = undefined;
  }
}

/** Whether more may wait than one reply could hold. */
export function isCutShort(envelopes: readonly InboxEnvelope[]): boolean {
  return envelopes.length >= MOST_ENVELOPES || charactersOf(envelopes) > MOST_CHARACTERS - LONGEST_ENVELOPE;
}

export function charactersOf(envelopes: readonly InboxEnvelope[]): number {
  return envelopes.reduce((sum, { ciphertext }) => sum + ciphertext.length, 0);
}

export const envelopeKey = ({ sender, id }: Pick<InboxEnvelope, 'sender' | 'id'>) => `${sender}:${id}`;

export const isSignal = ({ kind }: InboxEnvelope) => kind === 'signal';

function isEnvelope(item: unknown): item is InboxEnvelope {
  return (
    isRecord(item) &&
    isIdentifier(item.sender, 64) &&
    isIdentifier(item.id, 32) &&
    (item.kind === 'message' || item.kind === 'signal') &&
    isHex(item.nonce, 48) &&
    typeof item.ciphertext === 'string'
  );
}
