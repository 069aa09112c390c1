/*
 * Runs letters through a real chat, stored on a simulated device, against a fake server that
 * remembers each envelope by its id. `startChat` builds the two without joining them: until
 * `connect` is called, a letter is stored but its sending fails. The tests then cut the sending
 * short or change what the server answers, and compare the letters left on the device with the
 * envelopes that arrived.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { copyOfDevice, type DeviceContent, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { voiceBlobs } from '@/core/storage/media/blob-store';
import { listSocialLettersFor, removeSocialLetter } from '@/model/letters/letter-store';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { withdrawOutgoingEnvelope } from '../../letters/withdrawals';
import { newChat, newFriend } from '../conversation/conversation.fixture';

const friend = newFriend();
const content = { title: 'For you', text: 'All will be well.', mode: 'support' } as const;
const voice = { mime: 'audio/mp4', duration: 2, bytes: 3, base64: 'AAEC' } as const;

let phone: DeviceContent;

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  phone = copyOfDevice();
});

/** Takes an envelope that comes again, as long as it is the same. `session` is what it says of a letter to open together. */
function newServer(owner: string, session = {}) {
  const boxes = new Map<string, SealedBox>();
  return {
    send: vi.fn(async (_peer: string, id: string, _kind: string, box: SealedBox) => {
      // An id may come twice only with the same ciphertext. A retry that sealed its letter anew
      // would therefore fail here, not pass as a harmless repeat.
      if (boxes.has(id) && boxes.get(id)!.ciphertext !== box.ciphertext)
        throw new Error('Another envelope has this id');
      boxes.set(id, box);
    }),
    async supportCreate(id: string, peer: string) {
      return { owner, peer, id, revoked: false, hidden: false };
    },
    async socialCreateSession(id: string, peer: string) {
      // `session` is spread last, so that a test can override the unsettled defaults; with `{}`
      // the letter is free to leave.
      const sessions = [{ id, owner, peer, delivered: false, ownReadyUntil: 0, peerReadyUntil: 0, ...session }];
      return { serverTime: 5, intents: [], matches: [], sessions };
    },
    close() {},
    received: () => [...boxes.values()].map(box => friend.open(box, owner)),
  };
}

async function startChat(session?: object) {
  const { chat, identity } = await newChat(friend);
  await chat.load();
  const server = newServer(identity.publicKey, session);
  const connect = (to = server) => {
    chat.server = to as unknown as ServerClient;
  };
  return { chat, identity, server, connect, letters: () => listSocialLettersFor(identity) };
}

test.each(['killed', 'one failure'] as const)('a letter leaves once, whichever write is the last (%s)', async kind => {
  // `landed` is the point at which writing fails, and `tries` comes anew from each round. If every
  // round returns 7, the rounds 0 to 7 run, and the loop ends at 8.
  for (let landed = 0, tries = 0; landed <= tries; landed++) {
    resetDevice(phone);
    const before = await startChat();
    before.connect();
    const saved = vi.fn();
    tries = await withFailingWrite(landed, kind, () => before.chat.letters.sendSocial(content, { voice }, saved));
    // Copied before the chat closes, so that nothing closing does can reach the state from which
    // the second chat starts.
    const left = copyOfDevice();
    before.chat.close();
    resetDevice(left);

    const { chat, connect, letters } = await startChat();
    // The second chat meets the server of the first, which may hold the envelope already.
    connect(before.server);
    const kept = await letters();
    // `onSaved` runs only after the letter was stored, so its calls, none or one, must match the
    // letters found after the restart.
    expect(kept).toHaveLength(saved.mock.calls.length);
    for (const { id } of kept) await chat.letters.retrySocial(id);
    expect((await letters()).map(({ status }) => status)).toEqual(kept.map(() => 'queued'));
    expect(before.server.received()).toMatchObject(
      kept.map(({ id, time }) => ({ type: 'social', id, time, data: { ...content, voice } })),
    );
  }
});

test('without a connection a letter waits, with the reason, and two callers send it once', async () => {
  const { chat, server, connect, letters } = await startChat();
  await expect(chat.letters.sendSocial(content)).rejects.toThrow('Сначала подключите VPS.');
  const id = (await letters())[0]!.id;
  expect(chat.letters.socialSendError(id)).toContain('Конверт остался на устройстве.');
  // Both calls start without a server. They still succeed, because `transmitSocial` reads
  // `chat.server` only after it has awaited the letter and its withdrawal, and `connect` runs
  // before that.
  const retries = [chat.letters.retrySocial(id), chat.letters.retrySocial(id)];
  // Not too late.
  connect();
  await Promise.all(retries);
  await chat.letters.retrySocial(id);
  expect(server.send).toHaveBeenCalledOnce();
  expect(chat.letters.socialSendError(id)).toBeUndefined();
});

test('a letter that the phone that was lost has sent since does not wait for ever', async () => {
  const { chat, server, connect, letters } = await startChat();
  connect();
  // This refusal has to count as sent before: the letter then becomes 'queued' and the call
  // resolves.
  server.send.mockRejectedValueOnce(new ServerRequestError('This id is taken', 409, { isTaken: true }));
  await chat.letters.sendSocial(content);
  expect(await letters()).toMatchObject([{ status: 'queued' }]);
});

test.each([
  [{ revoked: true }, 0],
  [{ hidden: true }, 0],
  [{ declinedAt: 4 }, 1],
])('a letter that the server knows as settled is not sent (%#)', async (session, left) => {
  const { chat, server, connect, letters } = await startChat(session);
  connect();
  // Only a mode other than 'support' asks `socialCreateSession`, where the overridden session is
  // returned.
  await chat.letters.sendSocial({ ...content, mode: 'together' });
  expect(server.send).not.toHaveBeenCalled();
  expect(await letters()).toHaveLength(left);
});

test('a letter that is being taken back is not sent', async () => {
  const { chat, identity, server, connect, letters } = await startChat();
  await chat.letters.sendSocial(content).catch(() => {});
  const [letter] = await letters();
  await withdrawOutgoingEnvelope(identity, letter!, undefined, () => true, true);
  connect();
  // Resolves without an error, since a pending withdrawal ends the attempt before the server is
  // looked at.
  await chat.letters.retrySocial(letter!.id);
  expect(server.send).not.toHaveBeenCalled();
});

test('nothing stays of a letter that was deleted while it was sent', async () => {
  const { chat, identity, server, connect, letters } = await startChat();
  connect();
  // Deletes the letter in the middle of its sending and then writes a packet, as a late step of
  // the sending might. The cleanup at the end of `transmitSocial` has to find the letter gone and
  // remove this too.
  server.send.mockImplementationOnce(async (_peer, id) => {
    await removeSocialLetter(identity, { peer: friend.key, from: 'me', id });
    await voiceBlobs.set(`roda.history.v1:${identity.publicKey}:${friend.key}:vps-relay:outbox:${id}`, 'packet');
  });
  await chat.letters.sendSocial(content, { voice });
  expect([await letters(), await voiceBlobs.keys()]).toEqual([[], []]);
});
