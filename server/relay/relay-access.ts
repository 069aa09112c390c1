import type { Server } from '../ground/server';
import type { RelayAccess } from './relay';

const HELD_MS = 3_600_000;

type Ground = Pick<Server, 'secret' | 'now'>;

/** A name and a password with which a person can use the relay for a while. The server keeps neither of them. */
export function grantRelayAccess({ secret, now }: Ground, key: string) {
  const expiresAt = now() + HELD_MS;
  const username = `${Math.floor(expiresAt / 1000)}:${secret.derive('relay owner', key).slice(0, 32)}`;
  return { username, credential: secret.derive('relay', username), expiresAt };
}

export function relayAccessOf({ secret, now }: Ground, userName: string): RelayAccess | undefined {
  const [, expiry, owner] = /^(\d{1,12}):([0-9a-f]{32})$/.exec(userName) ?? [];
  if (!owner || Number(expiry) * 1000 <= now()) return undefined;
  return { owner, password: secret.derive('relay', userName) };
}
