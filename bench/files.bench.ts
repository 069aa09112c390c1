import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { digestFile, encodeMediaBase64 } from '@/core/crypto/codecs';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import type { Attachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { receiveAttachment } from '@/core/storage/media/attachment-receive';
import { loadAttachment, removeAttachment, saveAttachment } from '@/core/storage/media/attachment-store';
import { blobTable } from '@/native/stand-ins/blob-table.memory';
import { files } from '@/platform/files.memory';
import { compare } from './compare';

const SIZE = 20 * 2 ** 20;
const MOST_HELD = 3;

setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

await nativeProfile.initialize();
const identity = await getIdentity();
const peer = 'c'.repeat(64);
const id = '1'.repeat(32);
const file = new Uint8Array(SIZE).map((_, at) => (at * 7 + (at >> 8)) % 251);
const attachment: Attachment = {
  name: 'film.bin',
  mime: 'application/octet-stream',
  bytes: SIZE,
  parts: SIZE / FILE_PART_BYTES,
  digest: await digestFile(file),
  kind: 'file',
};
const partOf = (index: number) =>
  encodeMediaBase64(file.subarray(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES));

/** Memory in use, without what the in-memory device has stored: a real one keeps that on its disk. */
function heldBytes(): number {
  // The first call finds the buffers that are gone, the second one takes them off the account.
  collectGarbage();
  collectGarbage();
  const { heapUsed, external } = process.memoryUsage();
  let stored = 0;
  for (const text of blobTable.held.values()) stored += text?.length ?? 0;
  for (const { content } of files.held.values()) stored += content.length;
  return heapUsed + external - stored;
}

let look = () => {};
files.beforeWrite = () => look();
for (const call of ['get', 'change'] as const) {
  const original = blobTable[call] as (...given: unknown[]) => Promise<unknown>;
  Object.assign(blobTable, {
    [call]: (...given: unknown[]) => {
      look();
      return original(...given);
    },
  });
}

/** The most that `work` holds at any time, in sizes of the file. */
async function mostHeld(work: () => Promise<unknown>): Promise<number> {
  // What came before lets go of its last values only on the next turn.
  await new Promise(resolve => setTimeout(resolve, 0));
  const before = heldBytes();
  let most = before;
  look = () => {
    most = Math.max(most, heldBytes());
  };
  const timer = setInterval(look, 1);
  await work();
  clearInterval(timer);
  look = () => {};
  return (most - before) / SIZE;
}

const load = () => loadAttachment(identity, peer, 'me', id, attachment);
const held = {
  // The caller holds the file that it hands over.
  'storing an own file': 1 + (await mostHeld(() => saveAttachment(identity, peer, id, attachment, file))),
  'joining its parts': await mostHeld(load),
  'reading the prepared file': await mostHeld(load),
  'receiving a file': await mostHeld(() =>
    receiveAttachment(identity, peer, id, attachment, async index => partOf(index)),
  ),
};
console.table(
  Object.fromEntries(Object.entries(held).map(([name, sizes]) => [name, { 'sizes held': +sizes.toFixed(2) }])),
);
for (const [name, sizes] of Object.entries(held)) {
  if (sizes > MOST_HELD) throw new Error(`${name} holds ${sizes.toFixed(2)} times the size of the file.`);
}

// Next to the work that can't be spared: a digest, base64 and a copy for the store.
await compare('storing 20 MB', {
  wanted: 1 / 2,
  baseline: async () => {
    await digestFile(file);
    return Array.from({ length: attachment.parts }, (_, index) => JSON.stringify({ index, base64: partOf(index) }));
  },
  candidate: async () => {
    await saveAttachment(identity, peer, id, attachment, file);
    await removeAttachment(identity, peer, 'me', id);
  },
});
