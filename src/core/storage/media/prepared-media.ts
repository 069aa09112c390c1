import { abortError, throwIfAborted } from '@/basics/abort';
import { createListeners } from '@/basics/listeners';
import { isHex, isRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { digestFile, hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { parseAttachment } from '@/core/formats/attachment';
import { temporaryFileBytes } from '@/core/storage/cache/file-size';
import { files } from '@/platform/files';
import { randomBytes } from '@/platform/random';
import { beginLocalMedia, decryptLocalMedia, encryptLocalMedia, type LocalMediaSession } from './media-session';
import {
  chatFolder,
  describeMedia,
  extension,
  type MediaDescription,
  type MediaMessage,
  type MediaMessageRef,
  type MediaPlace,
  messageFolder,
  ownerFolder,
  ownerOf,
  placeOf,
} from './prepared-media-identity';

/** In whose name, and for which chat, a message's media is read. */
export type PreparedMediaContext = {
  identity: Identity;
  /** "personal:<peer>" or "group:<group id>". */
  scope: string;
  /** Changes when the same message may stand for other media than before. */
  revision?: string;
  /** What `revision` was at first, with the same media. */
  firstRevision?: string;
  /** Fails once the message or its media may no longer be read. */
  assertAvailable(): Promise<void>;
};

/** The media of a message as one plain file. It may go at any time: see `watchPreparedMediaRemoval`. */
export type PreparedMediaFile = { uri: string; bytes: number; mime: string; name: string };

/** Stored sealed beside its file. Size and time tell a file that somebody else has changed. */
type PreparedMediaRecord = {
  v: 1;
  signature: string;
  file: string;
  bytes: number;
  mtime: number;
  digest: string;
};

type Subject = {
  context: PreparedMediaContext;
  place: MediaPlace;
  media: MediaDescription;
  /** All of these stand for the media; the first is written. */
  signatures: readonly string[];
};
type Writer = { place: MediaPlace; isCancelled: boolean; ended: Promise<unknown> };

const RECORD = 'record.json';
const LONGEST_RECORD = 8192;
const FILE_NAME = /^media-[0-9a-f]{32}\.[a-z0-9]{1,8}$/;
const STOPPED = 'Загрузка отменена.';

/** The user has removed it from this device, to which it doesn't come again. */
export const MEDIA_REMOVED = 'Медиа удалены на этом устройстве.';

/** How often the media of an owner, a chat or a message was removed. */
const generations = new Map<string, number>();
const removals = createListeners<[removed: string]>();
/** Messages whose media is shown: by how many, and which replaced files go with the last of them. */
const shown = new Map<string, { viewers: Set<object>; replaced: readonly string[] }>();
/** At most one for each message. */
const writers = new Map<string, Writer>();
/** A removal takes along what is being written when it is asked for, and nothing that is written after it. */
const changes = createSerialQueue();

/** A copy of the context that also fails once the media was removed after this call. */
export function guardPreparedMediaContext(
  context: PreparedMediaContext,
  message: MediaMessageRef,
): PreparedMediaContext {
  const keys = Object.values(placeOf(context.identity, context.scope, message));
  const current = () => keys.map(key => generations.get(key) ?? 0).join();
  const begun = current();
  const check = () => {
    if (current() !== begun) throw new Error('Медиа удалено.');
  };
  return {
    ...context,
    async assertAvailable() {
      check();
      await context.assertAvailable();
      check();
    },
  };
}

/** The prepared file of exactly this media, or nothing: then it has to be prepared anew. */
export async function loadPreparedMedia(
  context: PreparedMediaContext,
  message: MediaMessage,
  signal?: AbortSignal,
  digest?: string,
): Promise<PreparedMediaFile | undefined> {
  return find(subjectOf(context, message), signal, digest);
}

/** Keeps the media of a message as one plain file, unless there is one already. */
export async function savePreparedMedia(
  context: PreparedMediaContext,
  message: MediaMessage,
  bytes: Uint8Array,
  name: string,
  signal?: AbortSignal,
): Promise<PreparedMediaFile> {
  const subject = subjectOf(context, message);
  const { media, place } = subject;
  if (bytes.length !== media.bytes) throw new Error('Размер файла не совпадает.');
  await assertReadable(subject.context, signal);
  const digest = await digestFile(bytes);
  await assertReadable(subject.context, signal);
  if (media.digest !== undefined && media.digest !== digest) throw new Error('Контрольная сумма файла не совпадает.');

  for (;;) {
    const found = await find(subject, signal, digest);
    await assertReadable(subject.context, signal);
    if (found) return found;
    const other = writers.get(place.message);
    if (!other) break;
    await other.ended;
    await assertReadable(subject.context, signal);
  }
  const writer: Writer = { place, isCancelled: false, ended: Promise.resolve() };
  const writing = write(subject, bytes, digest, writer, signal);
  writer.ended = writing.then(ignore, ignore);
  writers.set(place.message, writer);
  try {
    return { uri: await writing, bytes: media.bytes, mime: media.mime, name };
  } finally {
    if (writers.get(place.message) === writer) writers.delete(place.message);
  }
}

/** `savePreparedMedia` for attachments only: their bytes are held against the digest that the message names. */
export async function authenticateAndSavePreparedAttachment(
  context: PreparedMediaContext,
  message: MediaMessage,
  bytes: Uint8Array,
  name: string,
  signal?: AbortSignal,
): Promise<PreparedMediaFile> {
  const attachment = parseAttachment(message.attachment);
  return savePreparedMedia(context, { ...message, attachment }, bytes, name, signal);
}

/** Deletes a file that turned out damaged: the media is prepared anew when it is next wanted. */
export async function dropPreparedFile({ uri }: PreparedMediaFile): Promise<void> {
  await files.remove(uri);
}

/**
 * For whoever shows the file: it stays until the function given back is called, though a newer one may take its place. Only a
 * removal takes it away before, and calls `callback`.
 */
export function watchPreparedMediaRemoval(
  context: Pick<PreparedMediaContext, 'identity' | 'scope'>,
  message: MediaMessageRef,
  callback: () => void,
): () => void {
  const place = placeOf(context.identity, context.scope, message);
  const keys = Object.values(place);
  const unwatch = removals.add(removed => {
    if (!keys.includes(removed)) return;
    try {
      callback();
    } catch {
      // One reader that fails to let go must not keep the file from being deleted.
    }
  });
  const media = shown.get(place.message) ?? { viewers: new Set(), replaced: [] };
  shown.set(place.message, media);
  media.viewers.add(unwatch);
  return () => {
    unwatch();
    if (!media.viewers.delete(unwatch) || media.viewers.size) return;
    shown.delete(place.message);
    for (const uri of media.replaced) files.remove(uri).catch(ignore);
  };
}

/** Deletes the prepared file of a message. What is being written for it stops. */
export async function invalidatePreparedMedia(
  identity: Identity,
  scope: string,
  message: MediaMessageRef,
): Promise<void> {
  const place = placeOf(identity, scope, message);
  await remove(place.owner, place.message, () => messageFolder(place));
}

/** Deletes the prepared files of a chat while `isCurrent` says so. */
export async function invalidatePreparedMediaScope(
  identity: Identity,
  scope: string,
  isCurrent: () => boolean = () => true,
): Promise<void> {
  if (!isCurrent()) return;
  const owner = ownerOf(identity);
  const chat = `${owner}:${scope}`;
  await remove(owner, chat, () => chatFolder({ owner, chat }), isCurrent);
}

/** Deletes the prepared files of a profile. It can be repeated after an interruption. */
export async function clearPreparedMediaOwner(owner: string): Promise<void> {
  if (!isHex(owner, 64)) throw new Error('Неверный профиль.');
  await remove(owner, owner, async () => ownerFolder(owner));
}

async function remove(
  owner: string,
  key: string,
  folder: () => Promise<string>,
  isCurrent: () => boolean = () => true,
): Promise<void> {
  generations.set(key, (generations.get(key) ?? 0) + 1);
  for (const writer of writers.values()) {
    if (Object.values(writer.place).includes(key)) writer.isCancelled = true;
  }
  removals.notify(key);
  await changes.run(owner, async () => {
    const uri = await folder();
    if (isCurrent()) await files.remove(uri);
  });
}

function subjectOf(context: PreparedMediaContext, message: MediaMessage): Subject {
  const place = placeOf(context.identity, context.scope, message);
  const media = describeMedia(message);
  const { revision = '', firstRevision = revision } = context;
  const signatures = [revision, firstRevision].map(each => JSON.stringify([place.message, media.signature, each]));
  return { context: guardPreparedMediaContext(context, message), place, media, signatures };
}

async function find(
  { context, place, media, signatures }: Subject,
  signal: AbortSignal | undefined,
  digest = media.digest,
): Promise<PreparedMediaFile | undefined> {
  await assertReadable(context, signal);
  const session = await beginLocalMedia(context.identity, signal);
  try {
    const folder = await messageFolder(place);
    session.check();
    await assertReadable(context, signal);
    const record = await readRecord(`${folder}${RECORD}`, session);
    session.check();
    const isSame =
      record !== undefined &&
      signatures.includes(record.signature) &&
      record.bytes === media.bytes &&
      (media.digest === undefined || record.digest === media.digest) &&
      (digest === undefined || record.digest === digest);
    if (!isSame) return undefined;
    const file = await files.info(`${folder}${record.file}`);
    if (file?.kind !== 'file' || file.size !== record.bytes || file.modified !== record.mtime) return undefined;
    session.check();
    await assertReadable(context, signal);
    session.check();
    return { uri: file.uri, bytes: media.bytes, mime: media.mime, name: media.name };
  } finally {
    session.close();
  }
}

/** Nothing for a record that can't be read: it only describes a copy. */
async function readRecord(uri: string, session: LocalMediaSession): Promise<PreparedMediaRecord | undefined> {
  try {
    const info = await files.info(uri);
    if (info?.kind !== 'file' || info.size > LONGEST_RECORD) return undefined;
    const text = await files.readText(uri);
    if (text.length > LONGEST_RECORD) return undefined;
    const record = await decryptLocalMedia(text, session);
    return isPreparedMediaRecord(record) ? record : undefined;
  } catch {
    return undefined;
  }
}

function isPreparedMediaRecord(value: unknown): value is PreparedMediaRecord {
  return (
    isRecord(value) &&
    value.v === 1 &&
    typeof value.signature === 'string' &&
    typeof value.file === 'string' &&
    FILE_NAME.test(value.file) &&
    typeof value.bytes === 'number' &&
    typeof value.mtime === 'number' &&
    isHex(value.digest, 64)
  );
}

/** The record comes last and older files go after it: at every moment it names a whole file, or none. */
async function write(
  { context, place, media, signatures }: Subject,
  bytes: Uint8Array,
  digest: string,
  writer: Writer,
  signal: AbortSignal | undefined,
): Promise<string> {
  const session = await beginLocalMedia(context.identity, signal);
  const checkWriter = () => {
    if (writer.isCancelled) throw abortError(STOPPED);
  };
  const check = () => {
    session.check();
    checkWriter();
  };
  try {
    check();
    await assertReadable(context, signal);
    const folder = await messageFolder(place);
    check();
    const name = `media-${hex(randomBytes(16))}.${extension(media.mime)}`;
    const uri = `${folder}${name}`;
    try {
      await changes.run(place.owner, async () => {
        check();
        await files.write(uri, bytes);
      });
      const [size, info] = await Promise.all([temporaryFileBytes(uri), files.info(uri)]);
      const record: PreparedMediaRecord = {
        v: 1,
        signature: signatures[0]!,
        file: name,
        bytes: size,
        mtime: info!.modified,
        digest,
      };
      const sealed = await encryptLocalMedia(record, session);
      check();
      await assertReadable(context, signal);
      await changes.run(place.owner, async () => {
        check();
        await files.write(`${folder}${RECORD}`, sealed);
      });
    } catch (error) {
      await files.remove(uri).catch(ignore);
      throw error;
    }
    // A removal that came during the last write takes the new files along.
    checkWriter();
    await changes.run(place.owner, () => removeOthers(place, folder, name)).catch(ignore);
    checkWriter();
    return uri;
  } finally {
    session.close();
  }
}

async function removeOthers({ message }: MediaPlace, folder: string, kept: string): Promise<void> {
  const others = (await files.list(folder))
    .filter(({ name }) => name !== kept && name !== RECORD)
    .map(({ uri }) => uri);
  const media = shown.get(message);
  if (media) media.replaced = others;
  else for (const uri of others) await files.remove(uri).catch(ignore);
}

async function assertReadable(context: PreparedMediaContext, signal: AbortSignal | undefined): Promise<void> {
  throwIfAborted(signal, STOPPED);
  await context.assertAvailable();
  throwIfAborted(signal, STOPPED);
}

function ignore(): void {}
