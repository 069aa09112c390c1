import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { CHAT_CLOSED, createShareSlot } from './share-slot';

export type FileScope = ReturnType<typeof createFileScope>;

/** One chat of one profile, with the shares that are ready. */
export function createFileScope() {
  const profile = leaseProfile(CHAT_CLOSED);
  const [single, batch] = [createShareSlot(), createShareSlot()];
  let isClosed = false;
  const drop = () => {
    single.drop();
    batch.drop();
  };
  const close = () => {
    isClosed = true;
    drop();
  };
  return {
    single,
    batch,
    drop,
    isClosed: () => isClosed || profile.signal.aborted,
    check() {
      profile.check();
      if (isClosed) throw new Error(CHAT_CLOSED);
    },
    /** Gives what closes it; a change of the profile does, too. */
    open() {
      profile.signal.addEventListener('abort', close);
      return () => {
        profile.signal.removeEventListener('abort', close);
        close();
      };
    },
  };
}
