import { afterEach, beforeEach, expect, test } from 'vitest';
import { unhex } from '@/core/crypto/codecs';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { pairEpoch } from '@/core/storage/history/pair-state';
import { type SharedContact, saveSharedContact } from '@/model/contacts/contact-list';
import { type RunningServer, startServer } from '../../../../server/start';
import {
  randomHex,
  registeredPerson,
  sendMessage,
  someBox,
  type TestPerson,
} from '../../../../server/testing/test-person';
import { ServerClient } from '../client/server-client';

let server: RunningServer;
let client: ServerClient;
let anna: TestPerson;
let boris: TestPerson;

/** Anna is this device; Boris speaks to the server from elsewhere. They are connected by a code of Anna's. */
beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  server = await startServer({ development: true, log: () => {} });
  const { secretKey, publicKey } = await getIdentity();
  anna = await registeredPerson('Anna', server, unhex(secretKey));
  boris = await registeredPerson('Boris', server);
  client = new ServerClient(server.url, anna.token, 'vps-relay', anna.instance);
  client.bindOutboundOwner(publicKey);
  const { code } = (await client.createContactCode(randomHex(32), 'Anna')) as { code: string };
  await boris.post('/api/contact-codes/claim', { code, name: 'Boris', automatic: true });
  await client.contactCodes();
});
afterEach(async () => {
  client.close();
  await server.close();
});

test('they write to each other until one leaves', async () => {
  const [sent, id] = [someBox(), randomHex(32)];
  await client.send(boris.key, id, 'message', sent, { wake: 'message' });
  expect((await boris.get('/api/inbox')).body.items).toMatchObject([
    { sender: anna.key, id, kind: 'message', ...sent },
  ]);
  expect(await client.revokePendingPersonal(boris.key, id)).toEqual({ ok: true });
  expect((await boris.get('/api/inbox')).body.items).toEqual([]);

  const answer = await sendMessage(boris, anna, pairEpoch(anna.key, boris.key));
  const item = { sender: boris.key, id: answer.id };
  expect(await client.inbox(boris.key)).toMatchObject([item]);
  await client.ackBatch([item, item]);
  expect(await client.inbox()).toEqual([]);

  await boris.post('/api/contacts/remove', { peer: anna.key, id: randomHex(32) });
  const { removals, blocks } = client.receptionPrivacy();
  expect(await removals).toMatchObject({ items: [{ peer: boris.key, active: false }] });
  expect(await blocks).toEqual({ peers: [] });
  await client.syncContactRemovals();
  await expect(client.send(boris.key, randomHex(32), 'message', sent)).rejects.toThrow('Контакт удалён.');
});

test.each([true, false])('files arrive as they were sent, with bytes on the way: %s', async binary => {
  const parts = [0, 1].map(part => ({ part, ...someBox(2000) }));
  const file = { id: randomHex(32), bytes: 300_000, parts: 2, ...someBox() };

  await client.beginFile(boris.key, file.id, file.bytes, file.parts, someBox());
  expect(await client.putFileParts(file.id, parts, { binary })).toEqual({ ok: true, uploaded: [0, 1] });
  const { nonce, ciphertext } = parts[1]!;
  const query = `sender=${anna.key}&id=${file.id}`;
  expect((await boris.get(`/api/files/part?${query}&part=1`)).body).toEqual({ nonce, ciphertext });

  await boris.post('/api/files/start', { recipient: anna.key, pairEpoch: pairEpoch(anna.key, boris.key), ...file });
  await boris.post('/api/files/parts', { id: file.id, parts });
  expect(await client.fileStatus(boris.key, file.id, { includeParts: true })).toMatchObject({
    ready: true,
    uploaded: [0, 1],
  });
  expect(await client.filePart(boris.key, file.id, 1)).toEqual({ nonce, ciphertext });
  expect(await client.fileParts(boris.key, file.id, [1, 0])).toEqual([parts[1], parts[0]]);
});

test('each sees whether the other is there and types', async () => {
  const report = { visible: true, busy: false, instance: anna.instance };
  const contacts = [{ publicKey: boris.key, mode: 'vps-relay' }] as const;
  expect(await client.presence(contacts, report)).toMatchObject({
    peers: [{ publicKey: boris.key, state: 'offline' }],
  });
  await boris.post('/api/presence', { ...report, instance: boris.instance, paged: true, peers: [] });
  expect(await client.presence(contacts, report)).toMatchObject({ peers: [{ state: 'online' }] });

  await boris.post('/api/typing', { peer: anna.key, instance: boris.instance, seq: 1, active: true });
  expect(await client.typing({ peer: boris.key })).toEqual({ peers: [boris.key] });
});

test('the support, which writes of a full cache, becomes a contact', async () => {
  const reply = await client.cacheWarning({ episodeId: randomHex(32), language: 'ru' });
  expect(await saveSharedContact((reply as { peer: SharedContact }).peer)).toBe('added');
});

test('what the app reads at its start is understood', async () => {
  const signal = new AbortController().signal;
  const letter = { owner: anna.key, peer: boris.key, id: randomHex(32) };
  expect(await client.socialState()).toMatchObject({ sessions: [] });
  expect(await client.socialSync([letter])).toMatchObject({ sessions: [letter] });
  expect(await client.supportSync([letter])).toEqual([{ ...letter, revoked: false, hidden: false, missing: true }]);
  expect(await client.linkPreview(server.url)).toBeNull();
  expect(await client.map2gisCapabilities(signal)).toBeNull();
  expect(await client.mapYandexCapabilities(signal)).toBeNull();
  expect(await client.mediaV2Protocol()).toMatchObject({ protocol: 2 });
  expect(await client.getNativeInvitations()).toMatchObject({
    enabled: false,
    invitationUrl: expect.stringMatching(/\/web$/),
  });
  expect(await client.getQualityAccess()).toMatchObject({ dedicated: false, limits: { revision: 1 } });
  expect(await client.getMediaPolicy()).toMatchObject({ photo: 'high' });
  expect(await client.getStoryPolicy()).toMatchObject({ photo: '1280' });
  expect(await client.getCallRouting()).toMatchObject({ routing: 'direct-preferred' });
  expect(await client.getVoicePolicy()).toMatchObject({ bitrate: 48 });
  expect(await client.callProtocol(boris.key)).toBe(2);
});
