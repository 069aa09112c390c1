/*
 * Tests the group upload from end to end, against a fake server that keeps the sealed parts it
 * gets. The start helper opens a chat and answers the file and message requests; what the server
 * holds is then opened with the message's key and compared by digest with the bytes that went in.
 * The cases cover the forms of sending, broken uploads, compaction, recordings, early messages and
 * cleaning up. The blobs of the device fixture outlive a closed hub, so a new hub on the same
 * client plays the restart.
 */
import { xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { expect, test, vi } from 'vitest';
import { decodeBase64, digestFile, encodeMediaBase64, encodeUtf8, hex, unhex } from '@/core/crypto/codecs';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { device, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import type { Attachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES, partCount } from '@/core/formats/attachment-limits';
import type { SealedFilePart } from '@/core/formats/file-part-batch';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { openGroupPayload, sealGroupPayload } from '@/model/messages/groups/group-wire';
import { readReelSendProgress } from '../../media/transfer/send-progress';
import { withReceipt } from '../activity/archive-controls';
import { groupOf, newGroupChat, newHub, newPerson, refusal } from '../groups.fixture';
import { filePart, writeBlob } from '../sending/blob-space';
import { stableWire } from '../sending/wire';
import { compactLegacySharedPart } from './part-compaction';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const group = groupOf([anna, boris]);
/**
 * The names follow the order of the steps, so the two lists have to be changed together.
 */
const [SEND, START, PART, PARTS] = ['send', 'files/start', 'files/part', 'files/parts'].map(
  step => `/api/groups/history/${step}`,
) as [string, string, string, string];

/**
 * Two full parts and a rest of 1000 bytes make three parts. Without the shifted term the pattern
 * would repeat every 256 bytes, and misplaced bytes could go unnoticed.
 */
const bytes = Uint8Array.from({ length: 2 * FILE_PART_BYTES + 1000 }, (_, at) => (at * 7) ^ (at >> 9));
const photo: Attachment = {
  ...{ name: 'Photo.jpg', mime: 'image/jpeg', kind: 'image' },
  ...{ bytes: bytes.length, parts: partCount(bytes.length), digest: await digestFile(bytes) },
};
/**
 * The bytes and the digest are those of the photo, so photo.digest serves as the expected value
 * for the video too.
 */
const video: Attachment = { ...photo, name: 'Video.mp4', mime: 'video/mp4', kind: 'video' };

/** Keeps what it gets of a file, and takes a message when it has the whole of it. */
async function start(offer: object = {}) {
  const opened = await newGroupChat(anna, group);
  const { server } = opened;
  const held = new Map<number, SealedBox>();
  // Indexes in lost are refused, and batches notes which parts came together in one request, in
  // order of arrival.
  const file = { held, lost: new Set<number>(), batches: [] as number[][] };
  const keep = (parts: readonly SealedFilePart[]) => {
    // One lost part refuses the whole request before any of it is kept, as if the batch had not
    // arrived.
    if (parts.some(({ part }) => file.lost.has(part))) throw refusal(500);
    for (const { part, nonce, ciphertext } of parts) held.set(part, { nonce, ciphertext });
    file.batches.push(parts.map(({ part }) => part));
    // The reply names the parts taken, which the client compares with what it sent in a batch.
    return { ok: true, uploaded: parts.map(({ part }) => part) };
  };
  // The list is made anew from what is held, so a second start tells what an earlier attempt has
  // brought. The offer is spread last and could replace it.
  server.answers[START] = () => ({ uploaded: [...held.keys()], ...offer });
  server.answers[PART] = ({ body }) => keep([body]);
  server.answers[PARTS] = ({ body }) => keep((body as { parts: SealedFilePart[] }).parts);
  server.answers[SEND] = () => ({ seq: 1, createdAt: 5, expiresAt: 9e12 });
  // The byte form has a client method of its own and doesn't go through the answers above, so it
  // is replaced on the client and keeps its parts in the same map.
  const putGroupFileParts = async (_group: string, _id: string, parts: SealedFilePart[]) => keep(parts);
  Object.assign(server.client, { putGroupFileParts, supportsGroupFourPartUpload: true });
  return { ...opened, file };
}

/** The digest of what a member gets who opens all parts. */
function received(held: ReadonlyMap<number, SealedBox>, payloadKey: string): Promise<string> {
  // A part that never came leaves zeros here, and the digest then differs.
  const whole = new Uint8Array(bytes.length);
  for (const box of held.values()) {
    const part = openGroupPayload(box, payloadKey) as { index: number; base64: string };
    // The place comes from the index inside the sealed content and not from the map's key, so a
    // part sealed under a wrong index would spoil the digest.
    whole.set(decodeBase64(part.base64), part.index * FILE_PART_BYTES);
  }
  return digestFile(whole);
}

/**
 * The second row of the table adds one unknown field to this offer, and the client then falls back
 * to single parts.
 */
const json = { filePartBatch: { v: 1, maxParts: 2, maxBodyBytes: 1_500_000 } };
const binary = {
  ...json,
  filePartBinaryBatch: { v: 1, maxParts: 2, maxBodyBytes: 720_000, format: 'rivu-parts-v1' },
  groupFilePartUpload4: 1,
};
test.each<[string, Attachment, object, number[][]]>([
  ['one by one', photo, {}, [[0], [1], [2]]],
  ['one by one, of another offer', photo, { filePartBatch: { ...json.filePartBatch, more: 1 } }, [[0], [1], [2]]],
  ['two by two', photo, json, [[0, 1], [2]]], // biome-ignore format: the parts of a request
  ['in bytes', photo, binary, [[0, 1], [2]]], // biome-ignore format: the parts of a request
  ['from memory', video, binary, [[0, 1], [2]]], // biome-ignore format: the parts of a request
])('a file is there before its message, sent %s', async (way, attachment, offer, batches) => {
  const { chat, server, file } = await start(offer);
  // The spy still calls through. Clearing it lets the count below begin with this send.
  const read = vi.spyOn(chat.hub.storage, 'blobGet').mockClear();
  await chat.sendAttachment(attachment, bytes);
  const [message] = chat.messages;
  expect(message).toMatchObject({ status: 'queued', attachment, remote: { file: { bytes: bytes.length, parts: 3 } } });
  expect(await received(file.held, message!.remote!.payloadKey!)).toBe(photo.digest);
  expect(file.batches).toEqual(batches);
  // The reads of clear parts show which source was used: none for the video in memory, one for
  // each of the three parts otherwise.
  expect(read.mock.calls.filter(([key]) => key.includes(':part:')).length).toBe(way === 'from memory' ? 0 : 3);
  // The message must be the last request, after all parts of its file.
  expect(server.requests.at(-1)!.path).toBe(SEND);
  expect(readReelSendProgress(chat, message!.id)).toMatchObject({ phase: 'complete', percent: 100 });
});

test('an upload that broke off goes on after a restart with the same bytes', async () => {
  const { hub, chat, server, file } = await start(json);
  // Parts 0 and 1 travel together and are taken; the second request, with part 2 alone, is
  // refused.
  file.lost.add(2);
  await expect(chat.sendAttachment(photo, bytes)).rejects.toThrow('No.');
  expect(readReelSendProgress(chat, chat.messages[0]!.id)).toMatchObject({ phase: 'failed' });
  // The box was stored before its request went out, so it is on the device although the server
  // refused it.
  const sealed = [...device.blobs].find(([key]) => key.endsWith(':shared:2'))![1]!;
  hub.close();
  file.lost.clear();
  // Emptied in place, because the server's answers write to this same array.
  file.batches.length = 0;

  const next = await newHub(server.client);
  await next.initialize();
  const reopened = next.conversations.get(group.id)!;
  await reopened.retry(reopened.messages[0]!.id);
  expect(reopened.messages).toMatchObject([{ status: 'queued' }]);
  // The server names 0 and 1 as uploaded, so only part 2 is sent after the restart.
  expect(file.batches).toEqual([[2]]);
  // Sealing anew would give another ciphertext, so equality shows that the stored box was sent.
  const isSame = file.held.get(2)!.ciphertext === (decryptLocal(sealed, anna) as SealedBox).ciphertext;
  expect(isSame).toBe(true);
  expect(await received(file.held, reopened.messages[0]!.remote!.payloadKey!)).toBe(photo.digest);
});

test('a file that is not what it says is refused, and leaves nothing behind', async () => {
  const { chat } = await start();
  // The place is reserved before the blobs are counted, so whatever that may store doesn't disturb
  // the comparison.
  const place = chat.reserveOutgoing();
  const before = device.blobs.size;
  // The bytes lack the first one, so neither their size nor their digest is that of the photo.
  await expect(chat.sendAttachment(photo, bytes.slice(1), {}, undefined, place)).rejects.toThrow('контрольная сумма');
  expect([chat.messages, device.blobs.size]).toEqual([[], before]);
  // The place is still held, for another try.
  await chat.sendAttachment(photo, bytes, {}, undefined, place);
  expect(chat.messages).toMatchObject([{ id: place.id, status: 'queued' }]);
});

test('a part that was once sealed too long for the server is sealed again, once', async () => {
  const { chat, file, server } = await start();
  // The start fails before any part is prepared. That leaves a message with a wire, but no sealed
  // part that could win over the one planted below.
  server.answers[START] = () => {
    throw refusal(500);
  };
  await expect(chat.sendAttachment(photo, bytes)).rejects.toThrow('No.');
  const [message] = chat.messages;
  const wire = await stableWire(chat, message!);
  if (wire.format !== 2) throw new Error('An older wire.');
  const content = {
    v: 2,
    groupId: group.id,
    wireId: wire.id,
    index: 0,
    base64: await filePart(chat, message!, photo, 0),
  };
  // Sealed in the ordinary way, this content stays below the bound, so the length of the box below
  // comes from its padding alone.
  expect(sealGroupPayload(content, wire.payloadKey, () => new Uint8Array(24)).ciphertext.length).toBeLessThan(710_000);
  const nonce = new Uint8Array(24);
  // JSON permits spaces at the end, so the content still parses to the same values. 10,000 spaces
  // make the hex text 20,000 characters longer.
  const padded = encodeUtf8(JSON.stringify(content) + ' '.repeat(10_000));
  const tooLong = {
    nonce: hex(nonce),
    ciphertext: hex(xsalsa20poly1305(unhex(wire.payloadKey), nonce).encrypt(padded)),
  };
  // The box has to lie under the key of part 0: the compaction compares it with its argument, and
  // the retry further down finds it there.
  await writeBlob(chat, `${chat.blobPrefix}wire:${wire.id}:shared:0`, tooLong);
  const compact = await compactLegacySharedPart(chat, wire, message!, 0, tooLong);
  expect(compact.ciphertext.length).toBeLessThan(710_000);
  // A second sealing would draw another nonce, so the same one shows that the stored copy was
  // taken.
  expect((await compactLegacySharedPart(chat, wire, message!, 0, tooLong)).nonce).toBe(compact.nonce);

  server.answers[START] = () => ({ uploaded: [] });
  await chat.retry(message!.id);
  // The whole upload goes by way of the compact copy as well, although the long box is still the
  // one stored for this part.
  expect(file.held.get(0)!.nonce).toBe(compact.nonce);
  expect(await received(file.held, wire.payloadKey)).toBe(photo.digest);
});

test('a recording travels as a file, and its digest with the message', async () => {
  const { chat, file } = await start(json);
  const recording = {
    mime: 'audio/mp4',
    duration: 1000,
    bytes: bytes.length,
    base64: encodeMediaBase64(bytes),
  } as const;
  await chat.sendVoice(recording);
  const { voice, remote, status } = chat.messages[0]!;
  // The base64 text is split off, because the message is expected to keep only the description of
  // the recording.
  const { base64, ...described } = recording;
  expect({ voice, status }).toEqual({ voice: described, status: 'queued' });
  // Its digest equals that of the photo, since both are made of the same bytes.
  expect(remote).toMatchObject({ voiceDigest: photo.digest, file: { bytes: bytes.length, parts: 3 } });
  expect(await received(file.held, remote!.payloadKey!)).toBe(photo.digest);
});

test('others see a photo while it uploads, and the next one may start', async () => {
  const { hub, chat, server } = await start({ ...json, progressiveFiles: 1 });
  // The hub's setting, the server's offer and the delivery field of the attachment are all needed;
  // without one of them there would be no early message.
  hub.progressiveFiles = true;
  await chat.sendAttachment({ ...photo, delivery: { v: 1 } }, bytes);
  const steps = server.requests.map(({ path }) => path).filter(path => path.startsWith('/api/groups/history/'));
  // Counted from the first start: the early message goes out before any part. Three parts at two a
  // request then make two requests, and the final message closes the row.
  expect(steps.slice(steps.indexOf(START))).toEqual([START, SEND, PARTS, PARTS, SEND]);
  expect(server.sent(SEND)).toMatchObject([{ early: true }, { kind: 'attachment' }]);
  expect(server.sent(SEND)[1]).not.toHaveProperty('early');
  expect(chat.messages).toMatchObject([{ status: 'queued' }]);
});

test('wherever the app is killed, a photo is sent once it has a message, and else leaves nothing', async () => {
  const { hub, server, file, chat: first } = await start();
  hub.close();
  // One part is enough here, which keeps down the number of writes and with it the number of
  // rounds.
  const small = bytes.subarray(0, 1000);
  const meta = { ...photo, bytes: 1000, parts: 1, digest: await digestFile(small) };
  const ends = new Set<number>();
  // Each round lets one more write succeed before the kill. The loop ends with the first round in
  // which no write was left to fail.
  for (let landed = 0, wasKilled = true; wasKilled; landed++) {
    // Somebody else changes the group before the photo is out: it is sealed anew.
    const revision = landed + 2;
    // The first send of a round still carries the old revision. It is refused with 409, and by
    // then the server has the new group, so the wire must be made again.
    server.answers[SEND] = ({ body }) => {
      server.groups = [{ ...group, revision }];
      if ((body as { revision: number }).revision !== revision) throw refusal(409);
      return { seq: revision, createdAt: 5, expiresAt: 9e12 };
    };
    const before = await newHub(server.client);
    await before.initialize();
    const chat = before.conversations.get(group.id)!;
    const known = chat.messages.length;
    const tries = await withFailingWrite(landed, 'killed', async () => {
      // The hub closes whether the send succeeds or fails, so the next one starts alone on the
      // device's blobs.
      await chat.sendAttachment(meta, small).finally(() => before.close());
    });
    wasKilled = tries > landed;
    const next = await newHub(server.client);
    await next.initialize();
    const reopened = next.conversations.get(group.id)!;
    // Cleaning up goes on after the start, so the blobs can be counted only when it is done and no
    // wire is waiting or under way.
    await vi.waitFor(() => expect(reopened.begunFiles.areCleared).toBe(true));
    await vi.waitFor(() => expect([...reopened.sentWires.ids, ...reopened.departures.attempts.keys()]).toEqual([]));
    expect(reopened.messages.every(({ status }) => status === 'queued')).toBe(true);
    ends.add(reopened.messages.length - known);
    next.close();
    // What remains is exactly one clear part for each message of the chat; sealed parts and
    // waiting wires must be gone.
    const held = [...device.blobs].filter(([key, value]) => value !== null && key.includes(first.blobPrefix));
    expect(held.map(([key]) => key).filter(key => !key.endsWith(':part:0'))).toEqual([]);
    expect(held).toHaveLength(reopened.messages.length);
    // The next round sends a new file, and parts left over from this one would be reported as
    // uploaded.
    file.held.clear();
  }
  // A set keeps the order of insertion: the earliest kills leave no message, later ones a message
  // that is sent, and no round gives two.
  expect([...ends]).toEqual([0, 1]);
});

test('a file that all have got is still sent until the server confirms it, and nothing of it waits then', async () => {
  const { chat, server } = await start();
  // The good answer is kept aside, to be put back for the second try.
  const { [SEND]: answer } = server.answers;
  server.answers[SEND] = async () => {
    // The others were faster than the answer, which got lost.
    const receipt = { from: boris.publicKey, time: 1, isRead: false };
    // The receipt is stored before the request fails, so the message counts as received by the
    // other member while its own send is unconfirmed.
    await chat.commit([withReceipt(chat.messages[0]!, receipt)]);
    throw refusal(500);
  };
  await expect(chat.sendAttachment(photo, bytes)).rejects.toThrow('No.');
  server.answers[SEND] = answer!;
  // A failed send may leave a pause behind; clearing it lets the flush try again at once.
  chat.departures.pauses.clear();
  chat.outbox.flushOutbox();
  await vi.waitFor(() => expect(chat.messages).toMatchObject([{ status: 'delivered', remote: { seq: 1 } }]));
  // The clear parts belong to the message and may stay. Whatever else is under the chat's prefix
  // belonged to the sending and has to go.
  const left = async () => (await attachmentBlobs.keys(chat.blobPrefix)).filter(key => !key.includes(':part:'));
  await vi.waitFor(async () => expect(await left()).toEqual([]));
});
