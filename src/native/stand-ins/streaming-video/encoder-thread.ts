import { abortError } from '@/basics/abort';
import { missingPart } from '@/basics/outage';
import type { ProducerOptions, StreamedVideoPlan } from '../../streaming-video';
import type { FromEncoder, ToEncoder } from './encoder-worker';

/** Gets the clear segments in order, one at a time. */
export type TakeSegment = (segment: Uint8Array) => Promise<void>;

export type EncoderThread = {
  plan: StreamedVideoPlan;
  /** Goes on until the end, or until `pause`. Resolves with whether it came to the end. */
  run(take: TakeSegment): Promise<boolean>;
  pause(): void;
  close(): void;
};

/** Opens a video for encoding on a thread of its own: the page stays free for what people do meanwhile. */
export async function startEncoder(url: string, options: ProducerOptions): Promise<EncoderThread> {
  const worker = new Worker(new URL('./encoder-worker', location.href));
  const send = (message: ToEncoder) => worker.postMessage(message);
  let take: TakeSegment = async () => {};
  let resolve = (_answer: FromEncoder) => {};
  let reject = (_error: Error) => {};

  /** One at a time: first "open", then each "run". */
  const ask = (message: ToEncoder) =>
    new Promise<FromEncoder>((...settle) => {
      [resolve, reject] = settle;
      send(message);
    });

  function close(error: Error = abortError('The video encoder was closed')): void {
    worker.terminate();
    reject(error);
  }

  worker.onmessage = ({ data }: MessageEvent<FromEncoder>) => {
    if (data.tell === 'segment') take(data.segment).then(() => send({ ask: 'next' }), close);
    else if (data.tell === 'failed') close(new Error(data.message));
    else resolve(data);
  };
  worker.onerror = event => {
    event.preventDefault();
    // Its script comes with the first video that is sent.
    close(missingPart());
  };

  const opened = await ask({ ask: 'open', url, options });
  if (opened.tell !== 'opened') throw new Error('The video encoder failed');
  return {
    plan: opened.plan,
    async run(next) {
      take = next;
      const stopped = await ask({ ask: 'run' });
      return stopped.tell === 'stopped' && stopped.atEnd;
    },
    pause: () => send({ ask: 'pause' }),
    close: () => close(),
  };
}
