import { isExactRecord, isHex, isIntegerWithin } from '@/basics/record-checks';
import type { TemporaryCacheUsage } from '@/core/storage/cache/temporary-cache';
import type { SharedContact } from '@/model/contacts/contact-list';
import { isOptional } from '@/model/letters/envelope-checks';
import type { CacheWarningReceipt } from '@/screens/shell/cache-warnings';

const DAY = 86_400_000;
const LIMIT = 1024 ** 3;
const MOST_BYTES = 8 * LIMIT;
export const MOST_RECEIPTS = 16;

export type CacheWarningState = {
  readonly v: 1;
  readonly deviceId: string;
  /** The cache has been empty enough since the last warning: it may be told of again. */
  readonly armed: boolean;
  /** What is being told; a repeated report names the same. */
  readonly episodeId?: string;
  readonly lastSentAt?: number;
  /** Nothing is reported before. */
  readonly retryAt?: number;
  readonly receipts: readonly CacheWarningReceipt[];
};

/** Whether a nearly full cache has to be reported now, and what is remembered from now on. */
export function evaluateCacheWarning(
  state: CacheWarningState,
  { initialized, bytes, decodedBytes, limitBytes }: TemporaryCacheUsage,
  now: number,
  randomId: () => string,
): { state: CacheWarningState; send: boolean } {
  const isKnown =
    initialized &&
    limitBytes === LIMIT &&
    isIntegerWithin(bytes, 0, MOST_BYTES) &&
    isIntegerWithin(decodedBytes, 0, bytes);
  if (!isKnown) return { state, send: false };
  const { armed, episodeId, retryAt, lastSentAt, ...rest } = state;
  // Rounded thresholds would be off by a byte.
  if (bytes * 100 <= limitBytes * 70) {
    const isArmed = armed && episodeId === undefined && retryAt === undefined;
    const rearmed = { ...rest, armed: true, ...(lastSentAt !== undefined && { lastSentAt }) };
    return { state: isArmed ? state : rearmed, send: false };
  }
  const isDue =
    armed &&
    bytes * 100 >= limitBytes * 85 &&
    (retryAt === undefined || now >= retryAt) &&
    (lastSentAt === undefined || now - lastSentAt >= DAY);
  if (!isDue) return { state, send: false };
  return { state: episodeId === undefined ? { ...state, episodeId: randomId() } : state, send: true };
}

const isTime = (value: unknown) => isIntegerWithin(value, 0);

/** What was stored for `owner`; undefined for anything else. */
export function parseCacheWarningState(value: unknown, owner: string): CacheWarningState | undefined {
  const isValid =
    isExactRecord(value, ['v', 'deviceId', 'armed', 'receipts'], ['episodeId', 'lastSentAt', 'retryAt']) &&
    value.v === 1 &&
    isHex(value.deviceId, 32) &&
    typeof value.armed === 'boolean' &&
    isOptional(value.episodeId, id => isHex(id, 32)) &&
    isOptional(value.lastSentAt, isTime) &&
    isOptional(value.retryAt, isTime) &&
    Array.isArray(value.receipts) &&
    value.receipts.length <= MOST_RECEIPTS &&
    value.receipts.every(
      receipt =>
        isExactRecord(receipt, ['owner', 'peer', 'messageId', 'time']) &&
        receipt.owner === owner &&
        isHex(receipt.peer, 64) &&
        isHex(receipt.messageId, 32) &&
        isTime(receipt.time),
    );
  return isValid ? (value as CacheWarningState) : undefined;
}

export type CacheWarningAnswer =
  | { status: 'sent' | 'duplicate'; peer: SharedContact; messageId: string; time?: number }
  | { status: 'cooldown' | 'unavailable' | 'blocked'; retryAfterMs?: number };

// untranslated: the server writes it so
const SUPPORT = 'Служба поддержки';

/** What the server did with a report. Nobody but the support may be added in this way. */
export function parseCacheWarningResponse(value: unknown, owner: string): CacheWarningAnswer {
  const isSent =
    isExactRecord(value, ['owner', 'status', 'peer', 'messageId'], ['time']) &&
    (value.status === 'sent' || value.status === 'duplicate') &&
    isExactRecord(value.peer, ['publicKey', 'name', 'service'], ['pairEpoch']) &&
    isHex(value.peer.publicKey, 64) &&
    value.peer.name === SUPPORT &&
    value.peer.service === 'support' &&
    isOptional(value.peer.pairEpoch, epoch => isHex(epoch, 32)) &&
    isHex(value.messageId, 32) &&
    isOptional(value.time, time => isIntegerWithin(time, 1));
  const isRefused =
    isExactRecord(value, ['owner', 'status'], ['retryAfterMs']) &&
    (value.status === 'cooldown' || value.status === 'unavailable' || value.status === 'blocked') &&
    isOptional(value.retryAfterMs, wait => isIntegerWithin(wait, 1, DAY));
  if (!(isSent || isRefused) || value.owner !== owner) throw new Error('Invalid cache warning response');
  return value as CacheWarningAnswer;
}
