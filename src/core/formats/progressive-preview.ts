import { isExactRecord } from '@/basics/record-checks';
import { decodeBase64 } from '@/core/crypto/codecs';

/** The longest preview text. */
export const PREVIEW_MAX_CHARS = 8192;
const MOST_PIXELS = 256;
const PREFIX = 'data:image/jpeg;base64,';

/** How a photo or video is shown before its parts have arrived. */
export type AttachmentDelivery = {
  v: 1;
  /** A small JPEG as a data URL. */
  preview?: string;
};

/** Why a received message has no media yet; nothing once it has. */
export type MediaDownload = 'pending' | 'failed';

export function parseProgressiveAttachment(value: unknown): AttachmentDelivery {
  if (isExactRecord(value, ['v'], ['preview']) && value.v === 1) {
    const { preview } = value;
    if (preview === undefined) return { v: 1 };
    if (isPreviewText(preview) && previewFrame(preview)) return { v: 1, preview };
  }
  throw new Error('Неверное превью вложения.');
}

/** Width by height, so that a bubble has its shape before the media is there. */
export function progressivePreviewRatio(preview: string | undefined): number | undefined {
  const frame = isPreviewText(preview) ? previewFrame(preview) : undefined;
  return frame && frame.width / frame.height;
}

export function parseMediaDownload(value: unknown): MediaDownload | undefined {
  if (value === undefined || value === 'pending' || value === 'failed') return value;
  throw new Error('Неверное состояние загрузки вложения.');
}

/** A JPEG data URL of bounded length. Whether a JPEG is in it is not looked at. */
export function isPreviewText(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= PREVIEW_MAX_CHARS &&
    /^data:image\/jpeg;base64,[A-Za-z0-9+/]+={0,2}$/.test(value)
  );
}

/** The first frame of the JPEG, or nothing when any segment up to the picture data is unsound or any frame too large. */
function previewFrame(preview: string): { width: number; height: number } | undefined {
  let jpeg: Uint8Array;
  try {
    jpeg = decodeBase64(preview.slice(PREFIX.length));
  } catch {
    return undefined;
  }
  if (jpeg.length < 6 || jpeg[0] !== 0xff || jpeg[1] !== 0xd8) return undefined;
  const view = new DataView(jpeg.buffer, jpeg.byteOffset, jpeg.length);
  let found: { width: number; height: number } | undefined;
  let at = 2;
  while (at + 4 <= jpeg.length) {
    if (jpeg[at] !== 0xff) return undefined;
    while (jpeg[at] === 0xff) at++;
    const marker = jpeg[at++];
    if (marker === 0xd9 || marker === 0xda) break;
    if (at + 2 > jpeg.length) return undefined;
    const length = view.getUint16(at);
    if (length < 2 || at + length > jpeg.length) return undefined;
    if (marker === 0xc0 || marker === 0xc1 || marker === 0xc2) {
      if (length < 8) return undefined;
      const height = view.getUint16(at + 3);
      const width = view.getUint16(at + 5);
      if (height < 1 || height > MOST_PIXELS || width < 1 || width > MOST_PIXELS) return undefined;
      found ??= { width, height };
    }
    at += length;
  }
  return found;
}
