/** How two devices reach each other. Stored keys and packets carry these texts. */
export type ConnectionMode = 'p2p-offline' | 'p2p-vps' | 'vps-relay';

/** What a user can choose. */
export const MODES: readonly ConnectionMode[] = ['vps-relay'];

export function isMode(value: unknown): value is ConnectionMode {
  return value === 'p2p-offline' || value === 'p2p-vps' || value === 'vps-relay';
}
