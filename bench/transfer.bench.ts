/*
 * Times `uploadFile` with a stored file of 20 MB against a loop that loads, seals, stores and
 * sends one part after another. Both read the same saved attachment and talk through the same
 * client to a small HTTP server in this process. That server keeps nothing and confirms each part
 * it finds in a batch, so every run uploads the file from its start.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { mediaWireCrypto } from '@/chat/media/transfer/packet-crypto';
import { Conversation } from '@/chat/personal/conversation/conversation';
import type { ConversationHooks } from '@/chat/personal/conversation/hooks';
import { uploadFile } from '@/chat/personal/media/outgoing/file-upload';
import { digestFile } from '@/core/crypto/codecs';
import { makeIdentity } from '@/core/crypto/identity';
import { signedInDevice } from '@/core/crypto/profile/device.fixture';
import type { Attachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { loadFilePart, saveAttachment } from '@/core/storage/media/attachment-store';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { compare } from './compare';

// A file that lies on the device, from the call to the moment at which the server has all of it.

const SIZE = 20 * 2 ** 20;
const id = '1'.repeat(32);

/** Takes every file anew, and forgets it. */
const server = createServer(async (request, response) => {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  const body = Buffer.concat(chunks);
  const isBatch = request.url === '/api/files/parts';
  const uploaded: number[] = [];
  // A batch has 24 bytes in front, then for each part a head of 32 bytes and the content. The head
  // starts with the part's number and has the content's length at byte 28. With 1,000 bytes in the
  // first part, the second head is at 24 + 32 + 1,000 = 1,056. Other addresses skip the loop and
  // confirm no part.
  for (let at = 24; isBatch && at < body.length; at += 32 + body.readUInt32BE(at + 28))
    uploaded.push(body.readUInt32BE(at));
  const offers = {
    filePartBatch: { v: 1, maxParts: 2, maxBodyBytes: 1_500_000 },
    filePartBinaryBatch: { v: 1, maxParts: 2, maxBodyBytes: 720_000, format: 'rivu-parts-v1' },
  };
  response.setHeader('Content-Type', 'application/json').end(JSON.stringify({ ok: true, uploaded, ...offers }));
});
// Port 0 lets the system choose a free one, which is known only once the server listens; the
// client below needs it.
await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));

const identity = await signedInDevice();
const peer = makeIdentity(randomBytes).publicKey;
const client = new ServerClient(
  `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
  'c'.repeat(64),
  'vps-relay',
  'e'.repeat(32),
);
client.bindOutboundOwner(identity.publicKey);

/**
 * The shifted term keeps blocks of 256 bytes from simply following the factor 7: byte 256 is
 * (1,792 + 1) % 251 = 36. Values stay below 251 and fit a byte.
 */
const file = new Uint8Array(SIZE).map((_, at) => (at * 7 + (at >> 8)) % 251);
/**
 * `parts` is a plain division, so SIZE has to be a multiple of FILE_PART_BYTES.
 */
const attachment: Attachment = {
  name: 'film.bin',
  mime: 'application/octet-stream',
  bytes: SIZE,
  parts: SIZE / FILE_PART_BYTES,
  digest: await digestFile(file),
  kind: 'file',
};
await saveAttachment(identity, peer, id, attachment, file);

const hooks = { ...mediaWireCrypto(identity, peer), mayAsk: async () => {} } as unknown as ConversationHooks;
const chat = new Conversation(identity, peer, 'vps-relay', hooks);
chat.server = client;
const item = { id, time: Date.now(), attachment };
/**
 * Takes the time of `item`, so that the packet and the item agree.
 */
const packet = { ...chat.packet('attachment', { attachment }, id), time: item.time };

await compare('uploading a stored file of 20 MB, against a bare loop', {
  wanted: 1 / 1.5,
  baseline: async () => {
    for (let index = 0; index < attachment.parts; index++) {
      const base64 = await loadFilePart(identity, peer, 'me', id, attachment, index);
      const box = await chat.hooks.mediaSeal(chat.packet('file-part', { index, base64 }, id));
      // One key for all parts: each write replaces the last, and the loop leaves a single box
      // behind.
      await attachmentBlobs.set(`file:${identity.publicKey}:${peer}:me:${id}:bare`, JSON.stringify(box));
      await client.putFileParts(id, [{ part: index, ...box }], { binary: true });
    }
  },
  candidate: () => uploadFile(chat, item, packet),
});

chat.close();
server.close();
