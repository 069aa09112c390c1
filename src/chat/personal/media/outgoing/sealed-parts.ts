import { isExactRecord } from '@/basics/record-checks';
import { isSoundBox, openOwnShare, type SealedBox } from '@/core/crypto/sealed-packets';
import { type Attachment, parseFilePart } from '@/core/formats/attachment';
import type { SealedFilePart } from '@/core/formats/file-part-batch';
import { VOICE_MAX_CIPHER_HEX } from '@/core/formats/voice-message';
import { attachmentPrefix, loadFilePart } from '@/core/storage/media/attachment-store';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import type { MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { assertLegacyWrite } from '@/net/api/fence/legacy-write-fence';
import { LONGEST_PART } from '../../../media/transfer/part-exchange';
import type { ChatCore } from '../../conversation/chat-core';

/** One attempt to upload the file of an own message or envelope. */
export type FileUpload = {
  readonly chat: ChatCore;
  readonly id: string;
  readonly time: number;
  readonly attachment: Attachment;
  readonly trace: MediaTransferTrace;
  /** Fails when the attempt may not go on. */
  check(signal?: AbortSignal): void;
};

/** Where a sealed part waits for the server; without `index`, what the keys of all begin with. */
export function sealedPartKey({ identity, peer }: ChatCore, id: string, index: number | '' = ''): string {
  return `${attachmentPrefix(identity, peer, 'me', id)}wire:${index}`;
}

/** The keys of the parts that an earlier attempt has sealed. */
export async function keptSealedParts({ chat, id }: FileUpload): Promise<ReadonlySet<string>> {
  return new Set(await attachmentBlobs.keys(sealedPartKey(chat, id)));
}

/**
 * One part as it goes to the server. It is sealed once: whatever ends an attempt, the next one sends the same bytes. `sealed`
 * are the keys of those that were sealed before this attempt: looking for each takes longer than sealing it.
 */
export async function sealedPart(
  upload: FileUpload,
  sealed: ReadonlySet<string>,
  index: number,
  signal?: AbortSignal,
): Promise<SealedFilePart> {
  const { chat, id, check } = upload;
  const key = sealedPartKey(chat, id, index);
  check(signal);
  const kept = sealed.has(key) ? await attachmentBlobs.get(key) : null;
  check(signal);
  const box = kept === null ? await sealOnce(upload, key, index, signal) : parseSealedPart(kept);
  const isTooLong = kept !== null && box.ciphertext.length > LONGEST_PART;
  const sent = isTooLong ? await compactLegacySharePart(upload, key, kept, index, signal) : box;
  check(signal);
  return { part: index, ...sent };
}

/** The server has it: a file must not lie on the device twice. */
export async function dropSealedPart({ chat, id }: FileUpload, index: number): Promise<void> {
  await attachmentBlobs.remove(sealedPartKey(chat, id, index)).catch(() => {});
}

/** The server has them all: what an attempt has left that was killed goes, too. */
export async function dropSealedParts({ chat, id }: FileUpload): Promise<void> {
  await attachmentBlobs.removePrefix(sealedPartKey(chat, id)).catch(() => {});
}

/** Gives what is stored: somebody may have been faster. */
async function sealOnce(
  upload: FileUpload,
  key: string,
  index: number,
  signal: AbortSignal | undefined,
): Promise<SealedBox> {
  const box = await seal(upload, index, await loadPart(upload, index, signal), signal);
  const text = JSON.stringify(box);
  const kept = await attachmentBlobs.getOrSet(key, text);
  return kept === text ? box : parseSealedPart(kept);
}

/**
 * A part that was sealed where another app shared it can be longer than the server takes, though it holds no more than others.
 * It is sealed anew, and from then on that is the one that is sent.
 */
async function compactLegacySharePart(
  upload: FileUpload,
  key: string,
  text: string,
  index: number,
  signal: AbortSignal | undefined,
): Promise<SealedBox> {
  const base64 = await loadPart(upload, index, signal);
  if (openSealedPart(upload, index, parseSealedPart(text)) !== base64) throw new Error('Повреждённый фрагмент файла.');
  const compact = await seal(upload, index, base64, signal);
  if (!(await attachmentBlobs.replaceIfUnchanged(key, text, JSON.stringify(compact)))) {
    throw new Error('Исходный фрагмент файла изменился.');
  }
  return compact;
}

/** A part that may be sealed and leave. */
async function loadPart(
  { chat, id, attachment }: FileUpload,
  index: number,
  signal: AbortSignal | undefined,
): Promise<string> {
  const [base64] = await Promise.all([
    loadFilePart(chat.identity, chat.peer, 'me', id, attachment, index, signal),
    assertLegacyWrite(chat.identity.publicKey, { kind: 'peer', peer: chat.peer }),
  ]);
  if (base64 === undefined) throw new Error('Файл отсутствует на этом устройстве.');
  return base64;
}

async function seal(
  { chat, id, time, check, trace }: FileUpload,
  index: number,
  base64: string,
  signal: AbortSignal | undefined,
): Promise<SealedBox> {
  check(signal);
  const endSeal = trace.span('wire-seal');
  const box = await chat.hooks.mediaSeal({ ...chat.packet('file-part', { index, base64 }, id), time }, signal);
  endSeal();
  check(signal);
  return box;
}

function parseSealedPart(text: string): SealedBox {
  const box: unknown = JSON.parse(text);
  if (!isSoundBox(box, VOICE_MAX_CIPHER_HEX)) throw new Error('Повреждённый фрагмент файла.');
  return { nonce: box.nonce, ciphertext: box.ciphertext };
}

/** What a sealed part holds. It must be this one, of this message. */
export function openSealedPart(
  { chat, id, attachment }: Pick<FileUpload, 'chat' | 'id' | 'attachment'>,
  index: number,
  box: SealedBox,
): string {
  const packet = openOwnShare(box, chat.identity, chat.peer);
  const isSame =
    packet.id === id &&
    packet.mode === chat.mode &&
    packet.type === 'file-part' &&
    isExactRecord(packet.data, ['index', 'base64']);
  if (!isSame) throw new Error('Фрагмент относится к другому файлу.');
  return parseFilePart(packet.data, attachment, index);
}
