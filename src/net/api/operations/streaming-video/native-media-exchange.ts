import { isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import { MEDIA_V2_MAX_SEGMENTS } from '@/model/messages/streaming-video-card';
import { serverControlReadTransport } from '@/net/route/control-read';
import { serverServiceRoutesEnabled } from '@/net/route/server-route';
import { mediaAbort } from '../../client/media-slots';
import type { ServerClient } from '../../client/server-client';
import { MEDIA_V2_DOWNLOAD_TYPE } from '../../frames/media-v2-records';

/** Where a native exchange goes. */
export type MediaV2Endpoint = { readonly origin: string; readonly headers: Readonly<Record<string, string>> };

/** A segment that the native side holds sealed. */
export type MediaV2OpaqueSegment = {
  readonly index: number;
  readonly sealedRef: string;
  readonly wireBytes: number;
};

type NativeExchange = MediaV2Endpoint & {
  readonly path: string;
  readonly transferId: string;
  readonly signal: AbortSignal | undefined;
};
export type MediaV2OpaqueUpload = NativeExchange & { readonly segments: readonly MediaV2OpaqueSegment[] };
export type MediaV2OpaqueRead = NativeExchange & { readonly indices: readonly number[] };
/** The segments from `from` up to, not including, `end`. */
export type MediaV2DownloadRead = NativeExchange & {
  readonly from: number;
  readonly end: number;
  readonly onActivity: (() => void) | undefined;
};

export type MediaV2Uploader = (upload: MediaV2OpaqueUpload) => Promise<unknown>;
export type MediaV2Reader<Batch> = (read: MediaV2OpaqueRead) => Promise<Batch>;
export type MediaV2DownloadReader<Item> = (read: MediaV2DownloadRead) => AsyncIterable<Item>;

/** Fails when the secure chat that a transfer belongs to is no longer as it was. */
export type Authorize = () => Promise<void>;
export type DownloadOptions = { readonly signal?: AbortSignal | undefined; readonly onActivity?: () => void };

/** Sends a batch through the caller's uploader, between two checks that it may leave. */
export async function uploadChecked(
  client: ServerClient,
  upload: Omit<MediaV2OpaqueUpload, keyof MediaV2Endpoint>,
  uploader: MediaV2Uploader,
  check: () => Promise<void>,
): Promise<unknown> {
  const { path, signal } = upload;
  await check();
  const { origin, headers } =
    client.readyMediaUploadEndpoint(signal) ?? (await client.resolveMediaUploadEndpoint(path, signal, check));
  const reply = await uploader({
    ...upload,
    origin,
    headers: { ...client.mediaV2OpaqueHeaders('upload'), ...headers },
  });
  await check();
  return reply;
}

/** Fetches a batch through the caller's reader. One that fails the last check goes to `discard`. */
export async function readChecked<Batch>(
  client: ServerClient,
  read: Omit<MediaV2OpaqueRead, keyof MediaV2Endpoint>,
  reader: MediaV2Reader<Batch>,
  check: () => Promise<void>,
  discard: (batch: Batch) => unknown,
): Promise<Batch> {
  await check();
  const { origin, headers } = await client.mediaV2OpaqueEndpoint(read.path, read.signal);
  // Only then there was a wait.
  if (serverServiceRoutesEnabled(client.base)) await check();
  const batch = await reader({ ...read, origin, headers: { ...client.mediaV2OpaqueHeaders('read'), ...headers } });
  try {
    await check();
  } catch (error) {
    // Why the batch is refused matters more than whether it could be released.
    await Promise.resolve(batch)
      .then(discard)
      .catch(() => {});
    throw error;
  }
  return batch;
}

/** `guard` is the check that waits, `check` the quick one that every item passes too. */
export async function* readMediaV2Download<Item>(
  client: ServerClient,
  read: { path: string; transferId: string; from: number; end: number },
  reader: MediaV2DownloadReader<Item>,
  guard: () => Promise<void>,
  check: () => void,
  { signal, onActivity }: DownloadOptions,
): AsyncGenerator<Item, void> {
  const { path, transferId, from, end } = read;
  if (
    !isIdentifier(transferId, 32) ||
    !isIntegerWithin(end, 1, MEDIA_V2_MAX_SEGMENTS) ||
    !isIntegerWithin(from, 0, end - 1)
  ) {
    throw new Error('Неверный диапазон потокового видео.');
  }
  const { controller, close } = serverControlReadTransport(client.abort.signal, signal);
  const checkAll = async () => {
    throwIfStopped(client, controller.signal);
    await guard();
    throwIfStopped(client, controller.signal);
    check();
  };
  let stream: AsyncIterator<Item> | undefined;
  try {
    await checkAll();
    const { origin, headers } = await client.mediaV2OpaqueEndpoint(path, controller.signal);
    if (serverServiceRoutesEnabled(client.base)) await checkAll();
    throwIfStopped(client, controller.signal);
    const accepted = { ...client.mediaV2OpaqueHeaders('read'), ...headers, Accept: MEDIA_V2_DOWNLOAD_TYPE };
    stream = reader({ ...read, origin, headers: accepted, signal: controller.signal, onActivity })[
      Symbol.asyncIterator
    ]();
    for (let item = await stream.next(); !item.done; item = await stream.next()) {
      throwIfStopped(client, controller.signal);
      check();
      yield item.value;
    }
  } finally {
    try {
      await stream?.return?.();
    } finally {
      close();
      controller.abort();
    }
  }
}

export function throwIfStopped({ abort }: ServerClient, signal: AbortSignal | undefined): void {
  if (abort.signal.aborted || signal?.aborted) throw mediaAbort();
}
