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
};

const none: Statuses = {
  ready: false,
  ownCount: 0,
  hasStatus: () => false,
  hasUnseenStatus: () => false,
  createStory() {},
  openOwn() {},
  openPeer() {},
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

export function openContactStories(key: string): void {
  statuses.openPeer(key);
}
