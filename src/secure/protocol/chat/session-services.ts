import type { Identity } from '@/core/crypto/identity';
import type { ServerClient } from '@/net/api/client/server-client';
import type { SecureCoordinatorArchive } from '../coordinator/contracts';

export type SessionServices = Pick<SecureCoordinatorArchive, 'beforeMigration'> & {
  /** The server must not take a new device while it still trusts an old one of this phone. */
  flushRetirements(identity: Identity, client: ServerClient): Promise<void>;
};

let provided: SessionServices | undefined;

/** Without `beforeMigration` no chat becomes secure: nobody could tell whether something of it would be left behind. */
export function provideSecureSessions(services: SessionServices): void {
  provided = services;
}

export function sessionServices(): SessionServices {
  if (!provided) throw new Error('SECURE_SESSIONS_NOT_PROVIDED');
  return provided;
}
