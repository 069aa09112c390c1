/*
 * Works on one photo in a temporary folder of its own: the input is copied in, the native module
 * makes a smaller upright picture from it, and recognition and drawing use that picture.
 * `createCleanCopySession` reserves the room and hands out an object whose methods lead to a
 * `PhotoWork`. Operations of the module run through `call`, which counts them and listens for
 * cancelling. Files are deleted according to three things: whether the session is disposed of,
 * whether the module is still busy, and how many finished copies are held.
 */
import { bytesToHex } from '@noble/ciphers/utils.js';
import { abortError } from '@/basics/abort';
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { FILE_MAX_BYTES } from '@/core/formats/attachment';
import type { TemporaryCacheReservation } from '@/core/storage/cache/cache-budget';
import { temporaryFileBytes } from '@/core/storage/cache/file-size';
import { reserveTemporaryCache } from '@/core/storage/cache/temporary-cache';
import { type CleanCopyModule, cleanCopyModule, type PictureArea } from '@/native/clean-copy';
import { files } from '@/platform/files';
import { randomBytes } from '@/platform/random';
import { LONGEST_BLOCK, MOST_BLOCKS, MOST_REGIONS } from './private-data';
import { type CleanCopyRect, normalizeCleanCopyRect } from './rectangles';

/** The photo to be copied. With `bytes` its address is never read. */
export type CleanCopyInput = { uri: string; name: string; mime: string; bytes?: Uint8Array };

/** A photo of which the covered places are gone. Its file belongs to whoever holds it, who disposes of it. */
export type CleanCopyResult = {
  uri: string;
  bytes: Uint8Array;
  width: number;
  height: number;
  mime: 'image/jpeg';
  name: string;
  dispose(): void;
};

type CleanCopyRecognition = {
  blocks: { text: string; rect: CleanCopyRect; confidence?: number }[];
  languages: string[];
  /** What is written in other languages stays unread. */
  limitedLanguages: boolean;
};

/** One photo in work. An operation whose signal fires ends them all. */
export type CleanCopySession = {
  /** The photo as it is shown, read and drawn: upright, and no larger than needed. */
  previewUri: string;
  width: number;
  height: number;
  recognize(signal: AbortSignal): Promise<CleanCopyRecognition>;
  render(covered: readonly CleanCopyRect[], signal: AbortSignal): Promise<CleanCopyResult>;
  /** Copies that were handed out stay until they are disposed of themselves. */
  dispose(): void;
};

const CLEAN_COPY_NAME = 'Rivu-clean-copy.jpg';

/**
 * The limit is only checked here and isn't passed to the module, so both have to agree on it.
 */
const LONGEST_SIDE = 2048;
const MOST_LANGUAGES = 10;
const DAY = 86_400_000;

/** Fails with "CLEAN_COPY_TOO_LARGE" for a photo with more points than can be worked on. */
export async function createCleanCopySession(input: CleanCopyInput, signal: AbortSignal): Promise<CleanCopySession> {
  if (signal.aborted) throw cancelled();
  const module = cleanCopyModule();
  // By this name a later run knows what a killed one left, and deletes it at once.
  const folder = `${files.cache}rivu-clean-${Date.now()}-${bytesToHex(randomBytes(8))}/`;
  // Room is reserved before the first file is written, so a refusal leaves nothing to delete.
  const room = await reserveTemporaryCache({
    key: folder,
    kind: 'media',
    bytes: 2 * FILE_MAX_BYTES,
    expires: Date.now() + DAY,
    remove: () => files.remove(folder),
  });
  if (!room) throw new Error('No room for a clean copy');
  const work = new PhotoWork(module, folder, room, signal);
  try {
    // The `await` is needed: without it a failed opening would get past the `catch`, and the
    // folder would stay.
    return await work.open(input);
  } catch (error) {
    work.dispose();
    throw error;
  }
}

