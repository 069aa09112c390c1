import { sameKeys } from '@/core/crypto/identity';
import type { PreparedMediaContext } from '@/core/storage/media/prepared-media';
import type { MediaMessageRef } from '@/core/storage/media/prepared-media-identity';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import type { GroupMessage } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { assertMessageAvailable, resolveMessage } from './file-checks';

export const CONTENT_CHANGED = 'Содержимое сообщения изменилось. Откройте файл заново.';

/** In whose name the file of a message is read. Fails for a message that isn't the stored one. */
export async function verifiedMediaContext(chat: GroupCore, message: GroupMessage): Promise<PreparedMediaContext> {
  const { hub, summary, epoch } = chat;
  const held = resolveMessage(chat, message);
  const begun = contentOf(held);
  const given = {
    attachment: message.attachment ?? held.attachment,
    voice: message.voice ?? held.voice,
    remote: message.remote ?? held.remote,
    senderEpoch: message.senderEpoch ?? held.senderEpoch,
  };
  if (contentOf({ ...held, ...given }) !== begun) throw new Error(CONTENT_CHANGED);
  const identity = { ...chat.mediaIdentity };
  const assertAvailable = async () => {
    chat.assertOpen();
    const current = findGroupMessage(chat.messages, held);
    if (!current) throw new Error('Сообщение удалено.');
    assertMessageAvailable(chat, current);
    if (!sameKeys(hub.identity, identity)) throw new Error('Профиль изменился. Откройте файл заново.');
    // An own message that has reached the server meanwhile is still the same.
    if (contentOf(held.remote ? current : { ...current, remote: undefined }) !== begun)
      throw new Error(CONTENT_CHANGED);
  };
  await assertAvailable();
  const { author, senderEpoch, remote } = held;
  const revisionAt = (place: unknown) => JSON.stringify([epoch, author, senderEpoch, place]);
  // The file of an own message is there before the server has it.
  const firstRevision = revisionAt(null);
  const revision = remote ? revisionAt([remote.format, remote.wireId, remote.revision]) : firstRevision;
  return hub.storage.guardPreparedMediaContext(
    { identity, scope: `group:${summary.id}`, revision, firstRevision, assertAvailable },
    held,
  );
}

export async function invalidatePrepared(chat: GroupCore, { id, from, author }: MediaMessageRef): Promise<void> {
  const row = author === undefined ? { id, from } : { id, from, author };
  await chat.hub.storage.invalidatePreparedMedia(chat.summary.id, row, { ...chat.mediaIdentity });
}

/** Nothing for a file that is still to be fetched. */
export async function preparedMediaContext(
  chat: GroupCore,
  message: GroupMessage,
): Promise<PreparedMediaContext | undefined> {
  return resolveMessage(chat, message).mediaDownload ? undefined : verifiedMediaContext(chat, message);
}

/** All by which a reader can tell that the file behind a message is another one. */
function contentOf({
  attachment,
  voice,
  senderEpoch,
  remote,
}: Pick<GroupMessage, 'attachment' | 'voice' | 'senderEpoch'> & {
  remote?: GroupMessage['remote'] | undefined;
}): string {
  return JSON.stringify([
    attachment
      ? [attachment.digest, attachment.mime, attachment.bytes, attachment.parts, attachment.kind, attachment.name]
      : null,
    voice ? [voice.mime, voice.duration, voice.bytes] : null,
    senderEpoch,
    remote ? [remote.format, remote.wireId, remote.payloadKey, remote.recipientEpoch] : null,
  ]);
}
