import type { AttachmentKind } from '@/core/formats/attachment-limits';
import { temporaryFileBytes } from '@/core/storage/cache/file-size';
import { fileNameFor } from '@/core/storage/cache/media-resource-loading';
import { reserveTemporaryCache, temporaryDirectoryBytes } from '@/core/storage/cache/temporary-cache';
import { savingModule } from '@/native/saving';
import { files } from '@/platform/files';
import { askGalleryPermission } from '@/platform/gallery-permission';
import { newCacheFile } from '@/platform/new-cache-file';
import { shareSheet } from '@/platform/share-sheet';

export type ExternalFileCopy = {
  uri: string;
  /** Deletes the copy, unless it was handed over. */
  dispose(): Promise<void>;
  /** Another app has a day to read it from now on. */
  handOver(): void;
};

/** False when people gave up. */
export type CopySaving = (copy: ExternalFileCopy, name: string, mime: string, kind: AttachmentKind) => Promise<boolean>;

export const NO_GALLERY_ACCESS = 'Разрешите сохранение фото и видео в системных настройках.';
const DAY = 86_400_000;

/** Lets people choose another app, which gets such a copy. */
export function shareCopy(
  source: string,
  name: string,
  options: Parameters<typeof shareSheet.shareFile>[1],
): Promise<void> {
  return handCopy(source, name, uri => shareSheet.shareFile(uri, options));
}

/** Lets another app show such a copy. */
export function openCopy(source: string, name: string, mime: string): Promise<void> {
  return handCopy(source, name, uri => savingModule().openFile(uri, mime));
}

/** Lets people choose where such a copy is saved, which may be another app as well. */
export async function saveCopy(source: string, name: string, mime: string): Promise<void> {
  const save = await chooseSaving();
  if (!save) return;
  const copy = await copyForExternalApp(source, name);
  await save(copy, name, mime, 'file').finally(() => copy.dispose());
}

/** How copies that belong together are saved. Null when people choose no folder for them. */
export async function chooseSaving(): Promise<CopySaving | null> {
  const saving = savingModule();
  // Not the other way round: a native module is an object that says yes to every name.
  if (!('saveFile' in saving)) {
    const folder = await saving.chooseFolder();
    return folder && (({ uri }, _name, mime) => folder.add(uri, mime).then(() => true));
  }
  return async (copy, name, mime, kind) => {
    if (kind !== 'file' && !(await askGalleryPermission())) throw new Error(NO_GALLERY_ACCESS);
    const isSaved = await saving[kind === 'file' ? 'saveFile' : 'saveGallery'](copy.uri, name, mime);
    copy.handOver();
    return isSaved !== false;
  };
}

async function handCopy(source: string, name: string, hand: (uri: string) => Promise<void>): Promise<void> {
  const copy = await copyForExternalApp(source, name);
  try {
    await hand(copy.uri);
    copy.handOver();
  } finally {
    await copy.dispose();
  }
}

/** Copies a file, under the name that people gave it, for another app. It is never deleted to make room. */
export async function copyForExternalApp(source: string, name: string): Promise<ExternalFileCopy> {
  const folder = `${newCacheFile('', 'share')}/`;
  const uri = folder + encodeURIComponent(fileNameFor(name));
  const bytes = await temporaryFileBytes(source);
  const reservation = await reserveTemporaryCache({
    key: folder,
    kind: 'media',
    bytes,
    expires: Date.now() + DAY,
    preserveUntilExpiry: true,
    async remove() {
      // A borrowed file is known by its own address alone.
      await files.remove(uri);
      await files.remove(folder);
    },
  });
  if (!reservation) throw new Error('Недостаточно места во временном хранилище.');
  const remove = () => reservation.remove().catch(() => {});
  try {
    await files.borrow(source, uri);
    // Nothing where it was only borrowed: for a day it would take room from the photos of the chats.
    reservation.commit(await temporaryDirectoryBytes(folder));
  } catch (error) {
    await remove();
    throw error;
  }
  reservation.release();
  let isHandedOver = false;
  return {
    uri,
    async dispose() {
      if (!isHandedOver) await remove();
    },
    handOver() {
      isHandedOver = true;
    },
  };
}
