import type { Messenger } from '../messenger/messenger';

/** Runs work for which the loop doesn't wait, unless it runs already. What fails is tried again after a later poll. */
export function inBackground(hub: Messenger, name: string, work: () => Promise<void>): void {
  if (!hub.closed) hub.backgroundWork(name, work).catch(() => {});
}
