import { throwIfAborted } from '@/basics/abort';
import { digestFile } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { type Attachment, cachedFilePart, parseAttachment, parseFilePart } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { type FailRun, type ProcessStep, readMediaPartGroups, readMediaParts } from '@/core/formats/part-pipelines';
import {
  assertAttachmentReady,
  attachmentPrefix,
  commitFenceKey,
  decodeFilePart,
  readFilePart,
  removeAttachment,
  writeFilePart,
} from './attachment-store';
import { attachmentBlobs } from './blob-store';
import { beginPersonalMedia, type PersonalMediaWork } from './personal-media-guards';
import { authenticateAndSavePreparedAttachment } from './prepared-media';
import type { MediaTransferTrace } from './transfer-diagnostics';

/** Fails once the file may no longer be received. To be asked after every wait. */
export type AssertCurrent = () => Promise<void>;

/** Gets one part, as base64 text. */
export type PartReader = (index: number, signal: AbortSignal, assertCurrent: AssertCurrent) => Promise<string>;

/** Gets one or two parts at once and hands each over as soon as it is there. */
export type PartGroupReader = (
  missing: readonly number[],
  signal: AbortSignal,
  assertCurrent: AssertCurrent,
  process: ProcessStep,
  deliver: (index: number, base64: string) => Promise<void>,
  fail: FailRun,
) => Promise<void>;

export type ReceiveOptions = {
  signal?: AbortSignal;
  /** False: a stored part that can't be read is got again. Otherwise it ends the receive. */
  strict?: boolean;
  /** The caller finishes it. */
  trace?: MediaTransferTrace;
  /** Told once of each part that has its place in the file. */
  onPart?(index: number, bytes: number): void;
  /** For a file that its sender is still uploading: waits until it is complete. Nobody can read the file before. */
  commit?(signal: AbortSignal, assertCurrent: AssertCurrent): Promise<void>;
  /** The sender's upload is known to be complete, though an earlier receive may have waited for it. */
  resume?: boolean;
  /** Takes the place of the reader of single parts. */
  readGroup?: PartGroupReader;
  /** The file isn't prepared for showing: whoever opens it makes a copy for as long as they need it. */
  isKeptClosed?: boolean;
};

/** After these nothing that is stored can be trusted: the next receive begins anew. */
const WRONG_FILE = ['Контрольная сумма файла не совпадает.', 'Размер файла не совпадает.'];

/** Whether a file came whole and is another one than its message names. */
export function isWrongFile(error: unknown): boolean {
  return error instanceof Error && WRONG_FILE.includes(error.message);
}

/**
 * Receives the file of a contact's message. Parts that an earlier attempt stored aren't got again. Once this has
 * succeeded, the file is there whole, is the one that the message names, and is prepared for showing, unless `isKeptClosed`.
 */
export async function receiveAttachment(
  identity: Identity,
  peer: string,
  id: string,
  attachment: Attachment,
  readPart: PartReader,
  options: ReceiveOptions = {},
): Promise<void> {
  const own = { ...identity };
  try {
    await receive(identity, peer, id, parseAttachment(attachment), readPart, options);
  } catch (error) {
    if (isWrongFile(error)) {
      // What can't be removed now is found out again by the next receive.
      await removeAttachment(own, peer, 'peer', id).catch(() => {});
    }
    throw error;
  }
}

