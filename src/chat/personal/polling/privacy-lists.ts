import { isRecord } from '@/basics/record-checks';

/** What the server says of removed and of blocked contacts. Whoever applies the lists checks them. */
export type PrivacyLists = { readonly removals: { readonly items: readonly unknown[] }; readonly blocks: unknown };

/** A text for each list, the same for lists that say the same in whatever order. */
export type PrivacyMarks = { readonly removals: string; readonly blocks: string };

export function privacyMarks({ removals, blocks }: PrivacyLists): PrivacyMarks {
  return { removals: removalFingerprint(removals.items), blocks: blockFingerprint(blockedPeers(blocks)) };
}

export function blockedPeers(blocks: unknown): unknown {
  return isRecord(blocks) ? blocks.peers : undefined;
}

export function removalFingerprint(items: readonly unknown[]): string {
  const texts = items.map(item => {
    const { peer, epoch, active, revision = 0, removedAt }: Record<string, unknown> = isRecord(item) ? item : {};
    return JSON.stringify([peer, epoch, active, revision, removedAt]);
  });
  return `[${texts.sort().join()}]`;
}

export function blockFingerprint(peers: unknown): string {
  return JSON.stringify(Array.isArray(peers) ? [...new Set(peers)].sort() : peers);
}
