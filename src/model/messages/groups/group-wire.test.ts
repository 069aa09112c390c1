/*
 * Seals group messages with real keys and reads them back as each member would. A wire from
 * createGroupWire is turned into the archive row of one reader, which decodeGroupArchive then
 * opens; the refusals come from changing single fields of such a row. Rows of format 1 are built
 * by hand from a packet sealed for one person. The last test covers how a wire is stored on the
 * device and opened again.
 */
import { expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { digestFile } from '@/core/crypto/codecs';
import { type Identity, makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { type PeerPacket, seal } from '@/core/crypto/sealed-packets';
import { randomBytes } from '@/platform/random';
import { createGroupWire, decodeGroupArchive, type GroupWire, sealGroupPayload } from './group-wire';
import { openStoredWire, storedWire } from './stored-wire';

const [anna, boris, vera] = [0, 1, 2].map(() => makeIdentity(randomBytes)) as [Identity, Identity, Identity];
/**
 * The sender stands between the two others, with epochs 1, 2 and 3 in this order, so a mixed-up
 * order or membership shows in the results.
 */
const members = [boris, anna, vera].map(({ publicKey }, index) => ({ publicKey, epoch: idOf(index + 1) }));
const epochOf = ({ publicKey }: Identity) => members.find(member => member.publicKey === publicKey)!.epoch;
const request = {
  groupId: idOf(50),
  revision: 4,
  epoch: epochOf(anna),
  kind: 'text' as const,
  messageId: idOf(60),
  time: 1234,
  data: { text: 'Привет' },
  members,
};
/**
 * The sender is the same in all wires, so `epoch` in the request has to stay that of anna.
 */
const write = (parts: Partial<typeof request> | object = {}) =>
  createGroupWire({ ...request, ...parts }, anna, randomBytes, digestFile);

/** The archive row that the server makes of a wire for one member. */
function rowFor(wire: GroupWire, reader: Identity) {
  // The reader must be among the deliveries: a receipt has no capsule for members it doesn't
  // concern, and this would fail for them.
  const capsule = wire.deliveries.find(delivery => delivery.recipient === reader.publicKey)!;
  return {
    format: 2,
    id: wire.id,
    groupId: request.groupId,
    revision: wire.revision,
    sender: anna.publicKey,
    senderEpoch: wire.senderEpoch,
    recipient: reader.publicKey,
    recipientEpoch: epochOf(reader),
    seq: 1,
    createdAt: 1,
    expiresAt: 2,
    kind: wire.kind,
    capsule: { nonce: capsule.nonce, ciphertext: capsule.ciphertext },
    payload: wire.payload,
  };
}
/**
 * The epoch is what the reader believes to be the own membership; the row has to name the same
 * one.
 */
const read = (row: object, reader: Identity, epoch = epochOf(reader)) =>
  decodeGroupArchive(row as Record<string, unknown>, reader, request.groupId, epoch, digestFile);

test('every member, the sender too, reads what was sealed once', async () => {
  const wire = await write();
  expect(wire.deliveries.map(delivery => delivery.recipient)).toEqual(members.map(member => member.publicKey));
  for (const reader of [anna, boris, vera]) {
    const { packet, remote } = await read(rowFor(wire, reader), reader);
    // The key and digest from the capsule don't get into the packet's data. Recipients come from
    // the payload and leave out the sender, though the sender has a delivery as well.
    expect(packet).toEqual({
      v: 1,
      id: wire.id,
      from: anna.publicKey,
      to: reader.publicKey,
      mode: 'vps-relay',
      time: 1234,
      type: 'text',
      data: {
        text: 'Привет',
        recipients: [boris.publicKey, vera.publicKey],
        messageId: request.messageId,
        groupId: request.groupId,
        revision: 4,
        senderEpoch: epochOf(anna),
        recipientEpoch: epochOf(reader),
      },
    });
    expect(remote).toMatchObject({ format: 2, wireId: wire.id, payloadKey: wire.payloadKey });
    // Both fields must be absent, not just undefined; toMatchObject would let extra fields pass.
    expect('file' in remote || 'encryptionRecipient' in remote).toBe(false);
  }
});

test('a receipt goes to the sender and the author that it answers', async () => {
  const wire = await write({ kind: 'receipt', data: { targetAuthor: vera.publicKey } });
  expect(wire.deliveries.map(delivery => delivery.recipient)).toEqual([anna.publicKey, vera.publicKey]);
  // The capsules are narrowed, but the sealed list of recipients isn't: it still names boris and
  // vera.
  expect((await read(rowFor(wire, vera), vera)).packet.data.recipients).toHaveLength(2);
});

test('a streaming video keeps the id and key that its parts were sealed under', async () => {
  const videoReservation = { id: idOf(70), key: 'a'.repeat(64) };
  expect(await write({ videoReservation })).toMatchObject({ id: idOf(70), payloadKey: videoReservation.key });
});

test('rows that were tampered with are refused', async () => {
  const wire = await write();
  const row = rowFor(wire, boris);
  // Sealed with the right key, so it would decrypt. What gives it away is the digest in the
  // capsule, which was made of the other payload.
  const swapped = sealGroupPayload({ v: 2 }, wire.payloadKey, randomBytes);
  // One character over the limit. The size is checked before the digest is computed, hence the
  // error about the content and not about the key.
  const long = { nonce: wire.payload.nonce, ciphertext: 'a'.repeat(1_400_001) };
  // Each row differs from a good one in the named field only. An `expiresAt` of 1 equals
  // `createdAt`, and a row must expire later than it was created; revision 5 contradicts the 4
  // sealed in the capsule.
  for (const [failure, parts] of [
    ['Сообщение относится к другому общему чату.', { recipientEpoch: idOf(9) }],
    ['Сообщение относится к другому общему чату.', { expiresAt: 1 }],
    ['Неизвестная версия истории общего чата.', { format: 3 }],
    ['Повреждённый ключ общего чата.', { payload: swapped }],
    ['Повреждённый ключ общего чата.', { revision: 5 }],
    ['Повреждённое содержимое общего чата.', { payload: long }],
    ['Проверка подлинности сообщения не пройдена. Сверьте ключи.', { sender: vera.publicKey }],
  ] as const) {
    await expect(read({ ...row, ...parts }, boris), failure).rejects.toThrow(failure);
  }
});

test('old rows are read by their recipient, and by the sender through the copy of another member', async () => {
  const packet: PeerPacket = {
    v: 1,
    id: idOf(80),
    from: anna.publicKey,
    to: boris.publicKey,
    mode: 'vps-relay',
    time: 5,
    type: 'text',
    data: {
      groupId: request.groupId,
      revision: 4,
      messageId: idOf(60),
      senderEpoch: epochOf(anna),
      recipientEpoch: epochOf(boris),
      text: 'Старое',
    },
  };
  const { capsule, payload, ...common } = rowFor(await write(), boris);
  // Format 1 has no capsule and payload: the nonce and ciphertext of the whole packet lie in the
  // row itself.
  const row = { ...common, format: 1, id: packet.id, ...seal(packet, anna, randomBytes) };
  expect((await read(row, boris)).packet).toEqual(packet);

  // The same box, now addressed to its sender. It was sealed for boris, so `encryptionRecipient`
  // has to name him for the sender to open it.
  const own = {
    ...row,
    recipient: anna.publicKey,
    recipientEpoch: epochOf(anna),
    encryptionRecipient: boris.publicKey,
  };
  expect((await read(own, anna)).packet).toEqual(packet);
  // The own copy belongs only to the membership that sent it.
  await expect(read({ ...own, recipientEpoch: idOf(9) }, anna, idOf(9))).rejects.toThrow(
    'Повреждённое старое сообщение общего чата.',
  );
  // With the key of the wrong person the box opens neither as an own one nor as one from that
  // person, so it counts as damaged.
  await expect(read({ ...own, encryptionRecipient: vera.publicKey }, anna)).rejects.toThrow(
    'Повреждена очередь отправки.',
  );
  // This box does open, but as one that boris wrote to anna. It can't stand in for a message of
  // her own and gets a different error.
  const answer = seal({ ...packet, from: boris.publicKey, to: anna.publicKey }, boris, randomBytes);
  await expect(read({ ...own, ...answer }, anna)).rejects.toThrow('Очередь относится к другому профилю.');
});

test('a wire waits on the device with its text and key sealed, and is the same when it comes out', async () => {
  const wire: GroupWire = { ...(await write()), notify: false };
  const stored = storedWire(wire, anna, randomBytes);
  // Filtering names the text that leaked if the test fails, without searching the stored string by
  // hand.
  expect([wire.payloadKey, 'Привет'].filter(secret => stored.includes(secret))).toEqual([]);
  // Earlier versions have sealed the whole.
  for (const text of [stored, encryptLocal(wire, anna, randomBytes)]) {
    // Compared as JSON, so that the order of the fields counts too, which toEqual would ignore.
    expect(JSON.stringify(openStoredWire(text, anna))).toBe(JSON.stringify(wire));
  }
  expect(() => openStoredWire(stored, boris)).toThrow();
});
