/*
 * Sends requests through a real client to a local test server to show which ordinary writes the
 * guard lets leave. The native engine is replaced by a stub that reports one upgraded contact, so
 * the verdicts come from the real fence. The server's list of requests proves whether a refused
 * write stayed on the device. Server and client are new for each test, because a client remembers
 * its uploads and its owner.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { seal } from '@/core/crypto/sealed-packets';
import { provideNativeModule } from '@/native/find-module.memory';
import { type FaultyServer, replies, startFaultyServer } from '@/net/test-server/faulty-server';
import { randomBytes } from '@/platform/random';
import type { RequestBody } from '../client/request';
import { ServerClient } from '../client/server-client';
import { authorizeLegacyRtc } from './call-signal-permit';
import { LegacyWriteBlockedError } from './legacy-write-fence';

const [secure, ordinary, groupId, file] = ['2'.repeat(64), '3'.repeat(64), '7'.repeat(32), 'f'.repeat(32)] as const;
/**
 * Gives a new array on each call, because the client finds the context of a binary body by the
 * array object and not by its content.
 */
const bytes = () => new Uint8Array(8);

let server: FaultyServer;
let client: ServerClient;

/** The profile has a secure chat with one contact, and nothing else. */
beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  // The fence needs a well-formed instance, a revision, `ready` and all three lists; otherwise it
  // would fail with INVALID_SECURE_STATUS instead of deciding.
  const status = { instance: '9'.repeat(32), revision: 1, ready: true, fences: [], authorities: [] };
  provideNativeModule('RivuSecureMessaging', {
    // The owner is echoed because the fence refuses a status that belongs to another key than the
    // one it asked about.
    status: async (owner: string) => JSON.stringify({ owner, ...status, upgradedPeers: [secure] }),
  });
  server = await startFaultyServer(replies({}));
  client = new ServerClient(server.url, 'c'.repeat(64), 'vps-relay');
});

afterEach(async () => {
  provideNativeModule('RivuSecureMessaging', null);
  client.close();
  await server.close();
});

test.each<[string, (to: string) => RequestBody]>([
  ['/api/envelope', recipient => ({ recipient, kind: 'message' })],
  ['/api/envelope', recipient => ({ recipient, kind: 'signal' })],
  ['/api/files/start', recipient => ({ recipient, id: file })],
  ['/api/groups/send', recipient => ({ groupId, capsules: [{ recipient }] })],
  ['/api/groups/history/files/part', recipient => ({ groupId, recipient })],
  ['/api/groups/history/send', recipient => ({ groupId, deliveries: [{ recipient }] })],
  ['/api/admin/broadcast/send', recipient => ({ deliveries: [{ recipient }] })],
  ['/api/stories/files/start', peer => ({ id: file, recipients: [{ peer }] })],
  [
    '/api/groups/history/files/parts',
    to => {
      // The context is tied to this very array before the request, since a binary batch can't name
      // its group or recipients itself.
      const batch = bytes();
      client.legacyBinaryContext.set(batch, { kind: 'group', groupId, recipients: [to] });
      return batch;
    },
  ],
])('%s leaves only for those whose chat is ordinary (%#)', async (path, body) => {
  // The refusal comes first, so the empty list shows that nothing left. The same path with the
  // other contact then brings the count to exactly one, which rules out a guard that blocks
  // everything.
  await expect(client.request(path, body(secure))).rejects.toThrow(LegacyWriteBlockedError);
  expect(server.requests).toEqual([]);
  await client.request(path, body(ordinary));
  expect(server.requests).toHaveLength(1);
});

test('the parts of an upload are judged by whom it began for', async () => {
  // Both starts must come before the parts and the commit, because the guard remembers the
  // audience only then. They share one id on purpose: the two kinds of upload are kept under
  // different keys.
  await client.request('/api/files/start', { recipient: ordinary, id: file });
  await client.request('/api/stories/files/start', { recipients: [{ peer: ordinary }], id: file });
  await client.request('/api/files/part', { id: file });
  await client.request('/api/stories/commit', { id: file });
  expect(server.requests).toHaveLength(4);

  // This contact has no secure chat, so the fence would let the start pass. It fails because the
  // id is already remembered for somebody else.
  const another = { recipient: '4'.repeat(64), id: file };
  await expect(client.request('/api/files/start', another)).rejects.toThrow('LEGACY_UPLOAD_AUDIENCE_CHANGED');
  // Nobody remembers these: they may be for anyone.
  for (const body of [{ id: 'e'.repeat(32) }, bytes()]) {
    // With neither a remembered audience nor a `pairScope`, the guard asks for an audience without
    // recipients, and the one upgraded contact is enough to block that.
    await expect(client.request('/api/files/parts', body)).rejects.toThrow(LegacyWriteBlockedError);
  }
  await expect(client.request('/api/groups/history/files/parts', bytes())).rejects.toThrow('Неверный адрес');
  // The scope now supplies the peer for an unknown upload, so bytes like those refused above may
  // leave.
  client.pairScope = { peer: ordinary };
  await client.request('/api/files/parts', bytes());
  // Four requests from the beginning and this last one: the refused ones in between added none.
  expect(server.requests).toHaveLength(5);
});

test('only so many uploads are remembered', () => {
  // The loop runs from 0 to 256 and so adds 257 uploads. The last one exceeds the limit, and the
  // oldest key, `0`, gives way.
  for (let upload = 0; upload <= 256; upload++) client.rememberLegacyUpload(`${upload}`, { kind: 'audience' });
  expect([...client.legacyUploads.keys()]).toHaveLength(256);
  expect(client.legacyUploads.has('0')).toBe(false);
});

test('a call reaches a contact whose chat is secure, by the permit of its signal', async () => {
  const identity = await getIdentity();
  const id = 'a'.repeat(32);
  const packet = { v: 1, id, from: identity.publicKey, to: secure, mode: 'vps-relay', time: 1 } as const;
  const box = seal({ ...packet, type: 'ringing', data: { session: id } }, identity, randomBytes);
  const signalContext = authorizeLegacyRtc(identity, secure, box);
  const envelope = { recipient: secure, id, kind: 'signal', ...box };
  // A signal with a permit is judged by the permit instead of the fence, which would block this
  // contact.
  await client.request('/api/envelope', envelope, { signalContext });
  expect(server.requests).toHaveLength(1);
  // Only the kind differs. The permit no longer counts, the fence decides, and the contact's
  // secure chat blocks the write.
  const message = { ...envelope, kind: 'message' };
  await expect(client.request('/api/envelope', message, { signalContext })).rejects.toThrow(LegacyWriteBlockedError);
});
