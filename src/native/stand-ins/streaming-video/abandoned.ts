import { files } from '@/platform/files';
import { dropSource, keptSourceNames } from './kept-source';
import { sendRecords } from './producers';
import { RECEIVING } from './receivers';
import { forgetSenderKey } from './transfer-keys';

const WEEK = 7 * 24 * 60 * 60 * 1000;

/**
 * Deletes what is left of videos that nobody went on with for a week, or that can't go on. Runs before anything is opened.
 */
export async function dropAbandonedVideos(now = Date.now()): Promise<void> {
  const sending = new Set<string>();
  for (const { ref, folder, record } of await sendRecords()) {
    if (record && !(await isAbandoned(folder, now))) {
      sending.add(ref);
      continue;
    }
    if (record) await forgetSenderKey(record.transferId);
    await files.remove(folder);
  }
  for (const { uri } of await files.list(RECEIVING)) if (await isAbandoned(uri, now)) await files.remove(uri);
  for (const name of await keptSourceNames()) if (!sending.has(name)) await dropSource(name);
}

async function isAbandoned(folder: string, now: number): Promise<boolean> {
  const entries = await files.list(folder);
  return entries.every(({ modified }) => modified < now - WEEK);
}
