import type { AttachmentKind } from '@/core/formats/attachment-limits';
import type { AttachmentAlbum } from '@/core/formats/image-album';
import { forgetTemporaryCache } from '@/core/storage/cache/temporary-cache';
import { canonicalAddress } from '@/platform/file-address';
import { files } from '@/platform/files';

/** A photo, video or file that was chosen or taken. Its file belongs to whoever holds it: see `discardPicked`. */
export type PickedFile = {
  /** The address that it had when it was picked. */
  id: string;
  uri: string;
  name: string;
  mime: string;
  kind: AttachmentKind;
  size: number;
  width?: number;
  height?: number;
  /** In milliseconds. */
  duration?: number;
  caption?: string;
  /** Its place among the photos with which it is being sent. */
  album?: AttachmentAlbum;
  /** Leaves as it was picked. */
  originalPhoto?: boolean;
  originalMedia?: boolean;
  roundVideo?: boolean;
  /** What was private in it is covered. This also holds its file. */
  cleanCopy?: { dispose(): void };
};

const TYPES: { readonly [ending: string]: string } = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  webp: 'image/webp',
  heic: 'image/heic',
  heif: 'image/heif',
  avif: 'image/avif',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  pdf: 'application/pdf',
};
const OTHER_NAMES: { readonly [mime: string]: string } = { 'image/jpg': 'image/jpeg', 'image/pjpeg': 'image/jpeg' };
const UNKNOWN = 'application/octet-stream';
const IMAGE = /^image\/(jpeg|png|gif|webp|heic|heif|avif)$/;
const VIDEO = /^video\/(mp4|quicktime|webm|ogg)$/;

/** The type that a picker told, or else what the name's ending says. */
export function classifyPicked(name: string, reported?: string): { mime: string; kind: AttachmentKind } {
  const told = reported?.replace(/;.*/s, '').trim().toLowerCase();
  const ending = name.split('.').at(-1)!.toLowerCase();
  const known = Object.hasOwn(TYPES, ending) ? TYPES[ending]! : UNKNOWN;
  const mime = told && told !== UNKNOWN ? (OTHER_NAMES[told] ?? told) : known;
  return { mime, kind: IMAGE.test(mime) ? 'image' : VIDEO.test(mime) ? 'video' : 'file' };
}

/** Gives up a file that was picked, and the copy that took its place. */
export async function releasePicked({ uri, cleanCopy }: PickedFile): Promise<void> {
  if (cleanCopy) cleanCopy.dispose();
  else await discardPicked(uri);
}

/** Deletes a temporary file of the app's own; others aren't touched. It never fails. */
export async function discardPicked(uri: string): Promise<void> {
  if (!canonicalAddress(uri).startsWith(files.cache)) return;
  try {
    await files.remove(uri);
    forgetTemporaryCache(uri);
  } catch {
    // Its entry in the cache stays, and with it the next attempt to delete it.
  }
}
