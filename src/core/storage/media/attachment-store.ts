import { decodeBase64, digestFile, encodeMediaBase64 } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { type Attachment, cachedFilePart, parseAttachment, parseFilePart } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { attachmentBlobs } from './blob-store';
import { encodePlainMedia, readPlainMedia } from './media-records';
import { beginLocalMedia, decryptLocalMedia, type LocalMediaSession, readLocalPreparedMedia } from './media-session';
import { assertSender, beginPersonalMedia, type MediaSender, personalMediaWriteGuard } from './personal-media-guards';
import {
  authenticateAndSavePreparedAttachment,
  dropPreparedFile,
  invalidatePreparedMedia,
  loadPreparedMedia,
  type PreparedMediaContext,
} from './prepared-media';
import type { MediaMessage } from './prepared-media-identity';
import { removeStreamedVideo } from './streamed-video-marks';
import { beginMediaTransferTrace, type MediaTransferTrace } from './transfer-diagnostics';

/** The whole file of a message, with the record that describes it. */
export type LoadedAttachment = { meta: Attachment; bytes: Uint8Array };

const MISSING = 'Файл отсутствует на этом устройстве.';

/** Whether a file couldn't be loaded because it isn't here whole. */
export function isMissingFile(error: unknown): boolean {
  return error instanceof Error && error.message === MISSING;
}

/** What the keys of all that is stored of one message's file begin with. */
export function attachmentPrefix(
  identity: Pick<Identity, 'publicKey'>,
  peer: string,
  from: MediaSender,
  id: string,
): string {
  return `file:${identity.publicKey}:${peer}:${from}:${id}:`;
}

/** Holds a value while a file is received that its sender is still uploading: nobody may read it before it is whole. */
export function commitFenceKey(prefix: string): string {
  return `${prefix}pending-commit`;
}

export async function assertAttachmentReady(
  identity: Pick<Identity, 'publicKey'>,
  peer: string,
  from: MediaSender,
  id: string,
): Promise<void> {
  if (from !== 'peer') return;
  const fence = await attachmentBlobs.get(commitFenceKey(attachmentPrefix(identity, peer, from, id)));
  if (fence !== null) throw new Error('Файл ещё загружается.');
}

/** One part of a file that is written inside a session. `beforeWrite` has the last word. */
export async function writeFilePart(
  session: LocalMediaSession,
  prefix: string,
  part: { index: number; base64: string },
  checkPair: () => void,
  trace?: MediaTransferTrace,
  beforeWrite?: () => Promise<void>,
): Promise<void> {
  const check = () => {
    session.check();
    checkPair();
  };
  check();
  const endSeal = trace?.span('local-seal');
  const record = encodePlainMedia(part, session.identity.publicKey);
  endSeal?.();
  await beforeWrite?.();
  check();
  const endCache = trace?.span('cache');
  await attachmentBlobs.set(`${prefix}part:${part.index}`, record);
  endCache?.();
  check();
}

/** The base64 text of a stored part as `parse` gives it; nothing when no part is stored. */
export async function readFilePart(
  session: LocalMediaSession,
  prefix: string,
  attachment: Attachment,
  index: number,
  parse: (part: unknown, attachment: Attachment, index: number) => string | undefined = parseFilePart,
  trace?: MediaTransferTrace,
): Promise<string | undefined> {
  session.check();
  const endCache = trace?.span('cache');
  const text = await attachmentBlobs.get(`${prefix}part:${index}`);
  endCache?.();
  session.check();
  if (text === null) return undefined;
  const endOpen = trace?.span('local-open');
  const plain = readPlainMedia(text, session.identity.publicKey);
  const part = plain ? plain.value : await decryptLocalMedia(text, session);
  endOpen?.();
  return parse(part, attachment, index);
}

/** The bytes of a part whose text was only measured so far; nothing when the text is no sound base64. */
export function decodeFilePart(base64: string): Uint8Array | undefined {
  try {
    return decodeBase64(base64);
  } catch {
    return undefined;
  }
}

export async function saveFilePart(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  index: number,
  base64: string,
): Promise<void> {
  const checkPair = personalMediaWriteGuard(identity, peer);
  const session = await beginLocalMedia(identity);
  try {
    const prefix = attachmentPrefix(session.identity, peer, from, id);
    await writeFilePart(session, prefix, { index, base64 }, checkPair);
  } finally {
    session.close();
  }
}

/** The base64 text of one part, to be sent; nothing when it isn't stored. */
export async function loadFilePart(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  attachment: Attachment,
  index: number,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const session = await beginLocalMedia(identity, signal);
  try {
    return await readFilePart(session, attachmentPrefix(session.identity, peer, from, id), attachment, index);
  } finally {
    session.close();
  }
}

/** Stores an own file before it is sent. What it wrote goes again when it fails; a file that was stored already stays. */
export async function saveAttachment(
  identity: Identity,
  peer: string,
  id: string,
  attachment: Attachment,
  bytes: Uint8Array,
): Promise<void> {
  const trace = beginMediaTransferTrace('save', bytes.length);
  try {
    await storeOwnFile(identity, peer, id, parseAttachment(attachment), bytes, trace);
    trace.finish('ok');
  } catch (error) {
    trace.finish('error');
    throw error;
  }
}

