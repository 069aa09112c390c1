/*
 * Each transfer here checks its arguments and settles its path first, then hands a check of its
 * own to `uploadChecked`, `readChecked` or `readMediaV2Download`, which come back to the client
 * for the endpoint and the headers. For an ordinary contact the check rests on the audience fixed
 * at the start of the call; for a secure chat it rests on the client's owner and the caller's
 * `authorize`. The endpoint is the client's base while service routes are off, and otherwise the
 * verified origin with its identity headers.
 */
import { isExactRecord, isIdentifier, isIntegerWithin, isTextWithin } from '@/basics/record-checks';
import { loadedIdentity } from '@/core/crypto/profile/native-profile';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { assertPairWritable, pairEpoch } from '@/core/storage/history/pair-state';
import {
  serverServiceIdentityHeaders,
  serverServiceRoutesEnabled,
  serverTransportURL,
  serverVerifiedServiceOrigin,
} from '@/net/route/server-route';
import { requireOwner } from '../../access/client-owner';
import { clientHeaders } from '../../client/client-headers';
import type { TransferOptions, UploadTrace } from '../../client/request';
import type { ServerClient } from '../../client/server-client';
import {
  MEDIA_V2_BINARY_TYPE,
  MEDIA_V2_SEGMENT_MAX_BYTES,
  type MediaV2UploadReply,
  parseMediaV2UploadResponse,
} from '../../frames/media-v2-records';
import { areSegmentIndexes } from '../../frames/segment-batch';
import { SEGMENTS, scopeEpoch } from './media-v2-audience';
import {
  type Authorize,
  type DownloadOptions,
  type MediaV2DownloadReader,
  type MediaV2Endpoint,
  type MediaV2OpaqueSegment,
  type MediaV2Reader,
  type MediaV2Uploader,
  readChecked,
  readMediaV2Download,
  throwIfStopped,
  uploadChecked,
} from './native-media-exchange';
import { checkedSecureMediaV2Path } from './secure-media-path';
import { isTransfer } from './streaming-video';

/**
 * Streamed video whose bytes stay on the native side: the caller brings the function that does the exchange, and the client says
 * where it goes and with which headers, and checks before and after that it may.
 */
