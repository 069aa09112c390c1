import type { ReactNode } from 'react';
import type { CallOverlay } from '@/ui/kit/windows/sequenced-modal';
import { entryLock, isEntryHidden } from '../entry-lock/entry-lock';
import { LockableWindow } from '../entry-lock/lockable-window';

/** What every window of the kit has around its content. */
export const callOverlay: CallOverlay = {
  CallOverlayHost: ({ children }: { children: ReactNode }) => <LockableWindow>{children}</LockableWindow>,
  useCallOverlayWindowEnabled: () => true,
  // The way back would change what nobody may see now.
  useCallOverlayRequestClose: onRequestClose => event => {
    if (!isEntryHidden(entryLock())) onRequestClose?.(event);
  },
};