async function receive(
  identity: Identity,
  peer: string,
  id: string,
  meta: Attachment,
  readPart: PartReader,
  options: ReceiveOptions,
): Promise<void> {
  const { signal, trace, commit, resume, readGroup, isKeptClosed } = options;
  const work = await beginPersonalMedia(identity, peer, 'peer', id, signal);
  const { session, context } = work;
  const assertCurrent = async () => {
    session.check();
    await context.assertAvailable();
    session.check();
  };
  try {
    await assertCurrent();
    const prefix = attachmentPrefix(session.identity, peer, 'peer', id);
    const fence = commitFenceKey(prefix);
    if (commit) await attachmentBlobs.set(fence, '1');
    else if (!resume) await assertAttachmentReady(session.identity, peer, 'peer', id);
    await assertCurrent();

    const file = new Uint8Array(meta.bytes);
    const stepsUnder = (runSignal: AbortSignal) => createPartSteps(work, prefix, meta, file, runSignal, options);
    if (readGroup) await readInGroups(meta.parts, session.signal, stepsUnder, readGroup);
    else {
      await readMediaParts(meta.parts, session.signal, async (index, runSignal) => {
        const steps = stepsUnder(runSignal);
        if (await steps.reuse(index)) return;
        await steps.accept(index, await readPart(index, runSignal, steps.assertRunning));
      });
    }

    await assertCurrent();
    if (commit) {
      await commit(session.signal, assertCurrent);
      await assertCurrent();
    }
    const endAuthenticate = trace?.span('authenticate');
    const message = { id, from: 'peer', attachment: meta } as const;
    if (!isKeptClosed) await authenticateAndSavePreparedAttachment(context, message, file, meta.name, session.signal);
    else if ((await digestFile(file)) !== meta.digest) throw new Error('Контрольная сумма файла не совпадает.');
    endAuthenticate?.();
    await assertCurrent();
    if (commit || resume) {
      const endFinalize = trace?.span('finalize');
      await attachmentBlobs.remove(fence);
      endFinalize?.();
      await assertCurrent();
    }
  } finally {
    session.close();
  }
}

type PartSteps = {
  check(): void;
  assertRunning: AssertCurrent;
  /** True when the part was stored already and has its place now. */
  reuse(index: number): Promise<boolean>;
  /** Stores a part that was got, and puts it in its place. */
  accept(index: number, base64: string): Promise<void>;
};

/** What is done with one part of `file`. `runSignal` fires with the first failure of any part. */
function createPartSteps(
  { session, context, checkPair }: PersonalMediaWork,
  prefix: string,
  meta: Attachment,
  file: Uint8Array,
  runSignal: AbortSignal,
  { strict = true, trace, onPart }: ReceiveOptions,
): PartSteps {
  const check = () => {
    session.check();
    throwIfAborted(runSignal, 'Загрузка отменена.');
  };
  const assertRunning = async () => {
    check();
    await context.assertAvailable();
    check();
  };
  const place = async (index: number, bytes: Uint8Array) => {
    await assertRunning();
    file.set(bytes, index * FILE_PART_BYTES);
    try {
      onPart?.(index, bytes.length);
    } catch {
      // Who only watches must not end the receive.
    }
  };
  return {
    check,
    assertRunning,
    async reuse(index) {
      await assertRunning();
      const base64 = await readFilePart(session, prefix, meta, index, cachedFilePart, trace).catch(error => {
        check();
        if (strict) throw error;
        return undefined;
      });
      // Nothing more is fetched once another part has failed.
      check();
      const bytes = base64 === undefined ? undefined : decodeFilePart(base64);
      if (!bytes) return false;
      await place(index, bytes);
      return true;
    },
    async accept(index, text) {
      await assertRunning();
      const base64 = parseFilePart({ index, base64: text }, meta, index);
      const bytes = decodeFilePart(base64);
      if (!bytes) throw new Error('Повреждённый фрагмент файла.');
      await writeFilePart(session, prefix, { index, base64 }, checkPair, trace, assertRunning);
      await place(index, bytes);
    },
  };
}

function readInGroups(
  parts: number,
  signal: AbortSignal,
  stepsUnder: (runSignal: AbortSignal) => PartSteps,
  readGroup: PartGroupReader,
): Promise<void> {
  return readMediaPartGroups(parts, signal, async (indexes, runSignal, process, fail) => {
    const steps = stepsUnder(runSignal);
    const reused = await settledInOrder(indexes.map(index => process(() => steps.reuse(index))));
    const missing = indexes.filter((_, at) => !reused[at]);
    if (missing.length === 0) return;
    const awaited = new Set(missing);
    const deliver = async (index: number, base64: string) => {
      if (!awaited.delete(index)) throw new Error('Фрагмент относится к другому файлу.');
      await process(() => steps.accept(index, base64));
    };
    await readGroup(missing, runSignal, steps.assertRunning, process, deliver, fail);
    steps.check();
    if (awaited.size > 0) throw new Error('Получены не все фрагменты файла.');
  });
}

/** Waits for all, then fails with the first failure in their order. */
async function settledInOrder<Result>(work: readonly Promise<Result>[]): Promise<Result[]> {
  await Promise.allSettled(work);
  return Promise.all(work);
}
