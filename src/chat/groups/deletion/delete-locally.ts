/*
 * Turns the selected messages into tombstones on this device and has their leftovers erased, all
 * within one `chat.serial` run. The tombstones and the notes of what the server has still to be
 * told go into the record in a single change, so neither is stored without the other.
 */
import { mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { deleteGroupMessage } from '@/model/messages/groups/group-messages';
import type { NamedMessage } from '../../open-chat';
import type { GroupCore } from '../conversation/group-core';
import type { Leftover } from '../conversation/history-record';
import { eraseLeftovers } from './leftovers';
import { isUnanswered, selectedMessages } from './selected-messages';

export type DeletionScope = 'me' | 'all';

/** Makes tombstones of the messages, and takes their files along. */
export function deleteLocal(
  chat: GroupCore,
  selection: readonly NamedMessage[],
  scope: DeletionScope = 'me',
): Promise<void> {
  return chat.serial(async () => {
    const selected = selectedMessages(chat, selection);
    const tombstones = selected.map(message => deleteGroupMessage(message));
    const untold = scope === 'all' ? selected.filter(isUnanswered) : [];
    const noted = untold.map(({ author, id }): Leftover => ({ author, id, isForAll: true }));
    if (tombstones.length) {
      await chat.change(record => ({
        ...record,
        messages: mergeGroupMessages(record.messages, tombstones),
        leftovers: [...(record.leftovers ?? []), ...noted],
      }));
    }
    // Comes after the change is stored and runs even if the selection matched nothing, so
    // leftovers noted earlier get their turn too.
    await eraseLeftovers(chat);
  });
}
