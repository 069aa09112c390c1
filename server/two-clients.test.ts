/*
 * Lets two copies of the app's client code talk through a server in a process of its own, which is
 * killed without warning between the steps. The server keeps its data in one folder and comes back
 * at the same port, so whatever a later step finds must have been on disk. Each phone loads its
 * own set of modules into this test process. What the server prints is collected in `said`, where
 * the phones find the codes for their addresses.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { PeerPacketType, SealedBox } from '@/core/crypto/sealed-packets';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { SealedFilePart } from '@/core/formats/file-part-batch';
import { localServer } from '@/net/local-server';
import { randomHex } from './testing/test-person';

const folder = mkdtempSync(join(tmpdir(), 'rivu-test-'));
/**
 * Goes on across restarts, so later lines stand behind those of earlier runs.
 */
const said: string[] = [];
let server: ChildProcess;

async function startServer(): Promise<void> {
  // The app looks for its server at this address, so the child has to listen at that very port
  // after each restart.
  const { port } = new URL(localServer!);
  server = spawn(process.execPath, ['--import', 'tsx', 'server/main.ts'], {
    env: { ...process.env, RIVU_PORT: port, RIVU_DATA: folder, RIVU_DEVELOPMENT: '1', RIVU_CONSENT: '0' },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  server.stdout!.on('data', (data: Buffer) => said.push(...data.toString().trim().split('\n')));
  // The first output counts as the sign that the server is ready, so it must not print anything
  // before it listens.
  await once(server.stdout!, 'data');
}

async function killServer(): Promise<void> {
  // Listens before the signal is sent, so the exit can't be missed. SIGKILL can't be caught, which
  // leaves the server no chance to finish or to close its database. Waiting for the end also frees
  // the port for the next one.
  const ended = once(server, 'exit');
  server.kill('SIGKILL');
  await ended;
}

/** Nothing may be lost by it, and nobody has to do more than try again. */
async function restartServer(): Promise<void> {
  await killServer();
  await startServer();
}

beforeAll(startServer);
// The server goes first, since it still works in the folder.
afterAll(async () => {
  await killServer();
  rmSync(folder, { recursive: true });
});

/** A phone of its own: every module with state is loaded anew for it. */
async function openPhone(name: string) {
  // Only modules imported after this are new, hence the imports inside the function. Those of one
  // phone share their state with each other, but not with the other phone.
  vi.resetModules();
  vi.doMock('@/net/local-server', () => ({ localServer }));
  // Imported for its effect alone, and ahead of the profile.
  await import('@/core/crypto/profile/device.fixture');
  const { nativeProfile, provideProfileServices, random } = await import('@/core/crypto/profile/native-profile');
  const { secureProfileLifecycle } = await import('@/secure/protocol/profile/lifecycle');
  const { requestRegistrationEmail, verifyRegistrationEmail } = await import('@/account/service/confirmation');
  const { createAccount } = await import('@/account/session/registration');
  const { accessClient } = await import('@/net/api/access/access-client');
  const contacts = await import('@/model/contacts/contact-list');
  const packets = await import('@/core/crypto/sealed-packets');

  provideProfileServices({ lifecycle: secureProfileLifecycle, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  const login = name.toLowerCase();
  const email = `${login}@example.org`;
  const { id } = await requestRegistrationEmail(login, email, undefined);
  // The output of the child arrives at some later time. Until then `findLast` finds nothing, the
  // access to it throws, and `waitFor` tries again. Of a line like `x: y` the part `y` is the
  // code.
  const code = await vi.waitFor(() => said.findLast(line => line.includes(email))!.split(': ')[1]!);
  const emailToken = await verifyRegistrationEmail(login, id, code);
  await createAccount({ login, password: `the words of ${name}`, displayName: name, email, emailToken });

  const identity = await nativeProfile.getIdentity();
  const client = await accessClient(localServer!, 'vps-relay');
  return {
    name,
    key: identity.publicKey,
    client,
    ...contacts,
    seal: (to: string, id: string, type: PeerPacketType, data: object) =>
      packets.seal(
        { v: 1, id, from: identity.publicKey, to, mode: 'vps-relay', time: Date.now(), type, data: { ...data } },
        identity,
        random,
      ),
    open: (from: string, box: SealedBox) => packets.open(box, identity, from).data,
  };
}

type Phone = Awaited<ReturnType<typeof openPhone>>;
type InboxItem = SealedBox & { sender: string; id: string };

async function write(from: Phone, to: Phone, text: string): Promise<void> {
  // The same id goes into the sealed packet and beside it, in the open.
  const id = randomHex(32);
  await from.client.send(to.key, id, 'message', from.seal(to.key, id, 'text', { text }));
}

/** Takes everything out of the inbox. */
async function receive(phone: Phone): Promise<unknown[]> {
  const items = (await phone.client.inbox()) as InboxItem[];
  // Acknowledged items are gone from the inbox, so a second call gives an empty list. An empty
  // batch isn't sent at all.
  if (items.length) await phone.client.ackBatch(items.map(({ sender, id }) => ({ sender, id })));
  return items.map(item => phone.open(item.sender, item));
}

async function connect(one: Phone, other: Phone): Promise<void> {
  const { code } = (await one.client.createContactCode(randomHex(32), one.name)) as { code: string };
  // The code has been handed out but not used yet: it must outlive the kill.
  await restartServer();
  await other.client.claimContactCode(code, other.name);
  for (const phone of [one, other]) {
    const { items } = (await phone.client.contactCodes()) as { items: { state: string; peer: Phone }[] };
    // The arrays must be of equal length, so this holds only for phones that have no other contact
    // codes.
    expect(items).toMatchObject([{ state: 'accepted' }]);
    expect(await phone.saveSharedContact(items[0]!.peer as never)).toBe('added');
  }
}

/**
 * Sends parts in pairs and breaks off once, before part 10. The file therefore has to come to an
 * even number of parts, and to more than ten.
 */
async function sendFile(from: Phone, to: Phone, bytes: Buffer): Promise<void> {
  const id = randomHex(32);
  const parts = Math.ceil(bytes.length / FILE_PART_BYTES);
  const digest = createHash('sha256').update(bytes).digest('hex');
  const header = from.seal(to.key, id, 'attachment', { name: 'film.mp4', id, parts, digest });
  // Beginning again with the same id doesn't start over: it tells which parts the server already
  // has.
  const begin = async () =>
    ((await from.client.beginFile(to.key, id, bytes.length, parts, header)) as { uploaded: number[] }).uploaded;
  const sealPart = (part: number): SealedFilePart => {
    // `subarray` stops at the end of the buffer, so the last part may be shorter.
    const base64 = bytes.subarray(part * FILE_PART_BYTES, (part + 1) * FILE_PART_BYTES).toString('base64');
    return { part, ...from.seal(to.key, id, 'file-part', { index: part, base64 }) };
  };

  await begin();
  for (let part = 0; part < parts; part += 2) {
    if (part === 10) {
      await killServer();
      // With no server there the upload has to fail, and it leaves no trace: the list below ends
      // with part 9, though part 10 was tried.
      await expect(from.client.putFileParts(id, [sealPart(part)], { binary: true })).rejects.toThrow();
      await startServer();
      expect(await begin()).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]);
      // Announced while parts are still missing; the upload then goes on with part 10.
      await from.client.announceFile(id);
    }
    await from.client.putFileParts(id, [sealPart(part), sealPart(part + 1)], { binary: true });
  }
}

async function receiveFile(phone: Phone, from: Phone): Promise<{ digest: unknown; received: string }> {
  // Takes just the first item, so the inbox must have been emptied of messages before.
  const [header] = (await phone.client.inbox()) as InboxItem[];
  const { id, parts, digest } = phone.open(from.key, header!) as { id: string; parts: number; digest: string };
  const received = createHash('sha256');
  for (let part = 0; part < parts; part += 2) {
    if (part === 10) await restartServer();
    for (const box of await phone.client.fileParts(from.key, id, [part, part + 1])) {
      // The hash is fed piece by piece and depends on the order, so parts have to come back in the
      // order in which they were asked for.
      received.update(Buffer.from(phone.open(from.key, box).base64 as string, 'base64'));
    }
  }
  // Acknowledged only after the last part has been read, as the server is killed halfway and still
  // has to have the file.
  await phone.client.ack(from.key, id);
  return { digest, received: received.digest('hex') };
}

it('two people meet, write, send a film and part, while the server is killed again and again', async () => {
  const anna = await openPhone('Anna');
  // Anna's account was made before this kill, and all that follows relies on it.
  await restartServer();
  const boris = await openPhone('Boris');
  await connect(anna, boris);
  expect(await boris.listContacts()).toMatchObject([{ publicKey: anna.key, name: 'Anna' }]);

  await write(anna, boris, 'Привет!');
  await restartServer();
  expect(await receive(boris)).toEqual([{ text: 'Привет!' }]);
  await write(boris, anna, 'И тебе!');
  await restartServer();
  expect(await receive(anna)).toEqual([{ text: 'И тебе!' }]);
  // The message that Boris acknowledged before the last kill must not come back after it.
  expect(await receive(boris)).toEqual([]);

  await sendFile(anna, boris, randomBytes(5 * 2 ** 20));
  const { digest, received } = await receiveFile(boris, anna);
  // One digest was sealed into the header by Anna, the other computed from the parts that Boris
  // opened.
  expect(received).toBe(digest);

  await anna.client.removeContact(boris.key, randomHex(32));
  await restartServer();
  for (const phone of [anna, boris]) {
    // Boris did nothing himself: he learns of the removal by this call, after a restart in
    // between.
    await phone.client.syncContactRemovals();
    expect(await phone.listContacts()).toEqual([]);
  }
  // The server refuses as well, so an empty contact list on the phone isn't all that keeps him
  // from writing.
  await expect(write(boris, anna, 'Ты здесь?')).rejects.toThrow('Контакт удалён.');
});
