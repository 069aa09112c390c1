import { isHex, isIdentifier, isRecord } from '@/basics/record-checks';
import type { ServerClient } from '@/net/api/client/server-client';
import type { InboxEnvelope } from '../transport/deliver';
import type { InboxPace } from './inbox-pace';

/** A reply holds so many envelopes, and so many characters of ciphertext, at most. */
const MOST_ENVELOPES = 100;
const MOST_CHARACTERS = 8 * 2 ** 20;
/** One envelope can be as long as this: where less room was left, another one may not have found place. */
const LONGEST_ENVELOPE = 7_500_032;

/** What waited at the server when it was asked, by this device's steady clock. */
export type Inbox = {
  readonly askedAt: number;
  readonly envelopes: readonly InboxEnvelope[];
  /** Not all was asked for that one reply can hold. */
  readonly isPart: boolean;
};

/** An item that is no envelope is left out: the others needn't wait for it. With `sender` only theirs are read. */
export async function readInbox(api: ServerClient, sender?: string, pace?: InboxPace): Promise<Inbox> {
  const askedAt = performance.now();
  const part = pace?.next();
  try {
    const envelopes = (await api.inbox(sender, part)).filter(isEnvelope);
    const lengths = envelopes.map(({ ciphertext }) => ciphertext.length);
    pace?.noteReply(lengths, part, performance.now() - askedAt);
    return { askedAt, envelopes, isPart: part !== undefined };
  } catch (failure) {
    pace?.noteFailure();
    throw failure;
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
