import type { FromEncoder, ToEncoder } from './encoder-worker';
import { VIDEO_MAX_BYTES } from './limits';
import { sourceFolder } from './source-folder';

/**
 * Copies what the user picked, as the page's own address of it dies with the page. False when nothing is kept, as where there
 * isn't room enough.
 */
export async function keepSource(name: string, url: string, bytes: number, signal: AbortSignal): Promise<boolean> {
  const { quota = 0, usage = 0 } = await navigator.storage.estimate();
  if (signal.aborted || quota - usage < 2 * bytes + 4 * VIDEO_MAX_BYTES) return false;
  // The page would stumble over the many pieces of a large file. A script of its own might be out of reach by now: the
  // browser has the encoder's, which has just begun with this video.
  const worker = new Worker(new URL('./encoder-worker', location.href));
  const isKept = await new Promise<boolean>(resolve => {
    worker.onmessage = ({ data }: MessageEvent<FromEncoder>) => resolve(data.tell === 'kept');
    worker.onerror = () => resolve(false);
    signal.addEventListener('abort', () => resolve(false), { once: true });
    worker.postMessage({ ask: 'keep', name, url } satisfies ToEncoder);
  });
  worker.terminate();
  if (!isKept) await dropSource(name);
  return isKept;
}

/** Null when there is no whole copy. */
export async function keptSource(name: string): Promise<File | null> {
  const file = await (await sourceFolder()).getFileHandle(name).catch(() => null);
  const content = await file?.getFile();
  return content?.size ? content : null;
}

export async function dropSource(name: string): Promise<void> {
  await (await sourceFolder()).removeEntry(name).catch(() => {});
}

export async function keptSourceNames(): Promise<string[]> {
  const names: string[] = [];
  for await (const name of (await sourceFolder()).keys()) names.push(name);
  return names;
}
