import { quietly } from '@/basics/quietly';
import { isRecord } from '@/basics/record-checks';
import { mediaModule } from '@/native/media-module';
import { files } from '@/platform/files';
import { temporaryFileBytes } from './file-size';

/** A small picture that stands for a photo, or for a video before it plays. */
export type LocalMediaPreview = {
  url: string;
  /** Width by height. */
  ratio: number;
  /** What it costs in memory while it is shown. */
  bytes: number;
};

const LONGEST_INDEX = 2048;
const LARGEST_PREVIEW = 2 * 2 ** 20;
const MOST_MEMORY = 16 * 2 ** 20;

/**
 * Renders a preview into the file at `target`, or gives nothing: on a failure, a time-out or an abort. `settle` is called
 * when the native side can no longer write to `target`, which may be long after that.
 */
export function nativeMediaPreview(
  source: string,
  isVideo: boolean,
  target: string,
  timeoutMs = 8000,
  signal?: AbortSignal,
  settle?: () => void,
): Promise<LocalMediaPreview | undefined> {
  const settled = () => {
    try {
      settle?.();
    } catch {
      // There may be a preview all the same.
    }
  };
  if (signal?.aborted) {
    settled();
    return Promise.resolve(undefined);
  }
  return new Promise(resolve => {
    let isDecided = false;
    const decide = (preview?: LocalMediaPreview) => {
      isDecided = true;
      clearTimeout(timer);
      signal?.removeEventListener('abort', giveUp);
      resolve(preview);
    };
    const giveUp = () => {
      decide();
      void quietly(async () => mediaModule().cancelPreview?.(target));
      void discard(target);
    };
    const render = async () => {
      const preview = await quietly(() => renderPreview(source, isVideo, target));
      if (isDecided || !preview) await discard(target);
      settled();
      if (!isDecided) decide(preview);
    };
    const timer = setTimeout(giveUp, timeoutMs);
    signal?.addEventListener('abort', giveUp, { once: true });
    void render();
  });
}

async function renderPreview(source: string, isVideo: boolean, target: string): Promise<LocalMediaPreview | undefined> {
  const rendered = await mediaModule().preparePreview?.(source, isVideo, target);
  const { width, height } = rendered ?? { width: 0, height: 0 };
  if (!isPositive(width) || !isPositive(height)) return undefined;
  return { url: target, ratio: width / height, bytes: (await temporaryFileBytes(target)) + width * height * 4 };
}

/** The preview that was kept beside a file, while both are exactly as they were then. */
export async function loadLocalMediaPreview(source: string): Promise<LocalMediaPreview | undefined> {
  const kept = sideCarOf(source);
  if (!kept) return undefined;
  return quietly(async () => {
    if ((await temporaryFileBytes(kept.index)) > LONGEST_INDEX) return undefined;
    const index: unknown = JSON.parse(await files.readText(kept.index));
    if (!isRecord(index) || index.v !== 1 || !isPositive(index.ratio) || !isMemory(index.memoryBytes)) return undefined;
    const [original, image] = await Promise.all([stateOf(source), stateOf(kept.image)]);
    const isUnchanged =
      index.sourceBytes === original.bytes &&
      index.sourceMtime === original.modified &&
      index.previewBytes === image.bytes &&
      index.previewMtime === image.modified;
    return isUnchanged ? { url: kept.image, ratio: index.ratio, bytes: index.memoryBytes } : undefined;
  });
}

/** Keeps a rendered preview beside the file that it shows. Gives nothing when it can't be kept; then nothing is left. */
export async function saveLocalMediaPreview(
  source: string,
  preview: LocalMediaPreview,
): Promise<LocalMediaPreview | undefined> {
  const kept = sideCarOf(source);
  const { url, ratio, bytes } = preview;
  if (!kept || !isPositive(ratio) || !isMemory(bytes) || url === source) return undefined;
  const before = await quietly(() => stateOf(source));
  const size = await quietly(() => temporaryFileBytes(url));
  if (!before || size === undefined || size > LARGEST_PREVIEW) return undefined;
  const saved = await quietly(async () => {
    // The index goes first and comes last: there is never one that describes another image.
    await files.remove(kept.index);
    await files.copy(url, kept.image);
    const after = await stateOf(source);
    if (after.bytes !== before.bytes || after.modified !== before.modified) return undefined;
    const image = await stateOf(kept.image);
    const index = {
      v: 1,
      sourceBytes: before.bytes,
      sourceMtime: before.modified,
      previewBytes: image.bytes,
      previewMtime: image.modified,
      ratio,
      memoryBytes: bytes,
    };
    await files.write(kept.index, JSON.stringify(index));
    return { url: kept.image, ratio, bytes };
  });
  if (!saved) await removeLocalMediaPreview(source);
  return saved;
}

export async function removeLocalMediaPreview(source: string): Promise<void> {
  const kept = sideCarOf(source);
  if (!kept) return;
  await discard(kept.index);
  await discard(kept.image);
}

function sideCarOf(source: string): { image: string; index: string } | undefined {
  if (!source.startsWith('file://')) return undefined;
  return { image: `${source}.rivu-preview-v1.jpg`, index: `${source}.rivu-preview-v1.json` };
}

async function stateOf(uri: string): Promise<{ bytes: number; modified: number }> {
  const info = await files.info(uri);
  if (info?.kind !== 'file') throw new Error('Файл не найден.');
  return { bytes: info.size, modified: info.modified };
}

function isPositive(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}

function isMemory(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= MOST_MEMORY;
}

async function discard(uri: string): Promise<void> {
  await quietly(() => files.remove(uri));
}
