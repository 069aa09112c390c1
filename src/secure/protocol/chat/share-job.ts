/*
 * Takes up a stored share job again and brings it to its end. It first proves that the job belongs
 * to this engine instance, device and room, then fixes the file's draft, uploads the bytes, sends
 * the message and synchronizes. The order matters: `sendSecureChat` looks for the draft under the
 * same key when the payload describes a file, and throws without it. A job marked complete skips
 * upload and sending, but its draft is still checked and the rooms are still synchronized.
 */
import { isRecord } from '@/basics/record-checks';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { videoUploadMetadata } from '@/core/formats/attachment-limits';
import { parseSecureMedia } from '@/core/formats/secure-media';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { randomBytes } from '@/platform/random';
import { type SecureShareJob, secureSharePayload } from '@/secure/lifecycle/share/job';
import { isSameRecord } from '../journals/profile-records';
import { secureConversationId } from '../trust/chat-context';
import { leaseChats } from './chat-lease';
import { readEngineStatus } from './engine-status';
import { mediaDraftKey } from './media-draft';
import { uploadSecureFile } from './media-upload';
import { sendSecureChat } from './sending';
import { secureMessagingSession } from './session';
import { chatFailure, fenceFor, type SecureChatTarget, secureChatContext } from './target';

/** Finishes what the share sheet has begun to send into a secure chat: with the same key, for the same people. */
export async function resumeSecureShareJob(job: SecureShareJob, bytes?: Uint8Array): Promise<void> {
  const { owner, instance, checkpoint, id, file, complete } = job;
  const lease = leaseChats(owner);
  const identity = await lease.identity();
  const status = await lease.wait(readEngineStatus(owner));
  const target = targetOf(job);
  const room = secureConversationId(secureChatContext(owner, target));
  // The room is derived anew from the target and has to match both the job and its checkpoint. A
  // new engine instance, another device or a missing fence ends the job here, before a session is
  // opened.
  const isHere =
    status?.instance === instance &&
    room === job.room &&
    fenceFor(status, owner, target) !== undefined &&
    checkpoint.room === room &&
    checkpoint.device === status.device?.device;
  if (!isHere) throw new Error('Отправка сохранена для другого устройства. Откройте проверку защиты.');

  const { client, coordinator } = await lease.wait(secureMessagingSession(owner));
  if (file) {
    const media = parseSecureMedia(job.media);
    // The stored description must fit the job in all five points. If `file.bytes` is 5000 and the
    // description says 4999, nothing is stored or uploaded.
    const isTheirs =
      media.id === id &&
      media.room === room &&
      media.senderDevice === checkpoint.device &&
      media.bytes === file.bytes &&
      media.digest === file.digest;
    if (!isTheirs) throw chatFailure();
    const sealed = encryptLocal({ media, checkpoint }, identity, randomBytes);
    // What the store gives back is opened and compared, not taken for what was just sealed. A
    // draft kept under this key for another file or checkpoint stops the job instead of being
    // replaced.
    const draft = decryptLocal(await attachmentBlobs.getOrSet(mediaDraftKey(owner, room, id), sealed), identity);
    if (!isRecord(draft) || !isSameRecord(draft, { media, checkpoint })) throw chatFailure();
    if (!complete) {
      // Bytes are needed just for an upload that is still due; a complete job may come without
      // them.
      if (!bytes) throw new Error('Сохранённый файл ещё недоступен.');
      await uploadSecureFile(client, identity, id, bytes, checkpoint, checkpoint, videoUploadMetadata(file.kind));
    }
  }
  // The checkpoint keeps the message to the people for whom the file was sealed, and `true` asks
  // for a notification.
  if (!complete) await sendSecureChat(owner, target, id, secureSharePayload(job), true, checkpoint);
  await lease.wait(coordinator.synchronize());
}

function targetOf({ target }: SecureShareJob): SecureChatTarget {
  if (target.kind === 'group') return { kind: 'group', groupId: target.id };
  // The stored epoch leads back to the room of that pairing. Without one, `secureChatContext`
  // takes the current pairing, and the room check above decides whether it is still the same.
  return { kind: 'peer', peer: target.id, ...(target.epoch !== undefined && { epoch: target.epoch }) };
}
