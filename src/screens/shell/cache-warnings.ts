import { createListeners } from '@/basics/listeners';

/** A message in which the support told a user that the app's cache is nearly full. */
export type CacheWarningReceipt = { owner: string; peer: string; messageId: string; time: number };

const changes = createListeners();
let receipts: readonly CacheWarningReceipt[] = [];

export const watchCacheWarningReceipts = changes.add;

/** Takes the place of all that were known. */
export function publishCacheWarningReceipts(next: readonly CacheWarningReceipt[]): void {
  receipts = next;
  changes.notify();
}

export function hasCacheWarningReceipt(owner: string | undefined, peer: string, messageId: string): boolean {
  return receipts.some(receipt => receipt.owner === owner && receipt.peer === peer && receipt.messageId === messageId);
}

const wishes = createListeners<[owner: string]>();

/** Leads from a chat to where the cache is managed. Nobody remembers the wish: it reaches those who listen now. */
export function openCacheSettings(owner: string): void {
  wishes.notify(owner);
}

export const watchCacheSettingsNavigation = wishes.add;
