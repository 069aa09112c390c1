import { createSerialQueue } from '@/basics/serial-queue';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { keyValueStore } from '@/platform/key-value-store';
import { isPersonKey } from '../packet-text';
import type { CardLedger } from './delivery';

export const togetherCardReceiptPrefix = 'roda.together-card-delivery.v1:';

const MOST_RECIPIENTS = 100;
const TEXT_LIMIT = 8192;
const RECEIPT_KEY = /^([0-9a-f]{64}):([0-9a-f]{32}):([0-9a-f]{32})$/;

const marks = createSerialQueue();
const PROFILE_CHANGED = 'Profile changed';

/** Remembers for the profile `owner` who has which card. It ends with the session in which it was made. */
export function togetherCardDeliveryLedger(owner: string): CardLedger {
  const profile = leaseProfile(PROFILE_CHANGED);
  const requireOwner = async () => {
    if ((await profile.identity()).publicKey !== owner) throw new Error(PROFILE_CHANGED);
  };
  const read = async (key: string) => {
    const storageKey = togetherCardReceiptPrefix + key;
    requireReceiptKey(storageKey, owner);
    await requireOwner();
    const text = await profile.wait(keyValueStore.getItem(storageKey));
    return text === null ? [] : parseTogetherCardReceipt(storageKey, text, owner);
  };

  return {
    read,
    async mark(key, peer) {
      if (!isPersonKey(peer) || peer === owner) throw new Error('Invalid card recipient');
      await marks.run(key, async () => {
        const served = await read(key);
        if (served.includes(peer)) return;
        if (served.length >= MOST_RECIPIENTS) throw new Error(INVALID_RECEIPT);
        await profile.wait(keyValueStore.setItem(togetherCardReceiptPrefix + key, JSON.stringify([...served, peer])));
      });
    },
  };
}

const INVALID_RECEIPT = 'Invalid card receipt';

/** Whether a record of the key-value store belongs to the cards of this profile. */
export function isTogetherCardReceiptKey(key: string, owner: string): boolean {
  if (!key.startsWith(togetherCardReceiptPrefix)) return false;
  const parts = RECEIPT_KEY.exec(key.slice(togetherCardReceiptPrefix.length))?.slice(1);
  return parts?.[0] === owner && parts.every(part => /[^0]/.test(part));
}

/** The people who have the card, in the order in which they got it. */
export function parseTogetherCardReceipt(key: string, text: string, owner: string): string[] {
  requireReceiptKey(key, owner);
  if (text.length > TEXT_LIMIT) throw new Error(INVALID_RECEIPT);
  const served: unknown = JSON.parse(text);
  if (
    !Array.isArray(served) ||
    served.length > MOST_RECIPIENTS ||
    new Set(served).size !== served.length ||
    !served.every(peer => isPersonKey(peer) && peer !== owner)
  ) {
    throw new Error(INVALID_RECEIPT);
  }
  return served;
}

function requireReceiptKey(key: string, owner: string): void {
  if (!isTogetherCardReceiptKey(key, owner)) throw new Error(INVALID_RECEIPT);
}
