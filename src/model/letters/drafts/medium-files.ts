import { giveWay } from '@/basics/pause';
import { decodeBase64, decodeUtf8, encodeMediaBase64, encodeUtf8 } from '@/core/crypto/codecs';
import { files } from '@/platform/files';
import type { MailboxDraftAsset } from './mailbox-draft';

/** So many bytes at a time become text, and as many letters as they make become bytes again. */
const PIECE_BYTES = 3 * 2 ** 18;
const LONG_MS = 50;
const lengthOfText = (bytes: number) => 4 * Math.ceil(bytes / 3);

/** Where each piece begins. On a phone they take so long that people must be able to touch something in between. */
async function* pieceStarts(bytes: number): AsyncGenerator<number> {
  let since = performance.now();
  for (let start = 0; start < bytes; start += PIECE_BYTES) {
    if (performance.now() - since > LONG_MS) {
      await giveWay();
      since = performance.now();
    }
    yield start;
  }
}

/*
 * The media of a draft lie in files as base64 text. A film may have 100 MB: as one text, a phone would have to hold it several
 * times over in memory that is too small for it.
 */
export async function writeMedium(uri: string, content: Uint8Array): Promise<void> {
  const text = new Uint8Array(lengthOfText(content.length));
  for await (const start of pieceStarts(content.length)) {
    const piece = encodeMediaBase64(content.subarray(start, start + PIECE_BYTES));
    text.set(encodeUtf8(piece), lengthOfText(start));
  }
  await files.write(uri, text);
}

export async function readMedium(uri: string, { bytes }: Pick<MailboxDraftAsset, 'bytes'>): Promise<Uint8Array> {
  const content = new Uint8Array(bytes);
  try {
    if ((await files.info(uri))?.size !== lengthOfText(bytes)) throw new Error('Another length');
    for await (const start of pieceStarts(bytes)) {
      const text = await files.read(uri, lengthOfText(start), lengthOfText(PIECE_BYTES));
      const piece = decodeBase64(decodeUtf8(text));
      if (piece.length !== Math.min(PIECE_BYTES, bytes - start)) throw new Error('Another length');
      content.set(piece, start);
    }
    return content;
  } catch {
    throw new Error('Не удалось прочитать вложение черновика.');
  }
}
