/*
 * Ties the server's operations for streamed videos to one pair of contacts and one pairing. Each
 * call first checks its direction, then that the chat and the connection still belong to this
 * pairing, and checks this again before a reply is handed on. Calls that change something on the
 * server also pass the write fence; an upload leaves that to the client. Batches that the device
 * holds after a single read are discarded if the reply turns out to be unusable.
 */
import { abortError, throwIfAborted } from '@/basics/abort';
import { isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import type { ServerClient } from '@/net/api/client/server-client';
import { assertLegacyWrite } from '@/net/api/fence/legacy-write-fence';
import { MEDIA_V2_BATCH_MAX_BYTES, MEDIA_V2_BATCH_MAX_SEGMENTS } from '@/net/api/frames/media-v2-records';
import { secureInitialPeerEpoch } from '@/secure/protocol/trust/chat-context';
import type { MediaV2Wire, MediaV2WireBatch } from './native-side';
import { type MediaV2Checkpoint, parseMediaV2ConversationCheckpoint } from './records';
import { retryMediaV2Start } from './retry';
import type { AssertCheckpoint } from './send-options';
import type { MediaV2Request, MediaV2Transport } from './transport';

const CANCELLED = 'Передача видео отменена.';
const CONTACT_CHANGED = 'Передача видео отменена: контакт изменился.';

export type PairTransportConfig = {
  readonly client: ServerClient;
  readonly owner: string;
  readonly peer: string;
  /** That of the pairing in which the transfer began. */
  readonly epoch: string;
  readonly wire: MediaV2Wire;
  /**
   * Asked within every check, so it may run several times for a single request and should not
   * change anything.
   */
  readonly assertCurrent: AssertCheckpoint;
  /** For the end of a cancelled transfer, whose own signal is raised already. */
  readonly assertCancelCurrent?: AssertCheckpoint | undefined;
};

/**
 * What a check needs of a request: the pairing it was made for, and its signal.
 */
type Step = Pick<MediaV2Request, 'checkpoint' | 'signal'>;

/**
 * The server as a transfer between two contacts uses it. What comes back after the chat has changed its server or its pairing is
 * never used.
 */
export function createPairMediaV2Transport(config: PairTransportConfig): MediaV2Transport {
  // Without a check of its own, a cancellation is checked like everything else.
  const { client, owner, peer, epoch, wire, assertCurrent, assertCancelCurrent = assertCurrent } = config;
  // Refused at once, before any request: a transfer to oneself has no second side, and the
  // direction checks below could not tell sending from receiving.
  if (!isIdentifier(owner, 64) || !isIdentifier(peer, 64) || owner === peer || !isIdentifier(epoch, 32)) {
    throw new Error('Неверная привязка потокового видео к контакту.');
  }
  const binding: MediaV2Checkpoint = { protocol: 'pair-v2', epoch };

  // Compares three things with the pairing fixed at creation: the request's checkpoint, the scope
  // of the client, and the chat itself through `assertChat`. Any difference throws.
  async function check({ checkpoint, signal }: Step, assertChat = assertCurrent): Promise<void> {
    const given = parseMediaV2ConversationCheckpoint(checkpoint);
    throwIfAborted(signal, CONTACT_CHANGED);
    if (given.protocol !== 'pair-v2' || given.epoch !== epoch) throw new Error(CONTACT_CHANGED);
    // Read from the client at each check and not kept, because it can change while a request is
    // under way.
    const scope = client.pairScope;
    // A scope without an epoch counts as the initial one of the two contacts. A client without any
    // scope fails here as well, since its peer is undefined.
    if (scope?.peer !== peer || (scope.epoch ?? secureInitialPeerEpoch([owner, peer])) !== epoch) {
      throw new Error('Подключение относится к другой версии контакта.');
    }
    await assertChat(binding);
    // The signal may have been raised while the chat was being checked.
    if (signal.aborted) throw abortError(CANCELLED);
  }

  /** Before whatever changes something on the server. */
  async function checkWrite(step: Step, assertChat = assertCurrent): Promise<void> {
    await check(step, assertChat);
    // The fence is awaited, and the pairing may change meanwhile; hence the same check before it
    // and after it.
    await assertLegacyWrite(owner, { kind: 'peer', peer }, client.origin);
    await check(step, assertChat);
  }

  // Sending must go from owner to peer and receiving from peer to owner, so a request that is
  // passed to the wrong side fails before it reaches the server.
  function assertAddress({ sender, recipient }: MediaV2Request, from: string, to: string): void {
    if (sender !== from || recipient !== to) throw new Error('Передача относится к другому контакту.');
  }
  const assertSending = (request: MediaV2Request) => assertAddress(request, owner, peer);
  const assertReceiving = (request: MediaV2Request) => assertAddress(request, peer, owner);

  // The check after the call cannot undo what the server did. It keeps a reply from being used
  // under another pairing.
  async function written<Reply>(request: Step, call: () => Promise<Reply>, assertChat = assertCurrent): Promise<Reply> {
    await checkWrite(request, assertChat);
    const reply = await call();
    await check(request, assertChat);
    return reply;
  }

  /** Whether the message may come into its chat was decided when it came. */
  async function received<Reply>(request: Step, call: () => Promise<Reply>): Promise<Reply> {
    await check(request);
    const reply = await call();
    await check(request);
    return reply;
  }

  const { discardBatch } = wire;

  async function discard(batch: MediaV2WireBatch): Promise<void> {
    // Does nothing for a batch without a reference, or if the wire cannot discard.
    if (typeof batch?.ref === 'string') await discardBatch?.(batch.ref);
  }

  return {
    sender: {
      async start(request) {
        assertSending(request);
        const { id, box, signal } = request;
        // The retry gets the write check as well, so that the right to write is not taken for
        // granted from the first attempt.
        return written(request, () =>
          retryMediaV2Start(
            () => client.startMediaV2(peer, id, request, box, signal),
            signal,
            () => checkWrite(request),
          ),
        );
      },
      async recover(request) {
        assertSending(request);
        return written(request, () => client.recoverMediaV2(peer, request.id, request, request.box, request.signal));
      },
      // The client itself asks before each batch whether the contact may be written to.
      async upload(request) {
        assertSending(request);
        const { id, signal, timing } = request;
        await check(request);
        // Copies just the three fields that the client needs, so nothing else that hangs on a
        // segment goes along.
        const segments = request.segments.map(({ index, sealedRef, wireBytes }) => ({ index, sealedRef, wireBytes }));
        const upload = client.putMediaV2OpaqueSegments(peer, id, segments, batch => wire.upload({ ...batch, timing }), {
          signal,
          trace: timing,
        });
        const reply = await upload;
        await check(request);
        return reply;
      },
      async finalize(request) {
        assertSending(request);
        return written(request, () => client.finalizeMediaV2(peer, request.id, request, request.box, request.signal));
      },
      async cancel(request) {
        assertSending(request);
        // The request needs a signal that is not raised yet: `check` refuses a raised one here
        // too. Only the check of the chat differs from the other writes.
        return written(request, () => client.cancelMediaV2(peer, request.id, request.signal), assertCancelCurrent);
      },
    },

    receiver: {
      ...(wire.download && {
        async *download(request) {
          assertReceiving(request);
          const { id, from, end, signal, onActivity } = request;
          await check(request);
          const options = { signal, ...(onActivity && { onActivity }) };
          for await (const batch of client.mediaV2Download(peer, id, from, end, wire.download!, options)) {
            // A stream can outlast the pairing, so each batch is checked before it is handed on. A
            // failure ends the loop, and with it the client's iteration.
            await check(request);
            yield batch;
          }
        },
      }),
      ...(discardBatch && { discardBatch, finalReadConcurrency: 3 }),
      ...(wire.parallelOpenReads === false && { parallelOpenReads: false }),

      async acknowledgeHeader(request) {
        assertReceiving(request);
        return received(request, () => client.acknowledgeMediaV2Header(peer, request.id, request.signal));
      },
      async status(request) {
        assertReceiving(request);
        // Sizes are asked for only if batches can be discarded.
        const { id, after, signal } = request;
        return received(request, () =>
          client.mediaV2Status(peer, id, { after, signal, withSizes: discardBatch !== undefined }),
        );
      },
      async read(request) {
        assertReceiving(request);
        const { id, indices, signal, timing } = request;
        // An empty request or one with too many segments is refused before anything is sent.
        if (!isIntegerWithin(indices.length, 1, MEDIA_V2_BATCH_MAX_SEGMENTS)) {
          throw new Error('Неверный пакет сегментов видео.');
        }
        await check(request);
        // From here on the device holds the batch, so every way out but success has to discard it.
        const batch = await client.mediaV2OpaqueSegments(peer, id, indices, wire.read, discard, {
          signal,
          trace: timing,
        });
        try {
          await check(request);
          // The order counts too: for indices 4, 5 a batch with 5, 4 gives another string and is
          // refused.
          const isWhatWasAsked =
            batch.indices.join() === indices.join() && isIntegerWithin(batch.wireBytes, 16, MEDIA_V2_BATCH_MAX_BYTES);
          if (!isWhatWasAsked) throw new Error('Нативный пакет содержит другие сегменты видео.');
          return batch;
        } catch (error) {
          // A failed discard must not hide the error that made the batch unusable.
          await discard(batch).catch(() => {});
          throw error;
        }
      },
      async acknowledge(request) {
        assertReceiving(request);
        const reply = await received(request, () => client.ack(peer, request.id));
        // A reply alone is not enough. Without an explicit `ok: true`, the video does not count as
        // acknowledged and the caller gets an error.
        if ((reply as { ok?: unknown } | undefined)?.ok !== true) {
          throw new Error('Сервер не подтвердил сохранение потокового видео.');
        }
        return { ok: true };
      },
    },
  };
}
