import { expect, test } from 'vitest';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { newServer, startChat } from '../changes/peer-server.fixture';
import { idOf } from '../conversation/conversation.fixture';
import { receivePacket } from '../reception/receive-packet';
import { describe } from './call-sessions.fixture';

test('where no calls can be held none is placed, and one that comes is missed at once', async () => {
  await nativeProfile.initialize();
  const server = newServer();
  const { chat, identity, friend } = await startChat(server);
  Object.assign(server, { callProtocol: async () => 2 });
  await expect(chat.calls.start(true)).rejects.toThrow('Не удалось начать звонок. Попробуйте снова.');
  expect(chat.calls.call).toMatchObject({ phase: 'ended', reason: 'Не удалось начать звонок. Попробуйте снова.' });
  const offer = friend.packet(identity.publicKey, 'offer', { ...describe('offer', idOf(100)) }, idOf(1));
  expect(await receivePacket(chat, offer)).toBe(true);
  expect(chat.hooks.missed).toHaveBeenCalledWith(idOf(100), offer.time, false);
  expect(chat.calls.call.phase).toBe('ended');
  expect(server.calls).toBe(0);
});
