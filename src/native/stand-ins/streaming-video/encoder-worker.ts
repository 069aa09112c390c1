import { writeByDraft } from '@/platform/file-draft';
import type { ProducerOptions, StreamedVideoPlan } from '../../streaming-video';
import { openEncoder, type VideoEncoder } from './encoder';
import { SOURCES } from './source-folder';

/** "open" comes first, "next" after each segment: until then none follows. "keep" is for a worker that does nothing else. */
export type ToEncoder =
  | { ask: 'open'; url: string; options: ProducerOptions }
  | { ask: 'run' }
  | { ask: 'pause' }
  | { ask: 'next' }
  | { ask: 'keep'; name: string; url: string };

export type FromEncoder =
  | { tell: 'opened'; plan: StreamedVideoPlan }
  | { tell: 'segment'; segment: Uint8Array }
  | { tell: 'stopped'; atEnd: boolean }
  | { tell: 'kept' }
  | { tell: 'failed'; message: string };

let encoder: VideoEncoder | undefined;
let goOn = () => {};
/** One segment is stored while the next is encoded. */
let taken = Promise.resolve();

const tell = (message: FromEncoder, transfer: Transferable[] = []) => self.postMessage(message, { transfer });

async function answer(message: ToEncoder): Promise<void> {
  if (message.ask === 'open') {
    encoder = await openEncoder(message.url, message.options);
    tell({ tell: 'opened', plan: encoder.plan });
  } else if (message.ask === 'run') {
    const atEnd = await encoder!.run(async segment => {
      await taken;
      taken = new Promise(resolve => {
        goOn = resolve;
      });
      tell({ tell: 'segment', segment }, [segment.buffer]);
    });
    await taken;
    tell({ tell: 'stopped', atEnd });
  } else if (message.ask === 'keep') {
    await writeByDraft([SOURCES], message.name, (await fetch(message.url)).body!);
    tell({ tell: 'kept' });
  } else if (message.ask === 'pause') encoder!.pause();
  else goOn();
}

// Runs inside a Web Worker, one for each video, and one for its copy.
self.onmessage = ({ data }: MessageEvent<ToEncoder>) => {
  answer(data).catch((error: Error) => tell({ tell: 'failed', message: error.message }));
};
