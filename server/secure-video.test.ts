/*
 * Starts one real server and carries the segments of a video through it with the client's own
 * transport, from one person to another, while a third is refused. Each transport sends its
 * requests as one person and takes its ciphertext from a map in memory, so the test can compare
 * what the receiver reads with what the sender held. Order matters: both people join the room
 * before the media binding is prepared, and a video is started before its segments are uploaded,
 * finalized and acknowledged. The end seals a control as one person and opens it as the other.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createSecureMediaV2AuthenticatedControl } from '@/chat/media/streaming/secure-headers';
import { createSecureMediaV2Transport } from '@/chat/media/streaming/secure-transport';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { randomBytes } from '@/platform/random';
import { readSegments, SEGMENTS_TYPE, writeSegments } from './records/video-segments';
import { type RunningServer, startServer } from './start';
import { SecureClient } from './testing/secure-client';
import { connect, randomHex, registeredPerson, someBox } from './testing/test-person';

let server: RunningServer;
beforeAll(async () => {
  // With no folder or port given, the server takes a free port and a temporary folder, which
  // closing it removes. The secure relay is off unless asked for.
  server = await startServer({ development: true, hasSecureRelay: true, log: () => {} });
});
afterAll(() => server.close());

/**
 * Nothing keeps the controller, so this signal never aborts.
 */
const { signal } = new AbortController();

/** The transport of one person, whose segments lie in the memory of the test. */
function transportOf(client: SecureClient, published: unknown[] = []) {
  // The key is a segment's sealedRef. A segment must be put here before its upload, which takes
  // the lookup for granted.
  const held = new Map<string, { part: number; nonce: Buffer; ciphertext: Buffer }>();
  const read = async (response: Response) => {
    // A refusal becomes an error that carries the HTTP status, which the test matches as 403, 409
    // or 410.
    if (response.ok) return response;
    throw new ServerRequestError((await response.json()).error, response.status);
  };
  const transport = createSecureMediaV2Transport({
    async json(path, body) {
      const init = body && { method: 'POST', body: JSON.stringify(body) };
      return (await read(await client.person.request(path, init))).json();
    },
    binary: {
      async upload(path, id, segments) {
        const body = writeSegments(
          id,
          segments.map(({ sealedRef }) => held.get(sealedRef)!),
        );
        const headers = { 'Content-Type': SEGMENTS_TYPE };
        return (
          await read(await client.person.request(path, { method: 'POST', body: new Uint8Array(body), headers }))
        ).json();
      },
      async read(path) {
        const response = await read(await client.person.request(path));
        // The cast lets the decoded parts pass through the transport in their own shape; the test
        // casts them back before comparing.
        return readSegments(Buffer.from(await response.arrayBuffer())) as never;
      },
    },
    publishOpen: async ({ descriptor }) => void published.push(descriptor),
    localDevice: async () => (await client.member()).device,
  });
  return { ...transport, held };
}