async function storeOwnFile(
  identity: Identity,
  peer: string,
  id: string,
  meta: Attachment,
  bytes: Uint8Array,
  trace: MediaTransferTrace,
): Promise<void> {
  const { session, context, checkPair } = await beginPersonalMedia(identity, peer, 'me', id);
  let hasWritten = false;
  try {
    const endDigest = trace.span('digest');
    if (bytes.length !== meta.bytes || (await digestFile(bytes)) !== meta.digest) {
      throw new Error('Размер или контрольная сумма файла не совпадает.');
    }
    endDigest();
    session.check();
    const prefix = attachmentPrefix(session.identity, peer, 'me', id);
    const stored = new Set(await attachmentBlobs.keys(prefix));
    for (let index = 0; index < meta.parts; index++) {
      const base64 = encodeMediaBase64(bytes.subarray(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES));
      if (stored.has(`${prefix}part:${index}`)) {
        const before = await readFilePart(session, prefix, meta, index, cachedFilePart).catch(() => undefined);
        if (before === base64) continue;
      }
      hasWritten = true;
      await writeFilePart(session, prefix, { index, base64 }, checkPair, trace);
    }
    session.check();
    await context.assertAvailable();
  } catch (error) {
    // Why the file couldn't be stored says more than why its parts couldn't be removed.
    if (hasWritten) await removeAttachment(session.identity, peer, 'me', id).catch(() => {});
    throw error;
  } finally {
    session.close();
  }
}

/** The whole file of a message. From the first time on it is also there as a prepared file. */
export async function loadAttachment(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  attachment: Attachment,
  signal?: AbortSignal,
): Promise<LoadedAttachment> {
  const { session, context } = await beginPersonalMedia(identity, peer, from, id, signal);
  const assertReady = async () => {
    await context.assertAvailable();
    await assertAttachmentReady(session.identity, peer, from, id);
    session.check();
  };
  try {
    await assertReady();
    const meta = parseAttachment(attachment);
    const message = { id, from, attachment: meta };
    let bytes = await readPreparedFile(session, context, message);
    if (!bytes) {
      bytes = await joinParts(session, attachmentPrefix(session.identity, peer, from, id), meta);
      await assertReady();
      await authenticateAndSavePreparedAttachment(context, message, bytes, meta.name, session.signal);
    }
    await assertReady();
    return { meta, bytes };
  } finally {
    session.close();
  }
}

/** The file of a message as a plain one, to be played; nothing when it isn't stored in parts. */
export async function attachmentFile(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  attachment: Attachment,
  signal?: AbortSignal,
): Promise<{ uri: string; bytes: number } | undefined> {
  if ((await attachmentBlobs.get(`${attachmentPrefix(identity, peer, from, id)}part:0`)) === null) return undefined;
  const { session, context } = await beginPersonalMedia(identity, peer, from, id, signal);
  const find = () => loadPreparedMedia(context, { id, from, attachment }, session.signal);
  try {
    const prepared = await find();
    if (prepared) return prepared;
    await loadAttachment(identity, peer, from, id, attachment, session.signal);
    return await find();
  } finally {
    session.close();
  }
}

/** The whole file of a message that leaves no prepared file, and takes one away that is there: nobody else can open it. */
export async function readAttachment(
  identity: Identity,
  peer: string,
  from: MediaSender,
  id: string,
  attachment: Attachment,
  signal?: AbortSignal,
): Promise<LoadedAttachment> {
  const { session, context } = await beginPersonalMedia(identity, peer, from, id, signal);
  try {
    await context.assertAvailable();
    await assertAttachmentReady(session.identity, peer, from, id);
    const meta = parseAttachment(attachment);
    const bytes = await joinParts(session, attachmentPrefix(session.identity, peer, from, id), meta);
    if ((await digestFile(bytes)) !== meta.digest) throw new Error('Контрольная сумма файла не совпадает.');
    const prepared = await loadPreparedMedia(context, { id, from, attachment: meta }, session.signal);
    if (prepared) await dropPreparedFile(prepared);
    await context.assertAvailable();
    session.check();
    return { meta, bytes };
  } finally {
    session.close();
  }
}

/** Nothing when there is none, or a damaged one: that is dropped, to be made anew from the parts. */
async function readPreparedFile(
  session: LocalMediaSession,
  context: PreparedMediaContext,
  message: MediaMessage & { attachment: Attachment },
): Promise<Uint8Array | undefined> {
  const prepared = await loadPreparedMedia(context, message, session.signal);
  if (!prepared) return undefined;
  const bytes = await readLocalPreparedMedia(prepared, session);
  if ((await digestFile(bytes)) === message.attachment.digest) return bytes;
  await dropPreparedFile(prepared);
  return undefined;
}

async function joinParts(session: LocalMediaSession, prefix: string, meta: Attachment): Promise<Uint8Array> {
  const bytes = new Uint8Array(meta.bytes);
  for (let index = 0; index < meta.parts; index++) {
    const base64 = await readFilePart(session, prefix, meta, index);
    session.check();
    if (base64 === undefined) throw new Error(MISSING);
    const part = decodeFilePart(base64);
    if (!part) throw new Error('Повреждённый фрагмент файла.');
    bytes.set(part, index * FILE_PART_BYTES);
  }
  return bytes;
}

/** Deletes everything that is stored of a message's file, what was prepared to send it included. */
export async function removeAttachment(identity: Identity, peer: string, from: MediaSender, id: string): Promise<void> {
  assertSender(from);
  const own = { ...identity };
  await invalidatePreparedMedia(own, `personal:${peer}`, { id, from });
  await removeStreamedVideo(own, peer, from, id);
  await attachmentBlobs.removePrefix(attachmentPrefix(own, peer, from, id));
}
