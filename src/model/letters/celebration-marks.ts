import { createSerialQueue } from '@/basics/serial-queue';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { keyValueStore } from '@/platform/key-value-store';

/** Where the opening of a letter is celebrated, in each place once. */
export type CelebrationSurface = 'letter' | 'chat';

const claims = createSerialQueue();

/**
 * Whether the caller may celebrate that a letter was opened: nobody has before, not even before a restart. `event` is the
 * letter's `socialLetterRef`. Who doesn't want it any more leaves it to the next.
 */
export async function claimCelebration(
  surface: CelebrationSurface,
  event: string,
  isWanted: () => boolean = () => true,
): Promise<boolean> {
  const profile = leaseProfile();
  const { publicKey } = await profile.identity();
  const key = `roda.envelope-celebration.v1:${publicKey}:${surface}:${event}`;
  return claims.run(key, async () => {
    const isTaken = (await profile.wait(keyValueStore.getItem(key))) === '1';
    if (isTaken || !isWanted()) return false;
    await profile.wait(keyValueStore.setItem(key, '1'));
    return isWanted();
  });
}
