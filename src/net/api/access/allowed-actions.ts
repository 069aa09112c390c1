import { type ConnectionMode, isMode } from '@/core/formats/connection-mode';

export type ServerAction = 'vps-signaling' | 'stun' | 'relay-content' | 'server-queue';

/** The older modes are still read, yet allow nothing. */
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
