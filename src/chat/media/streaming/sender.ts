/*
 * Takes one video from producer to server: inspects it, seals a header, starts the transfer,
 * encodes and uploads side by side, and at last finalizes with the true size and digest.
 * `sendMediaV2` keeps the state in its closure; `send` and `finish` are the way forward,
 * `endUploads` and `cleanUp` the way out, which depends on how far the flags say it came.
 * `assertCurrent` is asked again between the steps, so that none goes on for a chat that has
 * changed meanwhile. Cleaning up may outlast the call, and the next send with the same producer
 * waits for it.
 */
import { followSignals, followWithin, raceAbort, throwIfAborted } from '@/basics/abort';
import { quietly } from '@/basics/quietly';
import { isIdentifier } from '@/basics/record-checks';
import { settlesWithin } from '@/basics/settles-within';
import { parseMediaV2CancelResponse, parseMediaV2StartResponse } from '@/net/api/frames/media-v2-records';
import { MediaV2TerminalProducerError, TRANSFER_CANCELLED, transferCancelled } from './failures';
import { MEDIA_V2_TERMINAL_CANCEL_TIMEOUT_MS } from './limits';
import { createProduction, type Production } from './production';
import {
  isHeaderBox,
  isReference,
  type MediaV2FinalManifest,
  type MediaV2OpenManifest,
  type MediaV2ProductionResult,
  parseMediaV2ConversationCheckpoint,
  parseMediaV2Plan,
} from './records';
import { retryMediaV2Finalize } from './retry';
import type { AssertCheckpoint, MediaV2SendOptions, MediaV2SendProgress, MediaV2SendResult } from './send-options';
import type { MediaV2Request, MediaV2StartRequest } from './transport';
import { areWithin, createUploadBatches, type UploadBatches } from './upload-batches';

/** How long a failure waits for the uploads under way, before they are left to end by themselves. */
const LAST_WAIT_MS = 1000;

/** What a failed send still does with its producer. */
const cleanups = new WeakMap<object, Promise<void>>();

/**
 * Sends a video while it is still being encoded. A send that was cancelled, or whose producer has given up, ends the transfer on
 * the server too. After any other failure the same video can be sent on under the same id.
 */
