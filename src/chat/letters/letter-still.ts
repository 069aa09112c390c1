/*
 * Makes a small picture of the first photo or film in a letter. The medium's bytes are cut out of
 * the stored parts of the letter's file, written to a cache file, drawn from there, and the file
 * is removed again. Pictures are remembered for each hub by the letter's ref, and the drawing goes
 * through one queue.
 */
import { throwIfAborted } from '@/basics/abort';
import { createSerialQueue } from '@/basics/serial-queue';
import { decodeBase64 } from '@/core/crypto/codecs';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { loadPairState } from '@/core/storage/history/pair-state';
import { loadFilePart } from '@/core/storage/media/attachment-store';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { files } from '@/platform/files';
import { newCacheFile } from '@/platform/new-cache-file';
import { smallStill } from '../media/prepare/delivery-preview';
import type { Messenger } from '../personal/messenger/messenger';

const ORDER = { fit: 480, quality: 0.7 };
const LONGEST_MS = 6000;

/** Drawn once for each run of the app, and kept nowhere else. */
const drawn = new WeakMap<Messenger, Map<string, string>>();
/**
 * Every call runs under the same key, 'still', so that one medium at a time is decoded and held in
 * memory.
 */
const oneAtATime = createSerialQueue();

/** The first photo or film of a letter as a small picture. Nothing without one. */
export async function letterStill(
  hub: Messenger,
  letter: SocialLetter,
  signal: AbortSignal,
): Promise<string | undefined> {
  const visual = visualOf(letter);
  if (!visual) return undefined;
  const ref = socialLetterRef(letter);
  const known = drawn.get(hub) ?? new Map<string, string>();
  drawn.set(hub, known);
  return oneAtATime.run('still', async () => {
    // Looked up inside the queue, not before it: a second call for the same letter waits for the
    // first and then finds its picture. An aborted call still gets a known one.
    if (known.has(ref) || signal.aborted) return known.get(ref);
    const file = newCacheFile(visual.name);
    try {
      await files.write(file, await readRange(hub, letter, visual, signal));
      const still = await smallStill(file, visual.kind === 'video', ORDER, LONGEST_MS, signal);
      // A failed drawing isn't remembered, so the next call tries again.
      if (still) known.set(ref, still);
      return still;
    } finally {
      await files.remove(file).catch(() => {});
    }
  });
}

type Visual = { name: string; kind: string; offset: number; bytes: number };

function visualOf({ attachment, bundle }: SocialLetter): Visual | undefined {
  // A bundle lists its media with their offsets in the file. A lone attachment is the whole file,
  // and so starts at 0.
  const media = bundle ?? (attachment ? [{ ...attachment, offset: 0 }] : []);
  return media.find(({ kind }) => kind === 'image' || kind === 'video');
}

/** Only the parts of the letter's file that hold the medium. */
async function readRange(
  hub: Messenger,
  { peer, from, id, attachment }: SocialLetter,
  { offset, bytes }: Visual,
  signal: AbortSignal,
): Promise<Uint8Array> {
  await loadPairState(hub.publicKey!, peer);
  const content = new Uint8Array(bytes);
  const end = offset + bytes;
  // With parts of 100 bytes, a medium at offset 250 with 100 bytes ends at 350 and needs parts 2
  // and 3. Part 2 gives its bytes from 50 on, set at 0; part 3 gives its first 50, set at 50.
  for (let index = Math.floor(offset / FILE_PART_BYTES); index * FILE_PART_BYTES < end; index++) {
    const base64 = await loadFilePart(hub.identity!, peer, from, id, attachment!, index, signal);
    throwIfAborted(signal, 'Загрузка отменена.');
    if (base64 === undefined) throw new Error('Файл отсутствует на этом устройстве.');
    const start = index * FILE_PART_BYTES;
    const part = decodeBase64(base64).subarray(Math.max(0, offset - start), end - start);
    content.set(part, Math.max(0, start - offset));
  }
  return content;
}
