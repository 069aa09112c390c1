/*
 * Turns a producer record of the device's module into an object from which a transfer draws
 * encoded segments. `produce` starts the producer and then asks for one step at a time. A segment
 * is yielded with its own `acknowledge`; the step marked as done becomes the generator's return
 * value, once the sender's local copy has been found. The methods find the video in the module by
 * `producerRef`, which is why a record without one is refused at once.
 */
import { isOneOf, isRecord, isTextWithin } from '@/basics/record-checks';
import type { ProducerRecord, ProducerStep, ProductionResult } from '@/native/streaming-video';
import { MediaV2TerminalProducerError, TERMINAL_REASONS } from '../streaming/failures';
import type { MediaV2Producer } from '../streaming/native-side';
import type { MediaV2Plan, MediaV2ProducedSegment, MediaV2ProductionResult } from '../streaming/records';
import { offered, required, throwIfCancelled, whileWanted } from './native-operations';

export type NativeProducer = MediaV2Producer & {
  /** The plan was accepted: the video will be sent. */
  begin?(signal: AbortSignal): Promise<void>;
  /** Gives the video up before its transfer has begun. */
  abort?(): Promise<void>;
};

const TERMINAL_CODE = 'ERR_RIVU_MEDIA_V2_TERMINAL_PRODUCER';
/**
 * The lookahead makes the reason a whole word: "next:codec (at 3)" gives `codec`, while
 * "next:codec2" gives nothing.
 */
const TERMINAL_TOKEN = /RIVU_APP_MEDIA_V2_TERMINAL_V1:next:([a-z]+)(?=\s|$)/;
const LONGEST_MESSAGE = 512;

/** The failure after which a video can't be encoded any further; nothing for any other. */
export function appMediaV2TerminalProducerError(error: unknown): MediaV2TerminalProducerError | undefined {
  const isTerminal = isRecord(error) && error.code === TERMINAL_CODE && isTextWithin(error.message, 1, LONGEST_MESSAGE);
  const reason = isTerminal ? TERMINAL_TOKEN.exec(error.message as string)?.[1] : undefined;
  // A word can fit the pattern and still be unknown, such as `budgets`; then the failure counts as
  // an ordinary one.
  return isOneOf(reason, TERMINAL_REASONS) ? new MediaV2TerminalProducerError(reason) : undefined;
}

/** The device's producer of one video. With a `transferId` it works for that transfer alone. */
export function wrapProducer(record: ProducerRecord, transferId?: string): NativeProducer {
  if (!isRecord(record) || typeof record.producerRef !== 'string' || !record.producerRef) {
    throw new Error('Не удалось открыть нативную очередь потокового видео.');
  }
  // What remains without the reference and the mode is the plan that `inspect` gives.
  const { producerRef, mode: _, ...plan } = record;
  // Being async, it gives a promise even where the module lacks the operation, so callers can put
  // `.catch` on it.
  const abort = async () => offered('mediaV2AbortSource')?.(producerRef);
  const release = async () => offered('mediaV2ReleaseProducer')?.(producerRef);
  return {
    async inspect(signal): Promise<MediaV2Plan> {
      throwIfCancelled(signal);
      return { ...plan };
    },
    ...(offered('mediaV2Begin') &&
      offered('mediaV2AbortSource') && {
        // Offered only along with `abort`: a begin that is cancelled halfway needs it to give the
        // video up.
        async begin(signal: AbortSignal) {
          throwIfCancelled(signal);
          try {
            await whileWanted(signal, () => required('mediaV2Begin')(producerRef));
          } catch (error) {
            // `whileWanted` also throws when the module did begin but the signal was aborted
            // meanwhile. The video is then given up, and the first error is kept even if that
            // fails. Without an abort, the caller decides what follows.
            if (signal.aborted) await abort().catch(() => {});
            throw error;
          }
        },
        abort,
      }),
    produce(options) {
      return produce(producerRef, transferId, options);
    },
    pause: async () => offered('mediaV2Pause')?.(producerRef),
    async cancel() {
      try {
        await offered('mediaV2CancelProducer')?.(producerRef);
      } finally {
        // The producer is let go of even when cancelling it failed.
        await release();
      }
    },
    release,
  };
}

async function* produce(
  producerRef: string,
  ownTransfer: string | undefined,
  { transferId, cryptoHandle, signal }: Parameters<MediaV2Producer['produce']>[0],
): AsyncGenerator<MediaV2ProducedSegment, MediaV2ProductionResult, undefined> {
  // As in any generator, this runs at the first `next()`, not at the call of `produce`. Without an
  // own transfer, as for a restarted video, any id will do.
  if (ownTransfer !== undefined && ownTransfer !== transferId) {
    throw new Error('Нативный поток относится к другому видео.');
  }
  throwIfCancelled(signal);
  const start = required('mediaV2StartProducer', 'Обновите Rivu: нет потокового кодировщика.');
  await start(producerRef, transferId, cryptoHandle);
  for (;;) {
    // The next step is asked for only when the consumer has come back for more. A step that
    // arrives after an abort is dropped without being yielded, and so is never acknowledged.
    const step = await whileWanted(signal, () => nextStep(producerRef));
    if (step.done) return keptResult(transferId, step, signal);
    const { done: __, ...segment } = step;
    yield { ...segment, acknowledge: acknowledgeOnce(producerRef, segment) };
  }
}

async function nextStep(producerRef: string): Promise<ProducerStep> {
  try {
    return await required('mediaV2NextProducer')(producerRef);
  } catch (error) {
    // Any other failure goes on unchanged.
    throw appMediaV2TerminalProducerError(error) ?? error;
  }
}

/** The server has the segment. Told once, however it ends. */
function acknowledgeOnce(producerRef: string, { index, sealedRef }: { index: number; sealedRef: string }) {
  let isTold = false;
  return async () => {
    if (isTold) return;
    // Set before the wait, so that a second call made meanwhile sends nothing. A call that failed
    // isn't repeated either: later ones simply return.
    isTold = true;
    await required('mediaV2AcknowledgeProducer')(producerRef, index, sealedRef);
  };
}

/** The sender keeps the video, too: without that copy it isn't finished. Some builds give the result's members bare. */
async function keptResult(
  transferId: string,
  step: { value?: ProductionResult } & Partial<ProductionResult>,
  signal: AbortSignal,
): Promise<MediaV2ProductionResult> {
  const { actualBytes, actualSegments, digest } = step;
  // `value` wins where the step has one; the bare members are used only without it.
  const result = step.value ?? ({ actualBytes, actualSegments, digest } as ProductionResult);
  const find = required('mediaV2Resource', 'Обновите Rivu: локальная копия отправленного видео не поддерживается.');
  const copy = await whileWanted(signal, () => find(transferId, 'send', result.digest, result.actualBytes));
  // A copy of any other size counts as missing: with `actualBytes` of 1, one of 2 bytes fails.
  if (!copy?.uri || copy.bytes !== result.actualBytes) {
    throw new Error('Не удалось сохранить локальную копию отправленного видео.');
  }
  return result;
}
