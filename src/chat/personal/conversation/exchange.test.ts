import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import { type RunningServer, startServer } from '../../../../server/start';
import { connect, registeredPerson, type TestPerson } from '../../../../server/testing/test-person';

let server: RunningServer;
beforeAll(async () => {
  server = await startServer({ development: true, log: () => {} });
});
afterAll(() => server.close());

/** A phone of its own: every module with state is loaded anew for it. */
async function openChat(owner: TestPerson, peer: TestPerson, epoch: string, content?: DeviceContent) {
  vi.resetModules();
  const { copyOfDevice, resetDevice, sealed } = await import('@/core/crypto/profile/device.fixture');
  const { nativeProfile } = await import('@/core/crypto/profile/native-profile');
  const { setPairState } = await import('@/core/storage/history/pair-state');
  const { newChat } = await import('./conversation.fixture');
  resetDevice(content);
  await nativeProfile.initialize();
  if (!content) {
    const keys = { publicKey: owner.key, secretKey: Buffer.from(owner.secretKey).toString('hex') };
    const identity = { ...keys, historyKey: 'c'.repeat(64) };
    const token = sealed(owner.token, identity);
    await nativeProfile.commit(identity, owner.login, server.url, [[`roda.auth.v1:${owner.key}:${server.url}`, token]]);
  }
  await setPairState(owner.key, peer.key, { epoch, active: true, cleaned: true });
  const { chat, shown } = await newChat({ key: peer.key } as never);
  await chat.load();
  return { chat, shown, copyOfDevice, connect: () => chat.connectServer(server.url) };
}

type Chat = Awaited<ReturnType<typeof openChat>>;
const textsOf = ({ shown }: Chat) => shown.messages.map(({ text, status }) => `${text} (${status})`);

test('a text that was stored as the app was killed arrives once, and the answer comes back', async () => {
  const [anna, boris] = [await registeredPerson('Anna', server), await registeredPerson('Boris', server)];
  const epoch = await connect(anna, boris);
  const killed = await openChat(anna, boris, epoch);
  await expect(killed.chat.sendText('Hello')).rejects.toThrow('Сообщение осталось на устройстве.');
  killed.chat.close();

  const ofAnna = await openChat(anna, boris, epoch, killed.copyOfDevice());
  const ofBoris = await openChat(boris, anna, epoch);
  await ofAnna.connect();
  await ofBoris.connect();
  await vi.waitFor(() => expect(textsOf(ofBoris)).toEqual(['Hello (delivered)']));
  await ofBoris.chat.sendText('Hello to you');
  await vi.waitFor(() => {
    for (const chat of [ofAnna, ofBoris]) {
      expect(textsOf(chat)).toEqual(['Hello (delivered)', 'Hello to you (delivered)']);
    }
  });
  for (const { chat } of [ofAnna, ofBoris]) await chat.closeAndWait();
});
