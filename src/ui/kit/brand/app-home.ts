import { createListeners } from '@/basics/listeners';

/** The list of chats, the person's own settings, or where they connect with somebody. */
export type AppHomeTarget = 'chats' | 'profile' | 'connection';

const listeners = createListeners<[AppHomeTarget]>();

/** Leaves whatever is open for the list of chats. Nobody remembers the wish: it reaches those who listen now. */
export function goToAppHome(): void {
  listeners.notify('chats');
}

export function goToAppProfile(): void {
  listeners.notify('profile');
}

export function goToConnection(): void {
  listeners.notify('connection');
}

export function watchAppHome(listener: (target: AppHomeTarget) => void): () => void {
  return listeners.add(listener);
}