class PhotoWork {
  private readonly source: string;
  private readonly image: string;
  private isDisposed = false;
  /**
   * Ends further work as `isDisposed` does, but deletes nothing: the holder still has to call
   * `dispose`.
   */
  private isCancelled = false;
  /**
   * A count, not a flag, because a recognition and a drawing may overlap.
   */
  private running = 0;
  private begun = 0;
  /** Copies that somebody holds. */
  private held = 0;

  constructor(
    private readonly module: CleanCopyModule,
    private readonly folder: string,
    private readonly room: TemporaryCacheReservation,
    private readonly creation: AbortSignal,
  ) {
    this.source = `${folder}source.dat`;
    this.image = `${folder}source.jpg`;
  }

  async open({ uri, bytes }: CleanCopyInput): Promise<CleanCopySession> {
    const { source, image } = this;
    // Checked before copying, so that an empty or oversized photo isn't written at all.
    await requireSize(bytes ? bytes.length : uri, 'input');
    try {
      await (bytes ? files.write(source, bytes) : files.borrow(uri, source));
      // The signal may have fired during the copying, which doesn't listen for it.
      this.guard();
      // Checked once more on the copy, since that is what the module will read.
      await requireSize(source, 'input');
      const size = requireImage(await this.call(this.creation, () => this.module.prepareImage(source, image)));
      await requireSize(image, 'image');
      return {
        previewUri: image,
        ...size,
        recognize: signal => this.recognize(signal),
        render: (covered, signal) => this.render(covered, size, signal),
        dispose: () => this.dispose(),
      };
    } finally {
      // All that follows works on the smaller picture.
      await files.remove(source).catch(() => {});
    }
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.stop();
  }

  private async recognize(signal: AbortSignal): Promise<CleanCopyRecognition> {
    const found: unknown = await this.call(signal, () => this.module.recognizeText(this.image));
    if (!isRecord(found) || !Array.isArray(found.blocks) || !Array.isArray(found.languages)) {
      throw new Error('Invalid clean copy recognition');
    }
    // Blocks are cut to the limit before the bad ones are dropped, so fewer may remain; languages
    // are filtered first and cut afterwards.
    return {
      blocks: found.blocks.slice(0, MOST_BLOCKS).flatMap(readBlock),
      languages: found.languages.filter(language => typeof language === 'string').slice(0, MOST_LANGUAGES),
      limitedLanguages: found.limitedLanguages === true,
    };
  }

  private async render(
    covered: readonly CleanCopyRect[],
    size: { width: number; height: number },
    signal: AbortSignal,
  ): Promise<CleanCopyResult> {
    this.guard(signal);
    if (covered.length > MOST_REGIONS) throw new Error('Too many clean copy masks');
    // Flattened to four numbers per mask: two masks make eight, and none make an empty list. A
    // mask that can't be used fails the whole copy, because skipping it would leave its place
    // uncovered.
    const masks = covered.flatMap(each => {
      const rect = normalizeCleanCopyRect(each);
      if (!rect) throw new Error('Invalid clean copy mask');
      return [rect.x, rect.y, rect.width, rect.height];
    });
    // A number is never used twice, even after a failure, so overlapping drawings don't write to
    // the same file.
    const uri = `${this.folder}copy-${++this.begun}.jpg`;
    try {
      const drawn = requireImage(await this.call(signal, () => this.module.renderImage(this.image, uri, masks)));
      // Masks are fractions of the working picture, and the result is handed out with that
      // picture's size, so the copy must match it exactly.
      if (drawn.width !== size.width || drawn.height !== size.height) throw new Error('Invalid clean copy output');
      await requireSize(uri, 'output');
      const bytes = await files.read(uri);
      // Reading the file took time in which the session may have ended; then the copy is deleted
      // instead of handed out.
      this.guard(signal);
      if (!isWholeJpeg(bytes)) throw new Error('Invalid clean copy JPEG');
      // Counted only after the last step that can fail, so the `catch` has no count to take back.
      this.held++;
      let isHeld = true;
      // Only the first call counts. With two copies held, disposing of one twice would otherwise
      // bring the count to 0 and delete the other.
      const dispose = () => {
        if (!isHeld) return;
        isHeld = false;
        this.held--;
        void this.forget(uri);
      };
      return { uri, bytes, ...size, mime: 'image/jpeg', name: CLEAN_COPY_NAME, dispose };
    } catch (error) {
      await this.forget(uri);
      throw error;
    }
  }