it('a video goes to the members of a secure chat while it is still being made, and to nobody else', async () => {
  const names = ['anna', 'boris', 'zoya'];
  const clients = await Promise.all(names.map(async name => new SecureClient(await registeredPerson(name, server))));
  const [anna, boris, zoya] = clients as [SecureClient, SecureClient, SecureClient];
  const pairEpoch = await connect(anna.person, boris.person);
  for (const client of clients) await client.begin();
  const accounts = [anna.account, boris.account].sort() as [string, string];
  const context = { kind: 'peer', accounts, pairEpoch } as const;
  const room = await anna.create(context, [boris]);
  await boris.join(context);

  const binding = await anna.coordinator.prepareMedia(room);
  const checkpoint = { protocol: 'secure-v3', ...binding } as const;
  const id = randomHex(32);
  const address = { sender: anna.account, recipient: boris.account, id, checkpoint, signal };
  // The video ends below these limits: 3 segments of 500 bytes make 1500 of the 3000 reserved, and
  // fill 3 of 4 places.
  const size = { sourceBytes: 9000, reservedBytes: 3000, maxSegments: 4 };
  const published: unknown[] = [];
  const [sending, receiving] = [transportOf(anna, published), transportOf(boris)];
  // The segments are carried and compared but not opened here, so random bytes will do.
  const segments = [0, 1, 2].map(index => {
    const ciphertext = Buffer.from(randomBytes(500));
    sending.held.set(`${index}`, { part: index, nonce: Buffer.from(randomBytes(24)), ciphertext });
    return { index, sealedRef: `${index}`, wireBytes: 500 } as never;
  });
  const box = someBox();
  const { sender, receiver } = { sender: sending.sender, receiver: receiving.receiver };
  expect(await sender.start({ ...address, ...size, box })).toMatchObject({ delivered: false, uploaded: [] });
  expect(published).toMatchObject([{ id, room, control: box }]);
  await sender.upload({ ...address, segments: segments.slice(0, 2) });
  // The answer lists indices above `after`: -1 asks from the very first, and 1 later gives only
  // [2].
  expect(await receiver.status({ ...address, after: -1 })).toMatchObject({ state: 'open', available: [0, 1] });
  // Recovery names the parts that have already arrived, so a sender can go on with index 2.
  expect(await sender.recover!({ ...address, ...size, box })).toMatchObject({ uploaded: [0, 1] });
  await sender.upload({ ...address, segments: segments.slice(2) });
  await sender.finalize({ ...address, actualBytes: 1500, actualSegments: 3, box });
  expect(await receiver.status({ ...address, after: 1 })).toMatchObject({ state: 'final', available: [2], final: box });
  const { parts } = (await receiver.read({ ...address, indices: [0, 2] })) as unknown as ReturnType<
    typeof readSegments
  >;
  expect(parts).toEqual(['0', '2'].map(name => sending.held.get(name)));

  await expect(transportOf(zoya).receiver.status({ ...address, after: -1 })).rejects.toMatchObject({ status: 403 });
  // Only the digest differs from the real checkpoint. The start below also takes a new id, so its
  // 409 can't come from a video that already exists.
  const other = { ...address, checkpoint: { ...checkpoint, policyDigest: 'a'.repeat(64) } };
  await expect(receiver.status({ ...other, after: -1 })).rejects.toThrow('другой контрольной точки');
  await expect(sender.start({ ...other, id: randomHex(32), ...size, box })).rejects.toMatchObject({ status: 409 });

  await receiver.acknowledge(address);
  // Once acknowledged, the same start reports delivery, and the receiver's status ends in 410.
  expect(await sender.start({ ...address, ...size, box })).toMatchObject({ delivered: true });
  await expect(receiver.status({ ...address, after: -1 })).rejects.toMatchObject({ status: 410 });

  // One that is deleted before anybody has it.
  const deleted = { ...address, id: randomHex(32) };
  await sender.start({ ...deleted, ...size, box });
  await anna.person.post('/api/personal/revoke', { peer: boris.account, id: deleted.id });
  await expect(receiver.status({ ...deleted, after: -1 })).rejects.toMatchObject({ status: 410 });

  const identityOf = ({ person }: SecureClient) => ({
    publicKey: person.key,
    secretKey: Buffer.from(person.secretKey).toString('hex'),
    historyKey: '',
  });
  const control = (own: SecureClient, peer: SecureClient, epoch = binding.epoch) =>
    createSecureMediaV2AuthenticatedControl({
      identity: identityOf(own),
      peer: peer.account,
      mode: 'vps-relay',
      time: 1,
      checkpoint: { ...binding, epoch },
      random: randomBytes,
      // This check lets everything pass, so the refusals below come from the box and the
      // checkpoint.
      assertCurrent: async () => {},
    });
  const header = { v: 2, manifest: { id }, contentKey: randomHex(64) } as never;
  const sealed: SealedBox = await control(anna, boris).sealOpen(header, signal);
  expect(await control(boris, anna).openOpen(sealed, signal)).toEqual(header);
  // The box was sealed under binding.epoch, so a reader one epoch ahead must refuse it.
  await expect(control(boris, anna, binding.epoch + 1).openOpen(sealed, signal)).rejects.toThrow('Изменился состав');
  // A sealed opening must not pass for a final control, even with the right keys and epoch.
  await expect(control(boris, anna).openFinal(sealed, signal)).rejects.toThrow('Повреждён итог');
});
