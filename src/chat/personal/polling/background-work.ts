import type { Messenger } from '../messenger/messenger';

export type BackgroundHub = Pick<Messenger, 'closed' | 'backgroundWork'>;

/** Runs work for which the loop doesn't wait, unless it runs already. What fails is tried again after a later poll. */
export function inBackground(hub: BackgroundHub, name: string, work: () => Promise<void>): void {
  if (!hub.closed) hub.backgroundWork(name, work).catch(() => {});
}