export async function sendMediaV2(options: MediaV2SendOptions): Promise<MediaV2SendResult> {
  const { sender, recipient, id, producer, crypto, transport, timing } = options;
  if (!isIdentifier(sender, 64) || !isIdentifier(recipient, 64) || sender === recipient || !isIdentifier(id, 32)) {
    throw new Error('Неверный адрес потокового видео.');
  }
  const checkpoint = parseMediaV2ConversationCheckpoint(options.checkpoint);
  // An earlier send may still be about to pause this producer, which would then hit the new
  // encoding.
  await cleanups.get(producer);
  throwIfAborted(options.signal, TRANSFER_CANCELLED);

  // A signal of its own, so that uploads can be stopped when the producer gives up, while
  // `options.signal` still tells whether the caller cancelled.
  const own = followSignals(options.signal);
  const { signal } = own.controller;
  const address = { sender, recipient, id, checkpoint, signal };
  const progress: MediaV2SendProgress = {
    phase: 'starting',
    producedSegments: 0,
    uploadedSegments: 0,
    producedBytes: 0,
    uploadedBytes: 0,
  };
  let handle: string | undefined;
  let hasOpened = false;
  let isReady = false;
  let isCancelledThere = false;
  let production: Production | undefined;
  let uploads: UploadBatches | undefined;

  async function assertCurrent(): Promise<void> {
    throwIfAborted(signal, TRANSFER_CANCELLED);
    await options.assertCurrent(checkpoint);
    throwIfAborted(signal, TRANSFER_CANCELLED);
  }

  function report(phase: MediaV2SendProgress['phase']): void {
    progress.phase = phase;
    // A copy goes out, as the counters change later. An error in the listener is dropped: a broken
    // display mustn't stop a send.
    void quietly(() => options.onProgress?.({ ...progress }));
  }

  function ready<Result extends MediaV2SendResult>(result: Result): Result {
    isReady = true;
    report('ready');
    return result;
  }

  async function published<Reply>(call: () => Promise<Reply>): Promise<Reply> {
    const end = timing?.span('publish');
    return call().finally(() => end?.());
  }

  async function send(): Promise<MediaV2SendResult> {
    await assertCurrent();
    const plan = parseMediaV2Plan(await producer.inspect(signal));
    await assertCurrent();
    const manifest: MediaV2OpenManifest = { v: 2, id, sender, recipient, kind: 'video', checkpoint, ...plan };
    const opened = await crypto.begin(manifest, signal);
    // Kept before the checks, so that `cleanUp` releases the key even when the box is refused.
    handle = opened.handle;
    const { box } = opened;
    await assertCurrent();
    if (!isReference(handle) || !isHeaderBox(box)) throw new Error('Неверная защита потокового видео.');
    await options.onOpen?.({ manifest, box });
    await assertCurrent();
    // Set before the request: if its reply is lost, the server may know the transfer all the same,
    // and a cancel has to reach it.
    hasOpened = true;

    const { sourceBytes, reservedBytes, maxSegments } = plan;
    const start: MediaV2StartRequest = { ...address, sourceBytes, reservedBytes, maxSegments, box };
    const reply = await published(async () => parseMediaV2StartResponse(await transport.start(start)));
    await assertCurrent();
    if (!areWithin(reply, maxSegments)) throw new Error('Неверное возобновление видео.');
    await options.onPublished?.();
    if (reply.delivered) return ready({ delivered: true });
    if (reply.state === 'final') return ready({ delivered: false, remoteFinal: true });

    uploads = createUploadBatches({
      options,
      start,
      uploaded: reply.uploaded,
      assertCurrent,
      onAcknowledged({ clearBytes }) {
        progress.uploadedSegments++;
        progress.uploadedBytes += clearBytes;
        report('uploading');
      },
    });
    production = createProduction(producer.produce({ transferId: id, cryptoHandle: handle, signal }), {
      plan,
      signal,
      timing,
      onSegment({ clearBytes }) {
        progress.producedSegments++;
        progress.producedBytes += clearBytes;
        report('producing');
      },
    });
    report('producing');
    const result = await production.run(uploads);
    await uploads.finish();
    return finish(start, manifest, result);
  }

  async function finish(
    start: MediaV2StartRequest,
    manifest: MediaV2OpenManifest,
    { actualBytes, actualSegments, digest }: MediaV2ProductionResult,
  ): Promise<MediaV2SendResult> {
    // The reserve gives way to what was really made: a plan for up to 300 segments that ended with
    // 12 is sealed with `actualSegments` 12.
    const { reservedBytes: _reserved, maxSegments: _most, ...facts } = manifest;
    const final: MediaV2FinalManifest = { ...facts, actualBytes, actualSegments, digest };
    report('finalizing');
    await assertCurrent();
    const box = await crypto.finish(handle!, final, signal);
    await assertCurrent();
    if (!isHeaderBox(box)) throw new Error('Неверная защита итога видео.');
    await options.onFinalPrepared?.({ manifest: final, box });
    await assertCurrent();
    const end = { ...address, actualBytes, actualSegments, box };
    const isDelivered = await finalize(options, start, () => published(() => transport.finalize(end)));
    await assertCurrent();
    await options.onFinalized?.(final);
    await assertCurrent();
    return ready(isDelivered ? { delivered: true } : { delivered: false, actualBytes, actualSegments, digest });
  }

  async function cancelThere(): Promise<void> {
    await cancelTransfer(options, address);
    // Stays false when the server couldn't be told. After a producer's failure the producer is
    // then only paused and the key kept.
    isCancelledThere = true;
  }

  // Has three ways out. A ready send releases the producer if it was used; one that ended for good
  // pauses and cancels it; after another failure it is only paused, so that the video can be sent
  // on. The last alone passes true to `crypto.release`, which stands for keeping the key.
  async function cleanUp(): Promise<void> {
    const isCancelled = options.signal.aborted;
    if (isReady) {
      if (production) await quietly(() => producer.release?.(id));
    } else {
      // A step under way ends only once the producer has stopped.
      const ended = quietly(() => production?.end());
      await quietly(() => producer.pause?.(id));
      if (isCancelled || isCancelledThere) await quietly(() => producer.cancel?.(id));
      await settlesWithin(ended, LAST_WAIT_MS);
    }
    if (handle !== undefined)
      await quietly(() => crypto.release(handle!, !isReady && !isCancelled && !isCancelledThere));
    own.close();
  }

  /** Uploads that still run need the producer's segments and the key. */
  async function endUploads(): Promise<void> {
    // If uploads outlast the wait, the caller gets its error now, and the cleaning follows once
    // they have settled.
    if (!uploads?.isBusy) return cleanUp();
    const settled = uploads.settled();
    if (await settlesWithin(settled, LAST_WAIT_MS)) return cleanUp();
    const cleanup = settled.then(cleanUp).finally(() => {
      if (cleanups.get(producer) === cleanup) cleanups.delete(producer);
    });
    cleanups.set(producer, cleanup);
  }

  try {
    return await send();
  } catch (error) {
    const isTerminal = error instanceof MediaV2TerminalProducerError;
    // Uploads of a transfer that is over are stopped at once. After a failure that allows another
    // attempt they may still finish.
    if (uploads?.isBusy && (isTerminal || options.signal.aborted)) own.controller.abort();
    // A failed cancel is swallowed, so the caller hears of the first error and not of this one.
    if (hasOpened && (isTerminal || options.signal.aborted)) await quietly(cancelThere);
    throw options.signal.aborted ? transferCancelled() : error;
  } finally {
    timing?.finish(isReady ? 'ok' : signal.aborted ? 'cancelled' : 'error', progress.uploadedBytes);
    await endUploads();
  }
}

