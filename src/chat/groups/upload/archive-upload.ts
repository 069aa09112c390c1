/*
 * Sends the file or recording of one group message to the server as sealed parts that all
 * recipients share. A start request tells which parts the server holds already; the others are
 * fetched as sealed boxes, posted in the form the reply allows, and counted towards the progress
 * once they are accepted. One ArchiveUpload record carries the chat, the wire, the checks and the
 * trace through these steps. The checks are repeated around the waits, since the right to send may
 * end during any of them.
 */
import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { parseAttachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES, videoUploadMetadata } from '@/core/formats/attachment-limits';
import type { SealedFilePart } from '@/core/formats/file-part-batch';
import { writeMediaPartBatches } from '@/core/formats/part-pipelines';
import { beginMediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import type { GroupWire } from '@/model/messages/groups/group-wire';
import type { GroupMessage } from '@/model/messages/message-records';
import { statusOf } from '@/net/api/client/request-errors';
import { acceptedBatches, requireTaken } from '../../media/transfer/part-exchange';
import type { ReelSendHandle } from '../../media/transfer/send-progress';
import { withMediaTransfer } from '../../media/transfer/transfer-slots';
import type { SendingChat } from '../sending/sending-chat';
import { submit } from '../sending/submit';
import { isWaitingWire } from '../sending/waiting-wires';
import { assertLegacyWritable } from '../sending/wire';
import { type ArchiveUpload, sealedArchivePart, sourceOfParts } from './sealed-archive-parts';

/** Once for all recipients. It goes on where an earlier attempt broke off, with the same bytes. */
export async function uploadArchive(
  chat: SendingChat,
  wire: GroupWire,
  message: GroupMessage,
  signal: AbortSignal,
  release: () => void,
  progress: ReelSendHandle | undefined,
): Promise<void> {
  // Both refusals here and the one for a missing key come before the trace begins, so they leave
  // no open trace behind.
  await assertLegacyWritable(chat);
  chat.assertSending(signal);
  const { file, payloadKey } = wire;
  if (!file || !payloadKey) throw new Error('Отсутствует ключ группового файла.');
  const trace = beginMediaTransferTrace('send', file.bytes);
  // A call without a signal, or with undefined, tests the signal of the whole upload. A signal
  // that is passed in takes its place for that call.
  const check = (stepSignal = signal) => {
    chat.assertSending(stepSignal);
    chat.assertMediaProfile();
  };
  // The guard is filled by sourceOfParts and the set by sealedArchivePart. Both start empty with
  // each attempt, so nothing of an earlier one carries over.
  const upload: ArchiveUpload = { chat, wire, file, message, trace, check, guard: {}, repaired: new Set() };
  try {
    await run(upload, signal, release, progress);
    trace.finish('ok');
  } catch (failure) {
    // An abort can surface as many kinds of error, so the signal decides between the two outcomes
    // and not the failure itself.
    trace.finish(signal.aborted ? 'cancelled' : 'error');
    throw failure;
  }
}

async function run(
  upload: ArchiveUpload,
  signal: AbortSignal,
  release: () => void,
  progress: ReelSendHandle | undefined,
): Promise<void> {
  const { chat, wire, message, file, check } = upload;
  const { attachment } = message;
  const reply = await start(upload, signal);
  check();
  // A part can be named by the start reply and again after a post; the set makes its bytes count
  // once.
  const counted = new Set<unknown>();
  let acknowledged = 0;
  const acknowledge = (parts: readonly unknown[]) => {
    // The loop goes over the file's own indexes and not over the list it is given. Duplicates,
    // numbers out of range and entries of another type in a server's reply therefore add nothing.
    for (let index = 0; index < file.parts; index++) {
      if (counted.has(index) || !parts.includes(index)) continue;
      counted.add(index);
      // The last part may be shorter: for a file of two full parts and 1000 bytes, index 2 adds
      // 1000.
      acknowledged += Math.min(FILE_PART_BYTES, file.bytes - index * FILE_PART_BYTES);
    }
    progress?.update(acknowledged);
  };
  const uploaded = Array.isArray(reply.uploaded) ? reply.uploaded : [];
  acknowledge(uploaded);
  // The server has the whole file, so the progress goes to the full size even when the list of
  // parts was empty.
  if (reply.committed === true) {
    progress?.update(file.bytes);
    return;
  }

  // The early message needs the wish of the attachment, the hub's setting and the server's offer
  // together. The release and the flush come after it, so that the next message can start while
  // these parts still travel.
  if (attachment?.delivery && chat.hub.progressiveFiles && reply.progressiveFiles === 1) {
    // The others see the message now, and fetch what is there of its file.
    await submit(chat, wire, attachment, signal, true);
    check();
    release();
    chat.outbox.flushOutbox();
  }
  await withMediaTransfer('send', signal, async () => {
    // With three parts of which the server has 0, this gives 1 and 2. Without a usable list in the
    // reply it gives all three.
    const missing = Array.from({ length: file.parts }, (_, index) => index).filter(index => !uploaded.includes(index));
    await sendParts(upload, reply, missing, signal, acknowledge);
  });
}

/**
 * A recording has no attachment, so the media fields are undefined then, and spreading undefined
 * adds nothing to the body.
 */
async function start({ chat, wire, file, message }: ArchiveUpload, signal?: AbortSignal): Promise<UnknownRecord> {
  const attachment = message.attachment && parseAttachment(message.attachment);
  // A larger file than usual needs the server's leave.
  const media = attachment && videoUploadMetadata(attachment.kind, attachment.roundVideo);
  const { id, revision } = wire;
  const body = { groupId: chat.summary.id, revision, id, ...file, ...media };
  const reply = await chat.hub.api.groupRequest('/api/groups/history/files/start', body, signal);
  // A reply that is no record counts as an empty one: no part is taken as uploaded, and the clear
  // bytes in memory are not used either.
  return isRecord(reply) ? reply : {};
}

async function sendParts(
  upload: ArchiveUpload,
  reply: UnknownRecord,
  missing: readonly number[],
  signal: AbortSignal | undefined,
  acknowledge: (parts: readonly number[]) => void,
): Promise<void> {
  const { chat, message, check } = upload;
  const batches = acceptedBatches(reply);
  const source = await sourceOfParts(upload, reply, signal);
  const prepare = (index: number, runSignal?: AbortSignal) => sealedArchivePart(upload, source, index, runSignal);
  // The order matters: the right to write, then the queue, then the post, with a check after each
  // wait. Parts are acknowledged last, so a batch that fails adds nothing to the progress.
  const send = async (sealed: readonly SealedFilePart[], runSignal = signal) => {
    // The client asks the fence again before it sends bytes.
    await assertLegacyWritable(chat, batches === 'binary');
    check(runSignal);
    await requireWaitingWire(upload, sealed);
    check(runSignal);
    await post(upload, batches, sealed, runSignal);
    check(runSignal);
    acknowledge(sealed.map(({ part }) => part));
  };
  // Without batches a part is prepared only after the one before it has been posted.
  if (!batches) {
    for (const index of missing) await send([await prepare(index, signal)]);
    return;
  }
  const isVideo = message.attachment?.kind === 'video';
  // Four parts at once need the byte form, a video, the server's offer and a client that can do
  // it. If one of these is absent the limit is two.
  const takesFour =
    batches === 'binary' && isVideo && reply.groupFilePartUpload4 === 1 && chat.hub.api.supportsGroupFourPartUpload;
  await writeMediaPartBatches(missing, signal, prepare, send, isVideo, takesFour ? 4 : 2);
}

/** A part that was sealed anew belongs to the wire that is still to be sent, or to nothing. */
async function requireWaitingWire({ chat, wire, repaired, check }: ArchiveUpload, sealed: readonly SealedFilePart[]) {
  // Parts that were not repaired skip the look into the queue.
  if (!sealed.some(({ part }) => repaired.has(part))) return;
  const isCurrent = await isWaitingWire(chat, wire, chat.mediaIdentity);
  // This comes before the verdict, so an upload that was stopped meanwhile fails as stopped and
  // not as a changed queue.
  check();
  if (!isCurrent) throw new Error('Очередь отправки изменилась.');
}

async function post(
  { chat, wire, trace }: ArchiveUpload,
  batches: 'json' | 'binary' | undefined,
  sealed: readonly SealedFilePart[],
  signal: AbortSignal | undefined,
): Promise<void> {
  const { api } = chat.hub;
  const file = { groupId: chat.summary.id, id: wire.id };
  const endNetwork = trace.span('network');
  try {
    if (!batches) {
      // Here sendParts passes exactly one part, so the first element is there. Only the batch
      // forms have their reply compared with what was sent.
      await api.groupRequest('/api/groups/history/files/part', { ...file, ...sealed[0]! }, signal);
    } else if (batches === 'binary') {
      requireTaken(await api.putGroupFileParts(file.groupId, file.id, sealed, { signal, trace }), sealed);
    } else {
      const body = { ...file, parts: [...sealed] };
      requireTaken(await api.groupRequest('/api/groups/history/files/parts', body, signal), sealed);
    }
  } catch (failure) {
    // The new error carries no status, so a caller can't read 409 from it. Without batches the
    // failure goes on unchanged.
    const isConflict = batches && statusOf(failure) === 409;
    // Of a part it doesn't say that the members have changed: the message keeps its wire.
    throw isConflict ? new Error((failure as Error).message || 'Неверный ответ сервера.') : failure;
  } finally {
    // The span ends for a failed request too.
    endNetwork();
  }
}
