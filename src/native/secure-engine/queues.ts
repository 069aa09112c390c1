import type {
  QueuedOutboxJob,
  SecureOriginalSend,
  SecurePolicyCheckpoint,
  SecureRecoveryArchiveRecord,
  SecureRelayEntry,
} from './records';
import { type Draft, jsonKind } from './state';

/** A protocol message that waits for the relay, with what it takes to write it anew. */
export type OutgoingMessage = {
  job: QueuedOutboxJob;
  originalSend?: SecureOriginalSend;
  originalCheckpoint?: SecurePolicyCheckpoint;
};

/** A label says what an item is without reading it. */
export const outbox = queue<OutgoingMessage>('outbox', ({ job, originalSend }) => {
  const kind = job.kind === 'application' && !originalSend ? 'announcement' : job.kind;
  return `${kind} ${job.logicalId ?? job.id}`;
});
export const inbox = queue<SecureRelayEntry>('inbox');
export const recoveryArchive = queue<SecureRecoveryArchiveRecord>('recovery');

type Entry = { id: string; room: string; label: string };

const MOST_AT_ONCE = 100;

/** Items that wait in an order, each in a record of its own: some are a megabyte large. */
function queue<Item>(name: string, labelOf: (item: Item) => string = () => '') {
  const items = jsonKind<Item>(name);
  const order = jsonKind<Entry[]>(`${name}-order`);
  const entriesOf = async (draft: Draft) => (await draft.get(order)) ?? [];
  return {
    get: (draft: Draft, id: string): Promise<Item | undefined> => draft.get(items, id),

    /** Behind all others, or in the place of `replaced`. */
    async add(draft: Draft, id: string, room: string, item: Item, replaced?: string): Promise<void> {
      const entry = { id, room, label: labelOf(item) };
      const entries = await entriesOf(draft);
      if (replaced !== undefined) draft.remove(items, replaced);
      draft.put(items, id, item);
      const isThere = entries.some(held => held.id === replaced);
      draft.put(order, '', isThere ? entries.map(held => (held.id === replaced ? entry : held)) : [...entries, entry]);
    },

    /** Those of one room or of all whose labels begin with `label`. */
    async list(draft: Draft, room: string | null = null, label = '', most = MOST_AT_ONCE): Promise<Item[]> {
      const entries = (await entriesOf(draft)).filter(
        entry => (room === null || entry.room === room) && entry.label.startsWith(label),
      );
      const found = await Promise.all(entries.slice(0, most).map(entry => draft.get(items, entry.id)));
      return found.filter(item => item !== undefined);
    },

    /** Before all others. */
    async prefer(draft: Draft, id: string): Promise<void> {
      const entries = await entriesOf(draft);
      const isMeant = (entry: Entry) => entry.id === id;
      draft.put(order, '', [...entries.filter(isMeant), ...entries.filter(entry => !isMeant(entry))]);
    },

    async drop(draft: Draft, id: string): Promise<void> {
      const entries = await entriesOf(draft);
      const left = entries.filter(entry => entry.id !== id);
      if (left.length === entries.length) return;
      draft.remove(items, id);
      draft.put(order, '', left);
    },
  };
}
