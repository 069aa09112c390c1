import { files } from '@/platform/files';
import { RECEIVING } from './receivers';

const WEEK = 7 * 24 * 60 * 60 * 1000;

/** Whether nobody went on with a video for so long. */
export async function isAbandoned(folder: string, now: number, span = WEEK): Promise<boolean> {
  const entries = await files.list(folder);
  return entries.every(({ modified }) => modified < now - span);
}

export async function dropAbandonedReceptions(now: number): Promise<void> {
  for (const { uri } of await files.list(RECEIVING)) if (await isAbandoned(uri, now)) await files.remove(uri);
}