export const nativeStreamingVideoOperations = {
  /** Where an upload can go right now; nothing while the server hasn't proved who it is. */
  readyMediaUploadEndpoint(this: ServerClient, signal?: AbortSignal): MediaV2Endpoint | undefined {
    // A stopped client throws instead of giving `undefined`, which `uploadChecked` would take as a
    // reason to wait for the proof.
    throwIfStopped(this, signal);
    if (!serverServiceRoutesEnabled(this.base)) return { origin: this.base, headers: {} };
    const origin = serverVerifiedServiceOrigin(this.base);
    return origin === undefined ? undefined : { origin, headers: serverServiceIdentityHeaders(this.base) };
  },

  /** Waits for the proof where there is none yet. */
  async mediaV2OpaqueEndpoint(this: ServerClient, path: string, signal?: AbortSignal): Promise<MediaV2Endpoint> {
    if (!serverServiceRoutesEnabled(this.base)) return { origin: this.base, headers: {} };
    // Only the origin is kept, as the path travels separately in the exchange. The identity
    // headers are read after the wait, not before it.
    const { origin } = new URL(await serverTransportURL(this.base + path, signal));
    return { origin, headers: serverServiceIdentityHeaders(this.base) };
  },

  /** `check` runs after the wait: much may have changed meanwhile, the proof itself included. */
  async resolveMediaUploadEndpoint(
    this: ServerClient,
    path: string,
    signal: AbortSignal | undefined,
    check: () => Promise<void>,
  ): Promise<MediaV2Endpoint> {
    const { origin } = await this.mediaV2OpaqueEndpoint(path, signal);
    await check();
    // Asked again because `check` waits too, and the proof can lapse or move meanwhile. A lapsed
    // one gives `undefined` and a moved one another origin, so both fail the comparison. The later
    // answer is returned, so its headers are the current ones.
    const ready = this.readyMediaUploadEndpoint(signal);
    if (ready?.origin !== origin) throw new Error('Direct service verification superseded');
    return ready;
  },

  mediaV2OpaqueHeaders(this: ServerClient, kind: 'upload' | 'read'): Record<string, string> {
    // An upload names the type of its own body, a read the type it wants back. Headers of the
    // endpoint are spread over these later, and a download replaces `Accept` with its own type.
    return {
      ...clientHeaders(this),
      [kind === 'upload' ? 'Content-Type' : 'Accept']: MEDIA_V2_BINARY_TYPE,
    };
  },

  async putMediaV2OpaqueSegments(
    this: ServerClient,
    peer: string,
    transferId: string,
    segments: readonly MediaV2OpaqueSegment[],
    uploader: MediaV2Uploader,
    { signal, trace }: TransferOptions = {},
  ): Promise<MediaV2UploadReply> {
    if (!isTransfer(peer, transferId) || !areOpaqueSegments(segments)) {
      throw new Error('Неверный нативный пакет сегментов видео.');
    }
    // Comes after the validation, so a refused batch leaves nothing remembered. It throws if this
    // transfer is known for another audience. The checks below keep using the audience of this
    // moment, even if `pairScope` changes during the upload.
    const audience = this.rememberMediaV2Upload(transferId, peer, scopeEpoch(this, peer));
    const check = timed(trace, 'upload-dispatch', async () => {
      throwIfStopped(this, signal);
      await this.guardMediaV2Dispatch(SEGMENTS, undefined, audience);
      // The guard waits, and the client may be closed or the signal aborted during that time.
      throwIfStopped(this, signal);
    });
    const upload = { path: SEGMENTS, transferId, segments, signal };
    // What the uploader returns is of unknown shape, so it's parsed before the caller sees it, and
    // only once the last check has passed.
    return parseMediaV2UploadResponse(await uploadChecked(this, upload, uploader, check));
  },

  /** The same for a secure chat, at a path of its relay. The reply is the uploader's, unread. */
  async putSecureMediaV2OpaqueSegments(
    this: ServerClient,
    path: string,
    transferId: string,
    segments: readonly MediaV2OpaqueSegment[],
    uploader: MediaV2Uploader,
    authorize: Authorize,
    { signal, trace }: TransferOptions = {},
  ): Promise<unknown> {
    if (!isIdentifier(transferId, 32) || !areOpaqueSegments(segments)) {
      throw new Error('Неверный нативный пакет защищённого видео.');
    }
    const checkedPath = checkedSecureMediaV2Path(path, transferId, { kind: 'upload' });
    // Each run of the check is a span of its own, so one upload leaves at least two when it
    // succeeds.
    const check = timed(trace, 'upload-dispatch', secureCheck(this, authorize, signal));
    return uploadChecked(this, { path: checkedPath, transferId, segments, signal }, uploader, check);
  },

  /** The reader's own result. `discard` gets one that may no longer be used. */
  async mediaV2OpaqueSegments<Batch>(
    this: ServerClient,
    peer: string,
    id: string,
    indices: readonly number[],
    reader: MediaV2Reader<Batch>,
    discard: (batch: Batch) => unknown,
    { signal, trace }: TransferOptions = {},
  ): Promise<Batch> {
    if (!isTransfer(peer, id) || !areSegmentIndexes(indices)) throw new Error('Неверные фрагменты видео.');
    const epoch = scopeEpoch(this, peer);
    // The epoch is left out altogether when there is none. Unlike an upload, a read doesn't record
    // its audience in the client.
    const audience = { peer, ...(epoch && { epoch }) };
    const check = timed(trace, 'download-dispatch', async () => {
      throwIfStopped(this, signal);
      await this.guardMediaV2Dispatch(SEGMENTS, undefined, audience);
      throwIfStopped(this, signal);
    });
    // The order of the caller is kept: `[2, 1]` becomes `segments=2%2C1`.
    const path = `${SEGMENTS}?${new URLSearchParams({ sender: peer, id, segments: indices.join() })}`;
    return readChecked(this, { path, transferId: id, indices, signal }, reader, check, discard);
  },

  /** The same for a secure chat, at a path of its relay. */
  async secureMediaV2OpaqueSegments<Batch>(
    this: ServerClient,
    path: string,
    transferId: string,
    indices: readonly number[],
    reader: MediaV2Reader<Batch>,
    authorize: Authorize,
    discard: (batch: Batch) => unknown,
    { signal }: Omit<TransferOptions, 'trace'> = {},
  ): Promise<Batch> {
    if (!isIdentifier(transferId, 32) || !areSegmentIndexes(indices)) {
      throw new Error('Неверные фрагменты защищённого видео.');
    }
    // The path must name these very indices in this order: for `[1, 2]` it has to say `1,2`.
    const checkedPath = checkedSecureMediaV2Path(path, transferId, { kind: 'read', indexes: indices });
    const read = { path: checkedPath, transferId, indices, signal };
    return readChecked(this, read, reader, secureCheck(this, authorize, signal), discard);
  },

  /** One continuous download. The contact is checked now, all else when the first item is asked for. */
  mediaV2Download<Item>(
    this: ServerClient,
    peer: string,
    id: string,
    from: number,
    end: number,
    reader: MediaV2DownloadReader<Item>,
    options: DownloadOptions = {},
  ): AsyncGenerator<Item, void> {
    // This isn't a generator itself, so a wrong contact throws at the call. The range is checked
    // inside `readMediaV2Download`, whose body starts with the first `next()`.
    if (!isIdentifier(peer, 64) || this.pairScope?.peer !== peer) throw new Error('Неверный адрес потокового видео.');
    const { epoch } = this.pairScope;
    const changed = 'Контакт или профиль изменился.';
    // Taken at the call, along with the epoch, and not when the first item is asked for. Each
    // later check uses this one lease.
    const profile = leaseProfile(changed);
    const audience = { peer, ...(epoch && { epoch }) };
    const path = `/api/media-v2/download?${new URLSearchParams({ sender: peer, id, from: String(from) })}`;
    // Synchronous, so it can run between the arrival of an item and its `yield` without a gap in
    // which the state could change. The slower `guard` runs only before the stream is opened.
    const check = () => {
      profile.check();
      const owner = loadedIdentity()?.publicKey;
      const isSameChat = this.pairScope?.peer === peer && this.pairScope.epoch === epoch;
      if (!owner || !isSameChat) throw new Error(changed);
      // A scope without an epoch falls back on the one that `pairEpoch` gives at the time of the
      // check.
      assertPairWritable(owner, peer, epoch ?? pairEpoch(owner, peer));
    };
    const guard = () => this.guardMediaV2Dispatch(SEGMENTS, undefined, audience);
    return readMediaV2Download(this, { path, transferId: id, from, end }, reader, guard, check, options);
  },

  /** The same for a secure chat, at a path of its relay. */
  secureMediaV2Download<Item>(
    this: ServerClient,
    path: string,
    transferId: string,
    from: number,
    end: number,
    reader: MediaV2DownloadReader<Item>,
    authorize: Authorize,
    options: DownloadOptions = {},
  ): AsyncGenerator<Item, void> {
    // `from` is compared as text, so 1 matches `from=1` but not `from=01`.
    const checkedPath = checkedSecureMediaV2Path(path, transferId, { kind: 'download', from });
    // Only the owner is checked for each item. `authorize` takes the part of the guard and isn't
    // asked again once the stream runs.
    const check = () => requireOwner(this);
    return readMediaV2Download(this, { path: checkedPath, transferId, from, end }, reader, authorize, check, options);
  },
};

