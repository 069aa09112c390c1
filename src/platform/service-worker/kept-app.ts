import { isFullDisk } from '../full-disk';

/** A build puts the digest of the content into these names: what such a name stands for never changes. */
export const LASTING_NAME = /[.-][0-9a-f]{32}\.[a-z0-9]+$/;

/** The cache with the page that opens without a network, and its files. */
const APP = 'app';

export const keptAnswer = (path: string) => caches.match(path, { cacheName: APP }).catch(() => undefined);

/** What the app itself fetches at its start goes first. */
const KEPT_AFTER_MS = 10_000;

/**
 * Keeps the files of the newest build, then its page, and only then drops those of the one before, unless that is the open
 * one: what is kept is whole.
 */
export async function keepApp(): Promise<void> {
  const kept = await caches.open(APP);
  const openBuild = document.querySelector<HTMLElement>('[data-files]')!.dataset.files!;
  const keptPage = await (await kept.match('/'))?.text();
  // Another build, mostly an earlier one, may misread what this one stores from now on.
  if (!keptPage?.includes(openBuild)) await kept.delete('/');
  await new Promise(resolve => setTimeout(resolve, KEPT_AFTER_MS));
  // A slow network may have opened the page of an earlier build here, and would each time.
  const page = await fetch('/');
  const [, list] = /data-files="([^"]+)"/.exec(await page.clone().text()) ?? [];
  if (!list) return;
  const files: string[] = await (await fetch(list)).json();
  const known = Array.from(await kept.keys(), ({ url }) => new URL(url).pathname);
  const drop = async (paths: readonly string[]) => {
    for (const path of paths) await kept.delete(path);
  };
  try {
    for (const file of files.filter(file => !known.includes(file))) {
      const answer = await fetch(file);
      // A gateway may answer with a page of its own, which would stay in the place of the file.
      if (!answer.ok || answer.headers.get('Content-Type')?.startsWith('text/html')) return;
      await kept.put(file, answer);
    }
    await kept.put('/', page);
    if (list === openBuild) await drop(known.filter(path => path !== '/' && !files.includes(path)));
  } catch (error) {
    // Without a network it goes on at the next start. Where there is no room, people need it themselves.
    if (isFullDisk(error)) await drop(['/', ...known, ...files]);
    throw error;
  }
}
