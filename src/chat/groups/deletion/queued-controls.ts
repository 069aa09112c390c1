import { findGroupMessage } from '@/model/messages/groups/group-merge';
import type { GroupControl, GroupHistoryRecord } from '../conversation/history-record';

/**
 * Drops what waits to be sent about deleted messages. A receipt for many stays as long as one of them does, and a deletion
 * itself has yet to reach the others.
 */
export function dropControlsOfDeleted(record: GroupHistoryRecord, ownKey: string): GroupHistoryRecord {
  const { messages, controls } = record;
  const isWanted = (control: GroupControl) => {
    const author = (control.data.targetAuthor as string | undefined) ?? ownKey;
    const ids = (control.data.ids as readonly string[] | undefined) ?? [control.messageId];
    return control.kind === 'delete' || !ids.every(id => findGroupMessage(messages, { author, id })?.deleted);
  };
  const left = controls.filter(isWanted);
  return left.length === controls.length ? record : { ...record, controls: left };
}
