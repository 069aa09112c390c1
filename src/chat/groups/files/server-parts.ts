import type { Called } from '@/basics/class-operations';
import { isRecord } from '@/basics/record-checks';
import { sameKeys } from '@/core/crypto/identity';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { allSettledOrFirstFailure } from '@/core/formats/part-pipelines';
import type { StoredFilePart } from '@/core/storage/media/media-records';
import type { GroupMessage } from '@/model/messages/message-records';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { GroupConversation } from '../conversation/group-conversation';
import { isArchivePartOf } from '../upload/archive-part';

export const serverPartsOperations = {
  async fetchArchivePart(
    this: GroupConversation,
    message: GroupMessage,
    index: number,
    signal?: AbortSignal,
  ): Promise<SealedBox> {
    const query = new URLSearchParams({ ...placeOf(this, message), part: String(index) });
    const path = `/api/groups/history/files/part?${query}`;
    return (await this.hub.api.groupRequest(path, undefined, signal)) as SealedBox;
  },

  /** In the order asked. */
  async fetchArchiveParts(
    this: GroupConversation,
    message: GroupMessage,
    indexes: readonly number[],
    signal?: AbortSignal,
  ): Promise<SealedBox[]> {
    const { hub } = this;
    if (indexes.length > 1 && hub.groupFileReadBatch) {
      try {
        return await fetchTogether(this, message, indexes, signal);
      } catch (failure) {
        if (!isUnsupported(failure)) throw failure;
        hub.groupFileReadBatch = false;
      }
    }
    return allSettledOrFirstFailure(indexes.map(index => this.fetchArchivePart(message, index, signal)));
  },

  async openArchivePart(
    this: GroupConversation,
    message: GroupMessage,
    index: number,
    sealed: SealedBox,
    signal?: AbortSignal,
  ): Promise<StoredFilePart> {
    const { hub, mediaIdentity } = this;
    const { payloadKey = '', wireId } = message.remote ?? {};
    const part = await hub.storage.payloadOpen(sealed, payloadKey, signal);
    this.checkMediaCancelled(signal);
    this.assertMessageAvailable(message);
    if (!sameKeys(hub.identity, mediaIdentity)) throw new Error('Профиль изменился. Откройте файл заново.');
    if (!isArchivePartOf(this, wireId, part) || part.index !== index) {
      throw new Error('Фрагмент относится к другому файлу.');
    }
    return { index, base64: part.base64 as string };
  },
};

/** How the server names the file of a message. */
export function placeOf({ summary, epoch }: Called<GroupConversation, 'summary' | 'epoch'>, { remote }: GroupMessage) {
  return { groupId: summary.id, epoch, sender: remote!.sender, id: remote!.wireId };
}

async function fetchTogether(
  chat: GroupConversation,
  message: GroupMessage,
  indexes: readonly number[],
  signal: AbortSignal | undefined,
): Promise<SealedBox[]> {
  const { groupId, epoch, sender, id } = placeOf(chat, message);
  const boxes: unknown = await chat.hub.api.groupFileParts(groupId, epoch, sender, id, indexes, signal);
  const isAsked =
    Array.isArray(boxes) &&
    boxes.length === indexes.length &&
    boxes.every((box: unknown, place) => isRecord(box) && box.part === indexes[place]);
  if (!isAsked) throw new Error('Фрагменты относятся к другому файлу.');
  return (boxes as SealedBox[]).map(({ nonce, ciphertext }) => ({ nonce, ciphertext }));
}

function isUnsupported(failure: unknown): boolean {
  return (
    failure instanceof ServerRequestError &&
    failure.status === 406 &&
    failure.message === 'FILE_PART_READ_BATCH_UNSUPPORTED'
  );
}
