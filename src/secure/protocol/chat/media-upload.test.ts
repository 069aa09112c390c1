/*
 * Runs the voice upload against a relay kept in memory, then reads the recording back through the
 * real download. The relay's map of parts outlives a failed attempt, and so does the stored draft,
 * which is what lets a second attempt continue. The other test checks that a changed audience or
 * recording stops before the relay hears of it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { provideNativeModule } from '@/native/find-module.memory';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { downloadSecureVoice } from './media-download';
import { uploadSecureVoice } from './media-upload';

const [room, phone, id] = ['a'.repeat(64), 'b'.repeat(32), 'c'.repeat(32)];
const checkpoint = { room, device: phone, epoch: 3, policyDigest: 'd'.repeat(64) };
/**
 * Long enough for three parts, which the count of steps in the first test relies on.
 */
const bytes = randomBytes(600_000);
const voice = { mime: 'audio/mp4', duration: 1000, bytes: bytes.length, base64: encodeMediaBase64(bytes) } as const;

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

/** Keeps the parts of one file. */
function newRelay() {
  const parts = new Map<number, object>();
  const request = vi.fn(async (path: string, body?: { index: number }) => {
    const [step, query] = path.slice('/api/secure-messaging/v3/files/'.length).split('?');
    // Reports the parts it holds, as a later attempt needs to know what to leave out.
    if (step === 'start') return { uploaded: [...parts.keys()], committed: false };
    if (step === 'part') parts.set(body!.index, body!);
    if (step === 'read') return parts.get(Number(new URLSearchParams(query).get('index')));
    return { ok: true };
  });
  const steps = () => request.mock.calls.map(([path]) => path.split('/').at(-1)!.split('?')[0]);
  return { relay: { secureMessagingRequest: request } as unknown as ServerClient, request, steps, parts };
}

test('a long recording comes through, and an upload that broke off goes on with the same key', async () => {
  const { relay, request, steps, parts } = newRelay();
  const identity = await getIdentity();
  const send = () => uploadSecureVoice(relay, identity, id, voice, checkpoint, checkpoint);
  // The first call, `start`, is answered as usual. The second stores its part and then fails, as
  // if only the answer had been lost.
  request.mockImplementationOnce(request.getMockImplementation()!).mockImplementationOnce(async (_, body) => {
    parts.set(body!.index, body!);
    throw new Error('Lost');
  });
  await expect(send()).rejects.toThrow('Lost');
  // Not a fixed number: other parts may have been under way when the one failed.
  const stored = parts.size;
  request.mockClear();
  const { secureMedia, ...described } = await send();
  // With one part stored, the second attempt sends `start`, two times `part` and `commit`.
  expect(steps()).toEqual(['start', ...Array(3 - stored).fill('part'), 'commit']);
  expect(described).toEqual({ voice: { mime: 'audio/mp4', duration: 1000, bytes: bytes.length } });

  const owner = identity.publicKey;
  // The download takes its device from this status and needs a fence for the room.
  const status = {
    owner,
    instance: phone,
    revision: 1,
    device: { device: phone },
    fences: [{ contextKey: 'x', room }],
  };
  provideNativeModule('RivuSecureMessaging', { status: async () => JSON.stringify(status) });
  const payload = { type: 'voice', time: 1, data: { ...described, secureMedia } };
  const message = { id, room, sender: owner, senderDevice: phone, own: false, published: true, payload };
  // Parts from both attempts open with the one description, so both were sealed with the same key.
  expect(await downloadSecureVoice(relay, owner, message)).toEqual(voice);
  provideNativeModule('RivuSecureMessaging', null);
});

test('nothing is uploaded for another audience, or in place of another recording', async () => {
  const { relay, steps } = newRelay();
  const identity = await getIdentity();
  const other = { ...checkpoint, policyDigest: 'e'.repeat(64) };
  const send = (pinned = checkpoint, present = checkpoint, recording: typeof voice = voice) =>
    uploadSecureVoice(relay, identity, id, recording, pinned, present);
  await expect(send(checkpoint, other)).rejects.toThrow('Состав получателей черновика изменился.');
  await send();
  // The draft is stored sealed, so the message id can't be read in it.
  expect([...device.blobs.values()].join()).not.toContain(id);
  // Here pinned and present agree, so the first check passes. The draft stored by the upload above
  // still has the earlier digest and stops it.
  await expect(send(other, other)).rejects.toThrow('Состав чата изменился.');
  await expect(send(checkpoint, checkpoint, { ...voice, base64: 'AAAA' })).rejects.toThrow('относится к другому файлу');
  // Four attempts, but only the one that succeeded got as far as the relay.
  expect(steps().filter(step => step === 'start')).toHaveLength(1);
});
