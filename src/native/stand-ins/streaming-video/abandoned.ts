import { files } from '@/platform/files';
import { dropAbandonedReceptions, isAbandoned } from './abandoned-receptions';
import { dropSource, keptSourceNames } from './kept-source';
import { sendRecords } from './producers';
import { forgetSenderKey } from './transfer-keys';

/** What is being sent goes with its message. Of one that was never stored somebody has to clear away the video at last. */
const YEAR = 365 * 24 * 60 * 60 * 1000;

/** Deletes what is left of videos that nobody goes on with, or that can't go on. Runs before anything is opened. */
export async function dropAbandonedVideos(now = Date.now()): Promise<void> {
  const sending = new Set<string>();
  for (const { ref, folder, record } of await sendRecords()) {
    if (record && !(await isAbandoned(folder, now, YEAR))) {
      sending.add(ref);
      continue;
    }
    if (record) await forgetSenderKey(record.transferId);
    await files.remove(folder);
  }
  await dropAbandonedReceptions(now);
  for (const name of await keptSourceNames()) if (!sending.has(name)) await dropSource(name);
}
