import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { restartableServer } from '@/chat/personal/phones.fixture';

/** The app as it will be once every chat must be secure, and a server with the relay for that. */
export async function startSecureServer() {
  const switches = { SECURE_MESSAGING_REQUIRED: true, SECURE_BROADCASTS_DISABLED: true };
  vi.doMock('@/net/api/fence/secure-switches', () => switches);
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder, { hasSecureRelay: true });
  return {
    ...server,
    async close() {
      vi.doUnmock('@/net/api/fence/secure-switches');
      await server.close();
      await rm(folder, { recursive: true });
    },
  };
}

/** What the app hands in when it starts; for the phone that was started last. */
export async function provideSecureChats(): Promise<void> {
  const { provideSecureSessions } = await import('@/secure/protocol/chat/session-services');
  const { secureProfileLifecycle } = await import('@/secure/protocol/profile/lifecycle');
  const chats = await import('./automatic/service');
  const { assertSecureMigrationReady } = await import('./migration/gate');
  provideSecureSessions({
    flushRetirements: secureProfileLifecycle.flushRetirements,
    beforeMigration: assertSecureMigrationReady,
    prepareChat: chats.automaticallyPrepareSecureChat,
    prepareChats: chats.synchronizeAutomaticSecureChats,
  });
}
