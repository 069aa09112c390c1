/*
 * Uploads the file of an own message and then sends the packet that shows it to the peer.
 * `uploadFile` hands secure chats over to `uploadSecurely`; for others it sets up the checks and
 * the trace, and `run` does the work. `run` registers the file, learns which parts the server has,
 * sends the others through `sendParts` and transmits the packet last. The check is repeated after
 * nearly every wait, since the profile, the connection or the wish to send may have changed
 * meanwhile. Sealed parts stay on the device until they are sent, so a later attempt can use them.
 */
import { isAbortError } from '@/basics/abort';
import { isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { type PeerPacket, seal } from '@/core/crypto/sealed-packets';
import { type Attachment, FILE_MAX_BYTES, parseAttachment } from '@/core/formats/attachment';
import { ENVELOPE_BUNDLE_MIME, FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { SealedFilePart } from '@/core/formats/file-part-batch';
import { writeMediaPartBatches } from '@/core/formats/part-pipelines';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { beginMediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { isSentBefore } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { assertLegacyWrite } from '@/net/api/fence/legacy-write-fence';
import { randomBytes } from '@/platform/random';
import { checkSecureChat } from '@/secure/protocol/chat/active-rule';
import { acceptedBatches, requireTaken } from '../../../media/transfer/part-exchange';
import type { ReelSendHandle } from '../../../media/transfer/send-progress';
import { guardTransfer } from '../../../media/transfer/transfer-guard';
import { withMediaTransfer } from '../../../media/transfer/transfer-slots';
import type { ChatCore } from '../../conversation/chat-core';
import { stableEnvelope } from '../../transport/stable-envelope';
import { dropSealedPart, dropSealedParts, type FileUpload, keptSealedParts, sealedPart } from './sealed-parts';
import { uploadSecurely } from './secure-upload';

/** An own message or envelope, with the file that belongs to it. */
export type UploadedItem = {
  readonly id: string;
  readonly time: number;
  readonly attachment?: Attachment;
  readonly secureCheckpoint?: SecureCheckpoint;
};

/** What the server says when a file is registered. */
type FileStart = {
  /**
   * The peer has the file already, so neither parts nor packet need to be sent.
   */
  isDelivered: boolean;
  /** Parts that it has already. */
  uploaded: ReadonlySet<unknown>;
  /**
   * Whether the peer may be told of the file before all its parts are there.
   */
  takesAnnouncements: boolean;
  batches: ReturnType<typeof acceptedBatches>;
};

/**
 * Uploads the file of an own message or envelope, then sends its packet. It goes on where an earlier attempt broke off, with
 * the same bytes. `published` is called when the peer can see the message while the rest still uploads. True when the server
 * knows that the peer has the file already.
 */
export async function uploadFile(
  chat: ChatCore,
  item: UploadedItem,
  packet: PeerPacket,
  signal?: AbortSignal,
  published?: () => void,
  progress?: ReelSendHandle,
): Promise<boolean> {
  const { identity, peer, server } = chat;
  // Asked first, so that a chat that has to be secure never gets as far as the older way of
  // sending.
  if (await checkSecureChat(identity.publicKey, chat.secureTarget, true)) {
    await uploadSecurely(chat, item, packet, signal, published, progress);
    return false;
  }
  await assertLegacyWrite(identity.publicKey, { kind: 'peer', peer });
  chat.assertSending(signal);
  if (!server) throw new Error('Сначала подключите VPS. Файл остался на устройстве.');
  const attachment = parseAttachment(item.attachment);
  const trace = beginMediaTransferTrace('send', attachment.bytes);
  const checkCurrent = guardTransfer(chat, 'Профиль изменился. Откройте файл заново.');
  // Without an argument, or with `undefined`, it looks at the signal of the whole upload. A batch
  // passes its own signal instead.
  const check = (stepSignal = signal) => {
    checkCurrent();
    chat.assertSending(stepSignal);
  };
  const upload = { chat, id: item.id, time: item.time, attachment, trace, check };
  try {
    const isDelivered = await run(upload, server, packet, signal, published, progress);
    trace.finish('ok');
    return isDelivered;
  } catch (error) {
    // Closing the chat or stopping the upload isn't a failure, so the trace calls it cancelled.
    // The error reaches the caller in either case.
    trace.finish(chat.closed || signal?.aborted || isAbortError(error) ? 'cancelled' : 'error');
    throw error;
  }
}

async function run(
  upload: FileUpload,
  server: ServerClient,
  packet: PeerPacket,
  signal: AbortSignal | undefined,
  published: (() => void) | undefined,
  progress: ReelSendHandle | undefined,
): Promise<boolean> {
  const { chat, id, attachment, check } = upload;
  const { bytes, parts, delivery } = attachment;
  // Sealing draws new random bytes at each attempt. `stableEnvelope` stands in between so that a
  // repeated start carries the same header as the first.
  const header = await stableEnvelope(chat, packet, seal(packet, chat.identity, randomBytes));
  check();
  const reply = await server
    .beginFile(chat.peer, id, bytes, parts, header, mediaKindOf(packet, attachment))
    .catch(failure => {
      // The phone that was lost began it after the backup, and may have been cut off: the server keeps what it lacks.
      if (!isSentBefore(failure)) throw failure;
      // An empty reply reads as nothing delivered, no parts present and no announcements, so every
      // part is sent.
      return {};
    });
  const { isDelivered, uploaded, takesAnnouncements, batches } = parseStart(reply);
  check();
  if (isDelivered) {
    progress?.update(bytes);
    return true;
  }

  const indexes = Array.from({ length: parts }, (_, index) => index);
  let acknowledged = 0;
  const acknowledge = (some: readonly number[]) => {
    // The last part may be shorter. A file of two and a half parts counts one, one and a half,
    // which together give exactly `bytes`.
    for (const index of some) acknowledged += Math.min(FILE_PART_BYTES, bytes - index * FILE_PART_BYTES);
    progress?.update(acknowledged);
  };
  // What an earlier attempt has brought over counts at once, so progress doesn't begin at zero
  // again.
  acknowledge(indexes.filter(index => uploaded.has(index)));
  // Comes before the missing parts are sent: the peer can then see the message while they follow.
  // The caller is told only when the server has confirmed it.
  if (published && delivery && takesAnnouncements) {
    const answer = await server.announceFile(id, signal);
    if (!isRecord(answer) || answer.announced !== true) throw wrongReply();
    check();
    published();
  }
  // The packet goes out inside the same transfer and only after `sendParts` has ended, so without
  // an announcement the peer hears of no file that is still incomplete.
  await withMediaTransfer('send', signal, async () => {
    const missing = indexes.filter(index => !uploaded.has(index));
    await sendParts(upload, server, missing, batches, signal, acknowledge);
    progress?.publishing();
    await chat.transmit(packet, signal);
  });
  check();
  return false;
}

async function sendParts(
  upload: FileUpload,
  server: ServerClient,
  missing: readonly number[],
  batches: FileStart['batches'],
  signal: AbortSignal | undefined,
  acknowledge: (parts: readonly number[]) => void,
): Promise<void> {
  // Parts that an earlier attempt sealed are used again; `sealedPart` gets them together with the
  // index that is wanted.
  const kept = await keptSealedParts(upload);
  upload.check(signal);
  const prepare = (index: number, runSignal?: AbortSignal) => sealedPart(upload, kept, index, runSignal);
  const send = async (sealed: readonly SealedFilePart[], runSignal?: AbortSignal) => {
    await post(upload, server, sealed, batches, runSignal);
    // Checked before progress is reported and parts are dropped, so an upload that was stopped
    // keeps its sealed parts for the next attempt.
    upload.check(runSignal);
    const sent = sealed.map(({ part }) => part);
    acknowledge(sent);
    // The next request needn't wait for that; `dropSealedParts` does.
    for (const index of sent) void dropSealedPart(upload, index);
  };
  // All media of a letter are one file: the largest that there are.
  const isLetter = upload.attachment.mime === ENVELOPE_BUNDLE_MIME;
  // A server that takes batches gets them through the pipeline, which prepares and sends with its
  // own signal. Otherwise each part is prepared and sent before the next one, and the check falls
  // back to the signal of the upload.
  if (batches) await writeMediaPartBatches(missing, signal, prepare, send, isLetter);
  else for (const index of missing) await send([await prepare(index)]);
  await dropSealedParts(upload);
}

async function post(
  { id, trace }: FileUpload,
  server: ServerClient,
  sealed: readonly SealedFilePart[],
  batches: FileStart['batches'],
  signal: AbortSignal | undefined,
): Promise<void> {
  // Without batches `sendParts` passes exactly one part at a time, so the first is all there is.
  if (!batches) {
    await server.putFilePart(id, sealed[0]!.part, sealed[0]!);
    return;
  }
  // The reply must confirm the parts of this batch. Otherwise this fails before they are counted
  // or their sealed copies dropped.
  requireTaken(await server.putFileParts(id, sealed, { signal, binary: batches === 'binary', trace }), sealed);
}

/** A larger file than usual needs the server's leave. */
function mediaKindOf({ type, data }: PeerPacket, attachment: Attachment): 'video' | 'envelope' | undefined {
  // Applies only above the usual limit: a bundle of exactly `FILE_MAX_BYTES` is registered without
  // a kind.
  if (type === 'social' && data.bundle && attachment.bytes > FILE_MAX_BYTES) return 'envelope';
  // Round videos, status stories and profile covers are registered like any other file.
  const isOrdinary = attachment.kind === 'video' && !attachment.roundVideo && !data.statusStory && !data.profileCover;
  return isOrdinary ? 'video' : undefined;
}

function parseStart(reply: unknown): FileStart {
  if (!isRecord(reply)) throw wrongReply();
  const { delivered, uploaded, progressiveFile } = reply;
  // Only the exact values count, so a field that is absent or of another type means no. If
  // `uploaded` isn't a list, no part is taken as present and all are sent.
  return {
    isDelivered: delivered === true,
    uploaded: new Set(Array.isArray(uploaded) ? uploaded : []),
    takesAnnouncements: progressiveFile === 1,
    batches: acceptedBatches(reply),
  };
}
