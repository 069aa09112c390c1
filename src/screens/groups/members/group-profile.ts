import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { sameKeys } from '@/core/crypto/identity';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';

export type GroupProfile = ReturnType<typeof leaseGroupProfile>;

/** The profile whose groups `hub` has: it is asked after every wait, and fails once another one is open. */
export function leaseGroupProfile(hub: GroupHub) {
  const profile = leaseProfile();
  const requireOpen = () => {
    profile.check();
    hub.assertOpen();
  };
  return {
    signal: profile.signal,
    requireOpen,
    isOpen: () => !profile.signal.aborted && !hub.closed,
    async check() {
      const identity = await profile.identity();
      requireOpen();
      if (!sameKeys(identity, hub.identity)) throw new Error('Профиль изменился. Откройте его снова.');
    },
  };
}
