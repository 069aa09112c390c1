/*
 * Sorts storage keys by their form alone, without opening what they hold. The reader uses the kind
 * to decide which texts to load, and the scan uses it again to decide how to open them. Keys of
 * another owner or of an unknown form give undefined.
 */
import { isGroupHistoryPage } from '@/core/storage/history/group-history';
import { localHistoryKind } from '@/core/storage/history/history-envelope';
import type { HistoryRef } from '@/model/messages/message-records';

/** What lies under a key, as far as it can hold work of the ordinary ways. `history` is the key of its chat. */
export type LocalKey =
  | { readonly kind: 'personal' | 'group' | 'group-page' | 'letters' | 'envelope' }
  | { readonly kind: 'broadcast'; readonly history: string; readonly id: string }
  | {
      readonly kind: 'deleted' | 'delete-all' | 'location-stop' | 'story-deleted';
      readonly history: string;
      readonly from: HistoryRef['from'];
      /** Of the message or the status. */
      readonly id: string;
    };

const ID = '[0-9a-f]{32}';
/**
 * `<history>:outbox:<id>` fills the second group, while `<history>:deleted:me:<id>` fills the
 * third and fourth. The greedy start takes the whole history key.
 */
const BESIDE_HISTORY = new RegExp(
  `^(.*):(?:(outbox|admin-pending)|(deleted|delete-all|location-stop|story-deleted):(me|peer)):(${ID})$`,
);
const GROUP_ENVELOPE = new RegExp(`^group-file:([0-9a-f]{64}):${ID}:${ID}:outbox:${ID}$`);

export function readLocalKey(key: string, owner: string): LocalKey | undefined {
  const whole = localHistoryKind(key, owner);
  if (whole) return { kind: whole === 'social' ? 'letters' : whole };
  if (isGroupHistoryPage(key) && key.split(':')[1] === owner) return { kind: 'group-page' };
  if (GROUP_ENVELOPE.exec(key)?.[1] === owner) return { kind: 'envelope' };
  const [, history = '', single, mark, from, id = ''] = BESIDE_HISTORY.exec(key) ?? [];
  // The owner is checked through the history key in front, which must be that of a personal chat.
  if (localHistoryKind(history, owner) !== 'personal') return undefined;
  if (single) return single === 'outbox' ? { kind: 'envelope' } : { kind: 'broadcast', history, id };
  return { kind: mark, history, from, id } as LocalKey;
}
