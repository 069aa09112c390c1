import { useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';

/** What screens may know and ask of statuses, the photos and videos that last a day. */
export type Statuses = {
  /** Until then nobody has any. */
  readonly ready: boolean;
  /** The own ones, with those that are still being saved. */
  readonly ownCount: number;
  hasStatus(peer: string): boolean;
  hasUnseenStatus(peer: string): boolean;
  createStory(): void;
  openOwn(): void;
  /** Shows those of a contact, or the own ones for the own key. */
  openPeer(key: string): void;
  /** Whatever of them is on screen goes. */
  close(): void;
};

const none: Statuses = {
  ready: false,
  ownCount: 0,
  hasStatus: () => false,
  hasUnseenStatus: () => false,
  createStory() {},
  openOwn() {},
  openPeer() {},
  close() {},
};

const listeners = createListeners();
let statuses = none;

/** Handed in by who shows them, and again after every change; nothing once they can't be shown any more. */
export function provideStatuses(provided?: Partial<Statuses>): void {
  statuses = { ...none, ...provided };
  listeners.notify();
}

export function useStatuses(): Statuses {
  return useSyncExternalStore(listeners.add, () => statuses);
}

/** Whether a person has statuses, and any that weren't seen. Who asks isn't drawn again for those of somebody else. */
export function useStatusOf(peer: string | undefined): 'seen' | 'unseen' | undefined {
  const read = () => {
    if (peer === undefined || !statuses.hasStatus(peer)) return undefined;
    return statuses.hasUnseenStatus(peer) ? 'unseen' : 'seen';
  };
  return useSyncExternalStore(listeners.add, read);
}

export function openContactStories(key: string): void {
  statuses.openPeer(key);
}

export function closeStories(): void {
  statuses.close();
}
