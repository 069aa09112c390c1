import { type ConnectionMode, isMode } from '@/core/formats/connection-mode';

export type ServerAction = 'vps-signaling' | 'stun' | 'relay-content' | 'server-queue';

/** What a user can choose. The older modes are still read, yet allow nothing. */
export const MODES: readonly ConnectionMode[] = ['vps-relay'];

/** How this client names itself to the server. */
export const clientPlatform = 'android';

const ALLOWED: Readonly<Record<ConnectionMode, readonly ServerAction[]>> = {
  'vps-relay': ['vps-signaling', 'stun', 'relay-content', 'server-queue'],
  'p2p-vps': [],
  'p2p-offline': [],
};

export function allowsAction(mode: unknown, action: ServerAction): boolean {
  return isMode(mode) && ALLOWED[mode].includes(action);
}

export function assertActionAllowed(mode: unknown, action: ServerAction): void {
  if (!allowsAction(mode, action)) throw new Error('Действие запрещено выбранным режимом связи.');
}
