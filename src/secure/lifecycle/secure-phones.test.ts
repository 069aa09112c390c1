import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { groupOfPhones, startGroupPhone } from '@/chat/groups/phones.fixture';
import { connectPhones, restartableServer } from '@/chat/personal/phones.fixture';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';

let folder = '';
let server: Awaited<ReturnType<typeof restartableServer>>;

/** As the app will be once every chat must be secure. */
beforeAll(async () => {
  const switches = { SECURE_MESSAGING_REQUIRED: true, SECURE_BROADCASTS_DISABLED: true };
  vi.doMock('@/net/api/fence/secure-switches', () => switches);
  folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  server = await restartableServer(folder, { hasSecureRelay: true });
});
afterAll(async () => {
  vi.doUnmock('@/net/api/fence/secure-switches');
  await server.close();
  await rm(folder, { recursive: true });
});

/** With what the app hands in when it starts. */
async function startSecurePhone(name: string, content?: DeviceContent) {
  const phone = await startGroupPhone(name, server, content);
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
  return phone;
}

test('a text that is written too early stays in the field, and goes once the other one has come', async () => {
  const anna = await startSecurePhone('Anna');
  let boris = await startSecurePhone('Boris');
  await connectPhones(anna, boris);
  const { conversation } = await anna.dialog(boris);
  const left = boris.kill();

  const accepted = vi.fn();
  const draft = { stamp: '1' } as never;
  const early = conversation.sendText('Hello', undefined, {}, { draft, accepted });
  early.catch(() => {});
  await new Promise(resolve => setTimeout(resolve, 3000));
  expect([accepted.mock.calls, await anna.texts(boris)]).toEqual([[], []]);
  boris = await startSecurePhone('Boris', left);
  await early;
  await vi.waitFor(async () => expect(await boris.texts(anna)).toEqual(['Hello']), 20_000);

  const groupId = await groupOfPhones([anna, boris]);
  await (await boris.chat(groupId)).sendText('To all');
  const chat = await anna.chat(groupId);
  await vi.waitFor(() => expect(chat.messages.map(({ text }) => text)).toEqual(['To all']), 20_000);
  for (const phone of [anna, boris]) phone.kill();
}, 120_000);
