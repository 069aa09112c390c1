import { throwIfAborted } from '@/basics/abort';
import { type StreamingVideoModule, streamingVideoModule } from '@/native/streaming-video';

/** Names and arguments that the module had in earlier builds of the phone's app. */
type OlderOperations = {
  mediaV2Prepare: StreamingVideoModule['mediaV2CreateProducer'];
  mediaV2Start: StreamingVideoModule['mediaV2StartProducer'];
  mediaV2Next: StreamingVideoModule['mediaV2NextProducer'];
  mediaV2Acknowledge(producerRef: string, index: number): Promise<void>;
  mediaV2ReceiverAccept(
    keyHandle: string,
    batchRef: string,
    indices: readonly number[],
  ): ReturnType<StreamingVideoModule['mediaV2AcceptReceiver']>;
  mediaV2ReceiverPlayable: StreamingVideoModule['mediaV2PlayableReceiver'];
  mediaV2ReceiverFinalize: StreamingVideoModule['mediaV2FinalizeReceiver'];
  mediaV2CancelRequest: StreamingVideoModule['mediaV2CancelNetwork'];
};

type Offered = Partial<StreamingVideoModule & OlderOperations>;

const older: {
  readonly [Name in keyof StreamingVideoModule]?: (module: Offered) => StreamingVideoModule[Name] | undefined;
} = {
  mediaV2CreateProducer: module => module.mediaV2Prepare,
  mediaV2StartProducer: module => module.mediaV2Start,
  mediaV2NextProducer: module => module.mediaV2Next,
  mediaV2AcknowledgeProducer: module =>
    module.mediaV2Acknowledge && ((producerRef, index) => module.mediaV2Acknowledge!(producerRef, index)),
  mediaV2AcceptReceiver: module =>
    module.mediaV2ReceiverAccept &&
    ((keyHandle, batch, indices) => module.mediaV2ReceiverAccept!(keyHandle, batch.ref, indices)),
  mediaV2PlayableReceiver: module => module.mediaV2ReceiverPlayable,
  mediaV2FinalizeReceiver: module => module.mediaV2ReceiverFinalize,
  mediaV2CancelNetwork: module => module.mediaV2CancelRequest,
};

const OUTDATED = 'Обновите Rivu: устройство не поддерживает потоковое видео.';
const CANCELLED = 'Передача видео отменена.';

/** An operation of the device's module; nothing when this build of the app lacks it. */
export function offered<Name extends keyof StreamingVideoModule>(name: Name): StreamingVideoModule[Name] | undefined {
  const module: Offered = streamingVideoModule();
  const operation = (module[name] ?? older[name]?.(module)) as StreamingVideoModule[Name] | undefined;
  // A native module is no ordinary object: its operations want to be called as its own.
  return operation?.bind(module) as StreamingVideoModule[Name] | undefined;
}

/** `offered`, for what can't be done without. */
export function required<Name extends keyof StreamingVideoModule>(
  name: Name,
  missing: string = OUTDATED,
): StreamingVideoModule[Name] {
  const operation = offered(name);
  if (!operation) throw new Error(missing);
  return operation;
}

export function throwIfCancelled(signal: AbortSignal): void {
  throwIfAborted(signal, CANCELLED);
}

/** Between two looks at the signal: what comes after an abort is not used. */
export async function whileWanted<Result>(signal: AbortSignal, operation: () => Promise<Result>): Promise<Result> {
  throwIfCancelled(signal);
  const result = await operation();
  throwIfCancelled(signal);
  return result;
}