/**
 * The owner and the stop are looked at on both sides of `authorize`, because either can change
 * while it waits. The stop comes first, so a closed client gives an abort and not a complaint
 * about the owner.
 */
function secureCheck(client: ServerClient, authorize: Authorize, signal: AbortSignal | undefined) {
  return async () => {
    throwIfStopped(client, signal);
    requireOwner(client);
    await authorize();
    requireOwner(client);
    throwIfStopped(client, signal);
  };
}

/**
 * Gives back a function that opens a new span each time it runs. The span is closed even if `work`
 * throws, and without a trace just the work is done.
 */
function timed(trace: UploadTrace | undefined, phase: string, work: () => Promise<void>) {
  return async () => {
    const end = trace?.span(phase);
    try {
      await work();
    } finally {
      end?.();
    }
  };
}

function areOpaqueSegments(segments: unknown): boolean {
  return (
    Array.isArray(segments) &&
    areSegmentIndexes(segments.map(segment => segment?.index)) &&
    segments.every(isOpaqueSegment)
  );
}

/**
 * The keys must match exactly, so a segment that also carries `data` is refused. `blob:1` with 16
 * bytes passes; 15 bytes, an empty reference or one with a line break doesn't.
 */
function isOpaqueSegment(segment: unknown): boolean {
  return (
    isExactRecord(segment, ['index', 'sealedRef', 'wireBytes']) &&
    isTextWithin(segment.sealedRef, 1, 4096) &&
    !/[\0\r\n]/.test(segment.sealedRef) &&
    isIntegerWithin(segment.wireBytes, 16, MEDIA_V2_SEGMENT_MAX_BYTES)
  );
}
