import { beforeEach, expect, test, vi } from 'vitest';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { loadVoice } from '@/core/storage/media/voice-store';
import { listSocialLetters, socialLettersKey } from '@/model/letters/letter-store';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { cutAtEachWrite, newServer, type Started, startChat } from '../changes/peer-server.fixture';
import { idOf, newFriend } from '../conversation/conversation.fixture';
import { receivePacket } from './receive-packet';

const friend = newFriend();
const voice = { mime: 'audio/mp4', duration: 1000, bytes: 3, base64: 'AQID' };
const letter = { title: 'For you', text: 'Listen', mode: 'support' };

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

/** `known` says what the server knows of the letter at each question. */
function receiveLetter({ chat, identity }: Started, data: object, known = () => ({}), time = 1000): Promise<boolean> {
  const supportSync = async () => [
    { owner: friend.key, peer: friend.key, id: idOf(1), revoked: false, hidden: false, ...known() },
  ];
  Object.assign(chat.server as ServerClient, { supportSync });
  return receivePacket(chat, { ...friend.packet(identity.publicKey, 'social', data as never), time });
}

test('an envelope is there once, with its recording, wherever its reception was cut', async () => {
  const data = { ...letter, voice };
  await cutAtEachWrite(
    'killed',
    friend,
    cut => receiveLetter(cut, data),
    async next => {
      expect(await receiveLetter(next, data)).toBe(true);
      expect(await listSocialLetters()).toMatchObject([
        { id: idOf(1), from: 'peer', status: 'delivered', title: 'For you' },
      ]);
      expect(await loadVoice(next.identity, friend.key, 'peer', idOf(1))).toMatchObject(voice);
      expect(next.chat.hooks.socialReceived).toHaveBeenCalledTimes(1);
      expect(next.received().at(-1)).toMatchObject({ type: 'receipt', data: { messageId: idOf(1) } });
    },
  );
});

test.each([
  ['revoked', 1, 0],
  ['revoked', 2, 0],
  // The user had it, but its sender hasn't heard of that yet.
  ['hidden', 1, 1],
])('an envelope that is %s at the question no. %i is not shown', async (fate, place, receipts) => {
  const started = await startChat(newServer(friend));
  const asked = vi.fn((): object => ({ [fate]: asked.mock.calls.length >= place }));
  expect(await receiveLetter(started, { ...letter, voice }, asked)).toBe(true);
  expect(started.chat.hooks.socialReceived).not.toHaveBeenCalled();
  expect(started.received()).toHaveLength(receipts);
  expect(await listSocialLetters()).toEqual([]);
  await expect(loadVoice(started.identity, friend.key, 'peer', idOf(1))).rejects.toThrow();
});

test('another letter under the same id does not replace the first', async () => {
  const started = await startChat(newServer(friend));
  await receiveLetter(started, letter);
  await expect(receiveLetter(started, { ...letter, text: 'Changed' })).rejects.toThrow('другие данные');
  expect(await listSocialLetters()).toMatchObject([{ text: 'Listen' }]);
});

test('a letter from a phone whose clock is a month ahead is there at once, and once', async () => {
  const started = await startChat(newServer(friend));
  const sent = Date.now() + 30 * 86_400_000;
  for (let turn = 0; turn < 2; turn++) expect(await receiveLetter(started, letter, undefined, sent)).toBe(true);
  const [received, ...others] = await listSocialLetters();
  expect(others).toEqual([]);
  expect(Math.abs(received!.time - Date.now())).toBeLessThan(60_000);
});

test('nobody fills the places that the mailbox has for the letters of others', async () => {
  const [boris, vera] = [await startChat(newServer(friend)), await startChat(newServer(newFriend()))];
  const { identity } = boris;
  const held = Array.from({ length: 450 }, (_, number) => {
    return { ...letter, id: idOf(number + 2), peer: friend.key, from: 'peer', time: 1, status: 'delivered' };
  });
  device.disk.set(socialLettersKey(identity), encryptLocal(held, identity, randomBytes));
  await expect(receiveLetter(boris, letter)).rejects.toThrow('Достигнут лимит');
  const missing = [{ owner: vera.chat.peer, peer: vera.chat.peer, id: idOf(1), revoked: false, hidden: false }];
  Object.assign(vera.chat.server as ServerClient, { supportSync: async () => missing });
  const packet = newFriend().packet(identity.publicKey, 'social', letter);
  expect(await receivePacket(vera.chat, { ...packet, from: vera.chat.peer, time: 1000 })).toBe(true);
  expect(await listSocialLetters()).toHaveLength(451);
});