/** Whether the recipient has the video already: then the server has forgotten it, and can't confirm that it is whole. */
async function finalize(
  { transport }: MediaV2SendOptions,
  start: MediaV2StartRequest,
  call: () => Promise<unknown>,
): Promise<boolean> {
  const { signal } = start;
  try {
    await retryMediaV2Finalize(call, signal);
    return false;
  } catch (failure) {
    throwIfAborted(signal, TRANSFER_CANCELLED);
    // The reply to a finalize can be lost after the server has acted. The same start request is
    // repeated as a question: `delivered` gives true, `final` gives false, and anything else, a
    // failed question too, throws the first failure.
    const reply = await transport
      .start(start)
      .then(parseMediaV2StartResponse)
      .catch(() => undefined);
    if (reply?.delivered) return true;
    if (reply?.state === 'final') return false;
    throw failure;
  }
}

/** Ends the transfer on the server. */
async function cancelTransfer(options: MediaV2SendOptions, address: MediaV2Request): Promise<void> {
  const { checkpoint } = address;
  // Not the `assertCurrent` within `sendMediaV2`: that one throws once the signal is aborted, as
  // it is after a cancel.
  const assertOpen: AssertCheckpoint = options.assertCancelCurrent ?? options.assertCurrent;
  await assertOpen(checkpoint);
  await options.onTerminalCancelIntent?.();
  await assertOpen(checkpoint);
  // The transfer's own signal may be aborted already and would end this request too, so it gets a
  // fresh one with a time limit.
  const limited = followWithin(MEDIA_V2_TERMINAL_CANCEL_TIMEOUT_MS);
  try {
    const cancelling = options.transport.cancel({ ...address, signal: limited.controller.signal });
    // Raced as well, so that a transport that never answers can't hold the send beyond the limit.
    parseMediaV2CancelResponse(await raceAbort(cancelling, limited.controller.signal, TRANSFER_CANCELLED));
  } finally {
    limited.close();
  }
  await assertOpen(checkpoint);
  await options.onTerminalCancelled?.();
}
