/*
 * Drives one receive from the sealed header to a verified local file. The header is opened and
 * checked first, then stored segments are restored, and then a loop looks at the server, fetches
 * what is missing and waits when there is nothing new. Once the server's status is final and no
 * segment is missing, the result is verified. The steps share the engine's handle, the outcome and
 * one signal, and the closing block uses them to release the handle and end the timing however the
 * receive went.
 */
import { followWithin, throwIfAborted } from '@/basics/abort';
import { pause } from '@/basics/pause';
import { isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import { type MediaV2StatusReply, parseMediaV2OkResponse } from '@/net/api/frames/media-v2-records';
import { type FinalStatus, streamSegments } from './download-stream';
import { MediaV2ReceiveWaiting, TRANSFER_CANCELLED, transferCancelled } from './failures';
import { MEDIA_V2_DEFAULT_RECEIVE_TIMEOUT_MS } from './limits';
import type { MediaV2ReceiveOptions, MediaV2ReceiveResult } from './receive-options';
import { receiveRequest } from './receive-request';
import { createReception, QUICK_REQUEST_MS, type Reception } from './reception';
import {
  checkpointMatches,
  isFinalOf,
  isHeaderBox,
  isReference,
  type MediaV2OpenManifest,
  parseMediaV2ConversationCheckpoint,
  parseMediaV2FinalManifest,
  parseMediaV2OpenManifest,
} from './records';
import { readSegments } from './segment-reads';

const LONGEST_POLL_MS = 1000;

/**
 * Receives a video, also while it is still being sent. Whatever ends it, what is stored stays, and the next attempt goes on from
 * there.
 */
export async function receiveMediaV2(options: MediaV2ReceiveOptions): Promise<MediaV2ReceiveResult> {
  const { sender, recipient, id, box, engine, transport, timing, pollMs } = options;
  const isAddressed = isIdentifier(sender, 64) && isIdentifier(recipient, 64) && sender !== recipient;
  if (!isAddressed || !isIdentifier(id, 32) || !isHeaderBox(box)) throw new Error('Неверная карточка видео.');
  const checkpoint = parseMediaV2ConversationCheckpoint(options.checkpoint);
  const timeoutMs = options.timeoutMs ?? MEDIA_V2_DEFAULT_RECEIVE_TIMEOUT_MS;
  if (!isIntegerWithin(timeoutMs, 1) || (pollMs !== undefined && !isIntegerWithin(pollMs, 1, 60_000))) {
    throw new Error('Неверная политика ожидания потокового видео.');
  }

  const own = followWithin(timeoutMs, options.signal);
  const { signal } = own.controller;
  const address = { sender, recipient, id, checkpoint, signal };
  let handle: string | undefined;
  // Stays `error` unless waiting or verifying sets it. The cast keeps the type wide: the
  // assignments happen in inner functions, which TypeScript doesn't follow, so it would take the
  // value to be `error` for good.
  let outcome = 'error' as 'error' | 'waiting' | 'ok';
  let reception: Reception | undefined;
  let endFirstWait: (() => void) | undefined;

  // Looks at the signal on both sides, since a cancel can come while the caller's check is
  // running.
  async function assertCurrent(): Promise<void> {
    throwIfAborted(signal, TRANSFER_CANCELLED);
    await options.assertCurrent(checkpoint);
    throwIfAborted(signal, TRANSFER_CANCELLED);
  }

  async function open(): Promise<MediaV2OpenManifest> {
    await assertCurrent();
    const end = timing?.span('authenticate');
    const opened = await receiveRequest(signal, QUICK_REQUEST_MS, async within => {
      const late = await engine.open({ id, box, signal: within });
      // The request may have timed out or been cancelled while the engine was still opening.
      // Nobody takes the handle then, so it is released here; otherwise it would stay held.
      if (!within.aborted) return late;
      await engine.release(late.handle, true).catch(() => {});
      throw transferCancelled();
    }).finally(() => end?.());
    if (!isReference(opened.handle)) throw new Error('Неверная защита видео.');
    // Kept before the manifest is checked, so that a header refused below still has its handle
    // released at the end.
    handle = opened.handle;
    await assertCurrent();
    const manifest = parseMediaV2OpenManifest(opened.manifest);
    const isOfThisChat =
      manifest.id === id &&
      manifest.sender === sender &&
      manifest.recipient === recipient &&
      checkpointMatches(manifest.checkpoint, checkpoint);
    if (!isOfThisChat) throw new Error('Карточка относится к другой беседе.');
    // Awaited before the header is acknowledged: if the caller's hook fails, the server is not
    // told that the header arrived.
    await options.onOpen?.(manifest);
    await assertCurrent();
    await receiveRequest(signal, QUICK_REQUEST_MS, async within =>
      parseMediaV2OkResponse(await transport.acknowledgeHeader({ ...address, signal: within })),
    );
    await assertCurrent();
    return manifest;
  }

  /** Looks at the server once, and fetches what is there. Gives the last status once the video is whole. */
  async function advance(video: Reception): Promise<FinalStatus | undefined> {
    await assertCurrent();
    // The index of the last segment without a gap before it: 4 when 0 to 4 are there, and -1 when
    // there are none.
    let status = await video.readStatus(video.contiguous - 1);
    await assertCurrent();
    const isEmpty = status.state === 'open' && status.segmentCount === 0 && video.clearBytes === 0;
    video.report(isEmpty ? 'awaiting' : 'receiving');
    if (engine.snapshot && !video.isPlayable) await video.publishPlayable();

    let missing = video.missing(status);
    if (missing.length > 0) {
      endFirstWait?.();
      endFirstWait = undefined;
    } else if (endFirstWait && status.state === 'open') {
      timing?.sample(status.segmentCount > 0 ? 'first-status-gap' : 'first-status-empty', 0);
    }

    // Streaming needs stored segments without a gap. With 0, 1 and 3 there are three segments but
    // only two contiguous ones, so the rest comes in batches.
    const canStream = video.streamsLeft > 0 && video.segments === video.contiguous;
    if (status.state === 'final' && canStream && video.contiguous < status.actualSegments) {
      // A stream that gave up early ends this pass, and the next one looks at the server again.
      // Otherwise what is missing is worked out anew, because the stream has stored segments
      // since.
      if (!(await streamSegments(video, status)) && video.contiguous < status.actualSegments) return undefined;
      missing = video.missing(status);
    }
    if (missing.length > 0) status = await readSegments(video, status, missing);
    if (status.state === 'final' && video.contiguous === status.actualSegments) return status;
    // Waits only when there was nothing to fetch. After a fetch the next look follows at once, as
    // more may have come meanwhile.
    if (missing.length === 0) await waitForMore(video, status);
    return undefined;
  }

  async function waitForMore(video: Reception, status: MediaV2StatusReply): Promise<void> {
    const { openIdleMs, firstDataIdleMs = openIdleMs } = options;
    // Without a limit of its own, the wait for the first data uses the general one. With neither,
    // only the time limit of the whole receive or a cancel ends the waiting.
    const idleLimit = video.clearBytes === 0 ? firstDataIdleMs : openIdleMs;
    if (status.state === 'open' && idleLimit !== undefined && Date.now() - video.lastProgress >= idleLimit) {
      outcome = 'waiting';
      throw new MediaV2ReceiveWaiting(status.segmentCount);
    }
    await pause(video.pollMs, signal, TRANSFER_CANCELLED);
    // Doubles up to the limit: 300 becomes 600, then 1000. A longer first wait drops to 1000 after
    // one round.
    video.pollMs = Math.min(2 * video.pollMs, LONGEST_POLL_MS);
  }

  async function verify(
    video: Reception,
    manifest: MediaV2OpenManifest,
    status: FinalStatus,
  ): Promise<MediaV2ReceiveResult> {
    video.report('verifying');
    const final = parseMediaV2FinalManifest(await engine.openFinal(handle!, status.final, signal));
    await assertCurrent();
    // Three accounts must agree: the opened final manifest, the server's status, and what was
    // counted here while receiving.
    const isWhatArrived =
      final.actualBytes === status.actualBytes &&
      final.actualBytes === video.clearBytes &&
      final.actualSegments === status.actualSegments &&
      final.actualSegments === video.contiguous;
    if (!isFinalOf(final, manifest) || !isWhatArrived) throw new Error('Итог не совпадает с полученным видео.');
    const end = timing?.span('finalize');
    const result = await engine.finalize(handle!, final, signal).finally(() => end?.());
    await assertCurrent();
    if (!isReference(result?.localUri) || result.actualBytes !== final.actualBytes || result.digest !== final.digest) {
      throw new Error('Проверка видео не прошла.');
    }
    // Set only after the file has passed its checks, because it decides how the handle is
    // released.
    outcome = 'ok';
    video.report('ready');
    return { ...result, manifest: final, acknowledge: createAcknowledge() };
  }

  function createAcknowledge(): MediaV2ReceiveResult['acknowledge'] {
    let acknowledged: Promise<void> | undefined;
    const confirm = async (within: AbortSignal) => {
      const check = async () => {
        throwIfAborted(within, TRANSFER_CANCELLED);
        await options.assertCurrent(checkpoint);
        throwIfAborted(within, TRANSFER_CANCELLED);
      };
      await check();
      // The signal in `address` belongs to the receive, which is over by the time this is called,
      // so the one given here replaces it.
      parseMediaV2OkResponse(await transport.acknowledge({ ...address, signal: within }));
      await check();
    };
    return (within = options.signal) => {
      // Calls made while a request runs share it, along with the signal of the first. A failure
      // clears the promise, so that the next call tries again, while a success is kept.
      acknowledged ??= confirm(within).catch((error: unknown) => {
        acknowledged = undefined;
        throw error;
      });
      return acknowledged;
    };
  }

  try {
    const manifest = await open();
    reception = createReception(options, address, handle!, manifest, assertCurrent);
    await reception.restore();
    endFirstWait = timing?.span('first-fragment-wait');
    for (;;) {
      const status = await advance(reception);
      // The `await` matters: without it the closing block would release the handle while the
      // verification still uses it, and its errors would pass by the `catch`.
      if (status) return await verify(reception, manifest, status);
    }
  } catch (error) {
    // Once the signal is raised, whatever error came of it is reported as a cancel.
    throw signal.aborted ? transferCancelled() : error;
  } finally {
    endFirstWait?.();
    // Read before the release is awaited, so that a cancel during the clean-up doesn't change the
    // recorded outcome.
    const isCancelled = signal.aborted;
    if (handle !== undefined) await engine.release(handle, outcome !== 'ok').catch(() => {});
    own.close();
    timing?.finish(isCancelled ? 'cancelled' : outcome, reception?.clearBytes ?? 0);
  }
}
