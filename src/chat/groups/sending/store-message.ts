import type { GroupMessage } from '@/model/messages/message-records';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { GroupCore } from '../conversation/group-core';
import type { BegunFiles } from './begun-files';
import { mediaPrefix } from './blob-space';
import { findOwnMessage } from './waiting-messages';

/** Stores the files of a message before the history has it. `check` fails once the message is not to be sent any more. */
export type PrepareGroupMedia = (message: GroupMessage, check: () => void) => Promise<void>;

/** The files first: a message that is in the history has all that belongs to it. `stored` is called as soon as it is there. */
export async function storeMessage(
  chat: GroupCore,
  begunFiles: BegunFiles,
  message: GroupMessage,
  check: () => void,
  stored: () => void,
  prepareMedia: PrepareGroupMedia | undefined,
): Promise<void> {
  const { hub, publicKey, secureTarget } = chat;
  const secureCheckpoint = await prepareSecureChat(publicKey, secureTarget);
  if (secureCheckpoint) await hub.assertSecureAudience(chat.summary, secureCheckpoint);
  check();
  const record = secureCheckpoint ? { ...message, secureCheckpoint } : message;
  const prefix = mediaPrefix(chat, record);
  let isStored = false;
  const commit = () =>
    chat.serial(async () => {
      check();
      const committed = () => {
        isStored = true;
        stored();
      };
      if (findOwnMessage(chat, record.id)) committed();
      else await chat.commit([record], [], committed, true);
    });
  if (!prepareMedia) return commit();
  await begunFiles.during(record.id, async () => {
    try {
      await prepareMedia(record, check);
      check();
      await commit();
    } catch (failure) {
      if (!isStored) await hub.storage.blobRemovePrefix(prefix).catch(() => {});
      throw failure;
    }
  });
}
