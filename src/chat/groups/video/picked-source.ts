/*
 * Starts the native encoder on a picked video and gives its output as a stream of fragments,
 * ending with the byte count and digest. The first fragment is asked for before the source is
 * returned, the others one by one as the reader goes on. An abort, a failure while starting and
 * the caller's close share one closing. The delivery object gets its preview only when the stream
 * has ended.
 */
import { concatBytes } from '@noble/ciphers/utils.js';
import { abortError, throwIfAborted } from '@/basics/abort';
import { videoBeginningPreview } from '@/chat/media/prepare/delivery-preview';
import { CANCELLED } from '@/chat/media/prepare/native-run';
import { nativeVideoFailure } from '@/chat/media/prepare/native-video';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import { required } from '@/chat/media/runtime/native-operations';
import { createNativePickedVideo, videoBeginnings } from '@/chat/media/runtime/picked-video';
import type { AttachmentDelivery } from '@/core/formats/progressive-preview';
import { streamingVideoModule } from '@/native/streaming-video';
import { MEDIA_V2_SEGMENT_CLEAR_MAX_BYTES } from '@/net/api/frames/media-v2-records';
import type { GroupVideoSource } from './streaming-send';

/** So much of a video's beginning is enough for a picture of it. */
const POSTER_BYTES = 2 * 2 ** 20;

/** Whether this device gives a group's video away while it encodes it. */
export const canStreamGroupVideos = (): boolean => !!streamingVideoModule().groupVideoFragment;

/** Begins to encode a picked video. `hd` is the best quality that there is. */
export async function openGroupVideoSource(
  file: PickedFile,
  hd: boolean,
  signal: AbortSignal,
): Promise<GroupVideoSource> {
  const { producerRef, reservedBytes, maxSegments, name } = await createNativePickedVideo(file, hd, signal);
  let closing: Promise<void> | undefined;
  const close = () => {
    signal.removeEventListener('abort', giveUp);
    // Keeps the first promise, so the native module is asked once and later callers wait for the
    // same outcome.
    closing ??= required('mediaV2AbortSource')(producerRef);
    return closing;
  };
  // Nobody awaits this call, so a failure must be swallowed or it would be an unhandled rejection.
  const giveUp = () => void close().catch(() => {});
  signal.addEventListener('abort', giveUp);

  const ask = (index: number) => required('groupVideoFragment')(producerRef, index);
  // An abort wins over whatever the native side reported, since it may be what made the call fail.
  const told = <Answer>(answer: Promise<Answer>) =>
    answer.catch((error: unknown) => {
      throw signal.aborted ? abortError(CANCELLED) : nativeVideoFailure(error, 'encode');
    });
  const delivery: AttachmentDelivery = { v: 1 };
  try {
    // A signal that was aborted before the listener was added fires no event, so it is checked
    // here; the catch below closes.
    throwIfAborted(signal, CANCELLED);
    const first = await videoBeginnings.run('', async () => {
      await required('mediaV2Begin')(producerRef);
      const fragment = ask(0);
      // Whoever reads it hears of its failure.
      fragment.catch(() => {});
      // Wrapped in an object because an async function that returned the bare promise would wait
      // for the fragment itself.
      return { fragment };
    });
    return {
      maximum: reservedBytes,
      name,
      delivery,
      close,
      async *fragments() {
        const beginning: Uint8Array[] = [];
        let kept = 0;
        for (let index = 0; ; index++) {
          const fragment = await told(index === 0 ? first.fragment : ask(index));
          // With maxSegments 3, indexes 0 to 2 may carry bytes and index 3 has to be the empty
          // end.
          if (!isSound(fragment) || (fragment.length && index === maxSegments)) {
            throw new Error('Повреждённый фрагмент файла.');
          }
          if (!fragment.length) break;
          // Whole fragments are kept until the limit is reached, so the last may go beyond it.
          if (kept < POSTER_BYTES) beginning.push(fragment);
          kept += fragment.length;
          yield fragment;
        }
        const { actualBytes, digest } = await told(required('groupVideoResult')(producerRef));
        // Changes the object that the source already gave out, so its holder sees the preview too.
        Object.assign(delivery, await videoBeginningPreview(concatBytes(...beginning), signal));
        return { bytes: actualBytes, digest };
      },
    };
  } catch (error) {
    await close();
    throw error;
  }
}

function isSound(fragment: unknown): fragment is Uint8Array {
  return fragment instanceof Uint8Array && fragment.length <= MEDIA_V2_SEGMENT_CLEAR_MAX_BYTES;
}
