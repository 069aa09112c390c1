import { mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { deleteGroupMessage } from '@/model/messages/groups/group-messages';
import type { NamedMessage } from '../../open-chat';
import type { GroupCore } from '../conversation/group-core';
import { eraseLeftovers } from './leftovers';
import { matchingMessages } from './selected-messages';

/** Makes tombstones of the messages, and takes their files along. */
export function deleteLocal(chat: GroupCore, selection: readonly NamedMessage[]): Promise<void> {
  return chat.serial(async () => {
    const tombstones = matchingMessages(chat, selection)
      .filter(({ deleted }) => !deleted)
      .map(message => deleteGroupMessage(message));
    if (tombstones.length) {
      await chat.change(record => ({ ...record, messages: mergeGroupMessages(record.messages, tombstones) }));
    }
    await eraseLeftovers(chat);
  });
}
