import { useEffect, useRef, useState } from 'react';
import { incomingShares } from '@/platform/shared-content';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { isEntryHidden, useEntryLock } from '../entry-lock/entry-lock';
import { createShareDesk, type ShareDesk } from './share-desk';
import type { Share } from './share-inbox';
import { ShareSheet } from './share-sheet';

/** Asks to whom something goes that another app has shared into this one. On a locked app it waits. */
export function SharedIn() {
  const messenger = useMessengerSource();
  const hub = useHub(hub => (hub?.identity ? hub : undefined));
  const isHidden = isEntryHidden(useEntryLock());
  const desk = useRef<ShareDesk>(undefined);
  const [share, setShare] = useState<Share>();
  useEffect(() => {
    if (!hub) return;
    const own = createShareDesk(hub, setShare);
    desk.current = own;
    const unwatch = messenger.watch(own.deliver);
    return () => {
      unwatch();
      own.close();
      setShare(undefined);
    };
  }, [hub, messenger]);
  useEffect(() => {
    if (!hub || isHidden) return;
    // What can't be read now waits for the next look.
    const look = () => void desk.current?.look().catch(() => {});
    look();
    return incomingShares.watch(look);
  }, [hub, isHidden]);
  if (!share || !desk.current) return null;
  const { send, discard } = desk.current;
  return (
    <ShareSheet
      key={share.id}
      share={share}
      onSend={async publicKey => {
        await send(share, publicKey);
        messenger.current().open(publicKey);
      }}
      onClose={() => void discard(share)}
    />
  );
}
