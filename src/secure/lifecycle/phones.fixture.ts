import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { restartableServer } from '@/chat/personal/phones.fixture';

/** The app as it will be once every chat must be secure, and a server with the relay for that. */
export async function startSecureServer() {
  /** For the phones that start from now on. */
  const requireSecureChats = async (isRequired: boolean) => {
    const switches = { SECURE_MESSAGING_REQUIRED: isRequired, SECURE_BROADCASTS_DISABLED: isRequired };
    vi.doMock('@/net/api/fence/secure-switches', () => switches);
    // Only an import puts a mock into its place: of two that wait for one, either may win.
    await import('@/net/api/fence/secure-switches');
  };
  await requireSecureChats(true);
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder, { hasSecureRelay: true });
  return {
    ...server,
    requireSecureChats,
    provideMore: provideSecureChats,
    async close() {
      vi.doUnmock('@/net/api/fence/secure-switches');
      await server.close();
      await rm(folder, { recursive: true });
    },
  };
}

/** What the app hands in when it starts, and can't find in a test. */
async function provideSecureChats(): Promise<void> {
  const { provideSecureSessions } = await import('@/secure/protocol/chat/session-services');
  const { secureProfileLifecycle } = await import('@/secure/protocol/profile/lifecycle');
  const chats = await import('./automatic/service');
  const { clearWayForChat } = await import('./migration/clear-way');
  provideSecureSessions({
    flushRetirements: secureProfileLifecycle.flushRetirements,
    beforeMigration: clearWayForChat,
    prepareChat: chats.automaticallyPrepareSecureChat,
    prepareChats: chats.synchronizeAutomaticSecureChats,
  });
}