  /**
   * The signal given at creation keeps its power after opening: once it has fired, later
   * operations are refused too.
   */
  private guard(signal?: AbortSignal): void {
    if (this.isDisposed || this.isCancelled || this.creation.aborted || signal?.aborted) throw cancelled();
  }

  /** Runs one operation of the module. When `signal` fires meanwhile, nothing more is done with this photo. */
  private async call<Result>(signal: AbortSignal, operation: () => Promise<Result>): Promise<Result> {
    // A signal that has already fired sends no event, so it must be asked before listening.
    this.guard(signal);
    const cancel = () => {
      this.isCancelled = true;
      this.stop();
    };
    this.running++;
    signal.addEventListener('abort', cancel);
    try {
      const result = await operation();
      // A result that arrives after cancelling is thrown away, even if the module finished its
      // work.
      this.guard(signal);
      return result;
    } finally {
      signal.removeEventListener('abort', cancel);
      // Lowered before tidying: otherwise `tidy` would still see a running operation, and a
      // session disposed of meanwhile would keep its files.
      this.running--;
      this.tidy();
    }
  }

  /**
   * The module knows its work by the picture's path. A failed cancel is ignored, as the running
   * operation settles by itself and tidies then.
   */
  private stop(): void {
    this.module.cancel(this.image).catch(() => {});
    this.tidy();
  }

  private async forget(copy: string): Promise<void> {
    await files.remove(copy).catch(() => {});
    this.tidy();
  }

  /** The photo goes with the session, the folder with the last copy. What the module still reads or writes waits for it. */
  private tidy(): void {
    // May run many times; it acts only once the session is disposed of and the module is idle.
    // With two copies held only the picture goes, and after the second is disposed of the whole
    // folder does.
    if (!this.isDisposed || this.running) return;
    void (this.held ? files.remove(this.image) : this.room.remove()).catch(() => {});
  }
}

const cancelled = () => abortError('Clean copy cancelled');

/**
 * A number is taken as the count of bytes, a string as a file's path. A file whose size can't be
 * read counts as 0 and so fails like an empty one.
 */
async function requireSize(file: string | number, what: 'input' | 'image' | 'output'): Promise<void> {
  const bytes = typeof file === 'number' ? file : await temporaryFileBytes(file).catch(() => 0);
  if (!isIntegerWithin(bytes, 1, FILE_MAX_BYTES)) throw new Error(`Invalid clean copy ${what}`);
}

function requireImage({ width, height }: { width: number; height: number }): { width: number; height: number } {
  if (![width, height].every(side => isIntegerWithin(side, 1, LONGEST_SIDE))) {
    throw new Error('Invalid clean copy image');
  }
  return { width, height };
}

/**
 * Returns a list so that `flatMap` drops an unusable block by getting none. A `confidence` that
 * isn't a finite number is left out entirely; the block stays.
 */
function readBlock(block: unknown): CleanCopyRecognition['blocks'] {
  if (!isRecord(block) || typeof block.text !== 'string') return [];
  const { text, confidence } = block;
  const rect = normalizeCleanCopyRect(block.rect as PictureArea);
  if (!rect) return [];
  const isRated = typeof confidence === 'number' && Number.isFinite(confidence);
  return [{ text: text.slice(0, LONGEST_BLOCK), rect, ...(isRated && { confidence }) }];
}

/**
 * Looks only at the markers at both ends, FF D8 and FF D9, which is enough to notice a file that
 * was cut short. Empty input gives `false`.
 */
function isWholeJpeg(bytes: Uint8Array): boolean {
  const [first, second, beforeLast, last] = [bytes[0], bytes[1], bytes.at(-2), bytes.at(-1)];
  return first === 0xff && second === 0xd8 && beforeLast === 0xff && last === 0xd9;
}
