import { useEffect, useRef } from 'react';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { watchCover } from '@/model/contacts/own-profile/cover';
import { appState } from '@/platform/app-state';
import { recordingIsActive } from '@/screens/media/recording/recording-activity';
import { useHub } from '@/screens/shell/messenger-context';
import { deliverCover } from './cover-delivery';

const INTERVAL_MS = 15_000;

/** Brings the own cover to all contacts while it is mounted: in quiet moments, and to each of them once. */
export function ProfileCoverRuntime(): null {
  const hub = useHub(hub => hub);
  // Whoever can be written to from now on gets it at once.
  const reachable = useHub(hub => (hub ? reachablePeers(hub) : ''));
  const look = useRef(() => {});
  useEffect(() => {
    if (!hub) return;
    const delivery = startDelivery(hub);
    look.current = delivery.look;
    return delivery.stop;
  }, [hub]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever can be reached again may still lack the cover
  useEffect(() => look.current(), [hub, reachable]);
  return null;
}

function startDelivery(hub: Messenger): { look: () => void; stop: () => void } {
  let isRunning = true;
  let isBusy = false;
  let isWantedAgain = false;
  const isDue = () => isRunning && appState.current === 'active' && !hub.calls.isCalling && !recordingIsActive();
  const deliver = async () => {
    isWantedAgain = isBusy;
    if (isBusy || !isDue()) return;
    isBusy = true;
    do {
      isWantedAgain = false;
      // What failed is tried again at the next look.
      await deliverCover(hub, isDue, () => isRunning).catch(() => {});
    } while (isWantedAgain && isDue());
    isBusy = false;
  };
  const look = () => void deliver();
  const timer = setInterval(look, INTERVAL_MS);
  const unwatch = watchCover(look);
  return {
    look,
    stop() {
      isRunning = false;
      clearInterval(timer);
      unwatch();
    },
  };
}

function reachablePeers({ dialogs, blocked }: Messenger): string {
  const peers = [...dialogs].filter(([peer, { initialized }]) => initialized && !blocked.has(peer));
  return peers
    .map(([peer]) => peer)
    .sort()
    .join();
}
