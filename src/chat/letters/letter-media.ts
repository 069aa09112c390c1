import { throwIfAborted } from '@/basics/abort';
import { decodeBase64, hex } from '@/core/crypto/codecs';
import { fileNameFor } from '@/core/storage/cache/media-resource-loading';
import { reserveTemporaryCache } from '@/core/storage/cache/temporary-cache';
import { loadPairState, pairEpoch } from '@/core/storage/history/pair-state';
import { type LoadedAttachment, readAttachment } from '@/core/storage/media/attachment-store';
import { voiceFileName } from '@/core/storage/media/prepared-media-identity';
import { loadVoiceForSend } from '@/core/storage/media/voice-store';
import type { DescribedMedium } from '@/model/letters/social-bundle';
import type { SocialLetter } from '@/model/letters/social-letter';
import { files } from '@/platform/files';
import { randomBytes } from '@/platform/random';
import type { Messenger } from '../personal/messenger/messenger';

/** A medium of a letter, whose bytes lie in one piece with those of the others. */
type ReadMedium = DescribedMedium & { data: Uint8Array };

/** A medium of a letter as a file that can be played and shown. */
export type OpenMedium = DescribedMedium & { uri: string; bytes: number };

export type OpenMedia = {
  /** In the order in which they were put into the letter. */
  readonly items: readonly OpenMedium[];
  /** Deletes the files. */
  close(): void;
};

const DAY = 86_400_000;

/** All media of a letter. One from a secure chat is fetched again when this device has lost it. */
export async function readLetterMedia(
  hub: Messenger,
  letter: SocialLetter,
  signal?: AbortSignal,
): Promise<ReadMedium[]> {
  const { peer } = letter;
  await loadPairState(hub.publicKey!, peer);
  const epoch = pairEpoch(hub.publicKey!, peer);
  return readMedia(hub, letter, signal).catch(failure => {
    // A new device hears of the pair for the first time, which ends all that was begun before.
    if (epoch !== undefined || pairEpoch(hub.publicKey!, peer) === undefined) throw failure;
    return readMedia(hub, letter, signal);
  });
}

async function readMedia(hub: Messenger, letter: SocialLetter, signal?: AbortSignal): Promise<ReadMedium[]> {
  const { peer, from, id, attachment, bundle, voice } = letter;
  if (attachment) {
    const { bytes: file } = await readFile(hub, letter, signal);
    if (bundle) {
      return bundle.map(({ offset, bytes, ...medium }) => ({ ...medium, data: file.subarray(offset, offset + bytes) }));
    }
    const { name, mime, kind, roundVideo } = attachment;
    return [{ name, mime, kind, ...(roundVideo && { videoShape: 'round' }), data: file }];
  }
  if (!voice) return [];
  const { mime, duration, base64 } = await loadVoiceForSend(hub.identity!, peer, from, id, signal);
  return [{ name: voiceFileName(mime), mime, kind: 'audio', duration, data: decodeBase64(base64) }];
}

/**
 * Puts the media of a letter into files, until `close`. They are the only readable copy on the device: what a killed app left
 * of them is deleted at its next start.
 */
export async function openLetterMedia(hub: Messenger, letter: SocialLetter, signal: AbortSignal): Promise<OpenMedia> {
  const media = await readLetterMedia(hub, letter, signal);
  if (!media.length) return { items: [], close() {} };
  const folder = `${files.cache}rivu-envelope-${Date.now()}-${hex(randomBytes(8))}/`;
  const bytes = media.reduce((sum, { data }) => sum + data.length, 0);
  const reservation = await reserveTemporaryCache({
    key: folder,
    kind: 'media',
    bytes,
    expires: Date.now() + DAY,
    remove: () => files.remove(folder),
  });
  if (!reservation) throw new Error('Недостаточно места во временном хранилище.');
  const close = () => void reservation.remove().catch(() => {});
  try {
    const items: OpenMedium[] = [];
    for (const [position, { data, ...medium }] of media.entries()) {
      throwIfAborted(signal, 'Загрузка отменена.');
      const uri = folder + encodeURIComponent(fileNameFor(`${position}-${medium.name}`));
      await files.write(uri, data);
      items.push({ ...medium, uri, bytes: data.length });
    }
    throwIfAborted(signal, 'Загрузка отменена.');
    reservation.commit(bytes);
    return { items, close };
  } catch (failure) {
    close();
    throw failure;
  } finally {
    for (const { data } of media) data.fill(0);
  }
}

async function readFile(hub: Messenger, letter: SocialLetter, signal?: AbortSignal): Promise<LoadedAttachment> {
  const { peer, from, id, attachment, secureMedia } = letter;
  const read = () => readAttachment(hub.identity!, peer, from, id, attachment!, signal);
  return read().catch(async failure => {
    const dialog = hub.dialogs.get(peer);
    if (signal?.aborted || !secureMedia || !dialog) throw failure;
    await dialog.conversation.secureFiles.finishSecureSocialAttachment(letter);
    return read();
  });
}
