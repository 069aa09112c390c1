import type { Identity } from '@/core/crypto/identity';
import type { SecureChatContext } from '@/native/secure-engine/records';
import type { ServerClient } from '@/net/api/client/server-client';
import type { SecureMigrationCheck } from '../coordinator/contracts';
import type { SecureChatTarget } from './target';

export type SessionServices = {
  /** Fails while something of the ordinary chats would be left behind when that of `context` becomes secure. */
  beforeMigration(owner: string, context: SecureChatContext): Promise<SecureMigrationCheck>;
  /** Resolves once the chat is secure. Asked only while every chat must be. */
  prepareChat(owner: string, target: SecureChatTarget): Promise<void>;
  /** Looks after all chats that are to become secure. Asked only while every chat must be. */
  prepareChats(owner: string): Promise<void>;
  /** The server must not take a new device while it still trusts an old one of this phone. */
  flushRetirements(identity: Identity, client: ServerClient): Promise<void>;
};

let provided: SessionServices | undefined;

export function provideSecureSessions(services: SessionServices): void {
  provided = services;
}

export function sessionServices(): SessionServices {
  if (!provided) throw new Error('SECURE_SESSIONS_NOT_PROVIDED');
  return provided;
}
