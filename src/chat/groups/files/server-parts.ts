import { isRecord } from '@/basics/record-checks';
import { sameKeys } from '@/core/crypto/identity';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { allSettledOrFirstFailure } from '@/core/formats/part-pipelines';
import type { StoredFilePart } from '@/core/storage/media/media-records';
import type { GroupMessage } from '@/model/messages/message-records';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { GroupCore } from '../conversation/group-core';
import { isArchivePartOf } from '../upload/archive-part';
import { assertMessageAvailable, checkMediaCancelled } from './file-checks';

export async function fetchArchivePart(
  chat: GroupCore,
  message: GroupMessage,
  index: number,
  signal?: AbortSignal,
): Promise<SealedBox> {
  const query = new URLSearchParams({ ...placeOf(chat, message), part: String(index) });
  const path = `/api/groups/history/files/part?${query}`;
  return (await chat.hub.api.groupRequest(path, undefined, signal)) as SealedBox;
}

/** In the order asked. */
export async function fetchArchiveParts(
  chat: GroupCore,
  message: GroupMessage,
  indexes: readonly number[],
  signal?: AbortSignal,
): Promise<SealedBox[]> {
  const { hub } = chat;
  if (indexes.length > 1 && hub.groupFileReadBatch) {
    try {
      return await fetchTogether(chat, message, indexes, signal);
    } catch (failure) {
      if (!isUnsupported(failure)) throw failure;
      hub.groupFileReadBatch = false;
    }
  }
  return allSettledOrFirstFailure(indexes.map(index => fetchArchivePart(chat, message, index, signal)));
}

export async function openArchivePart(
  chat: GroupCore,
  message: GroupMessage,
  index: number,
  sealed: SealedBox,
  signal?: AbortSignal,
): Promise<StoredFilePart> {
  const { hub, mediaIdentity } = chat;
  const { payloadKey = '', wireId } = message.remote ?? {};
  const part = await hub.storage.payloadOpen(sealed, payloadKey, signal);
  checkMediaCancelled(signal);
  assertMessageAvailable(chat, message);
  if (!sameKeys(hub.identity, mediaIdentity)) throw new Error('Профиль изменился. Откройте файл заново.');
  if (!isArchivePartOf(chat, wireId, part) || part.index !== index) {
    throw new Error('Фрагмент относится к другому файлу.');
  }
  return { index, base64: part.base64 as string };
}

/** How the server names the file of a message. */
export function placeOf({ summary, epoch }: GroupCore, { remote }: GroupMessage) {
  return { groupId: summary.id, epoch, sender: remote!.sender, id: remote!.wireId };
}

async function fetchTogether(
  chat: GroupCore,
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
