import { bytesToHex } from '@noble/ciphers/utils.js';
import { secrets } from './secrets';
import { sha256 } from './sha256';

/**
 * Takes in what has opened the app, and says whether it was new. People who come back to an app that the phone has ended
 * meanwhile open it with the same link or share once more: within `memory` milliseconds that is passed over. What `take`
 * fails to keep counts as new the next time.
 */
export async function takeOpening(
  kind: 'link' | 'share',
  content: string,
  take: () => Promise<void>,
  memory = Number.POSITIVE_INFINITY,
): Promise<boolean> {
  const key = `roda.opened-by-${kind}.v1`;
  const mark = bytesToHex(await sha256(new TextEncoder().encode(content)));
  // Without a memory, what has opened the app is taken in twice rather than never.
  const [known, time] = ((await secrets.get(key).catch(() => null)) ?? '').split(' ');
  const isNew = known !== mark || Date.now() - Number(time) > memory;
  if (isNew) await take();
  await secrets.set(key, `${mark} ${Date.now()}`, 'when-unlocked').catch(() => {});
  return isNew;
}
