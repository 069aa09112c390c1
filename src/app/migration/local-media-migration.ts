import { encodeUtf8 } from '@/core/crypto/codecs';
import type { LegacyBlobMigration, StepCheck } from '@/core/storage/media/blob-store';
import { type LocalContentProgress, type LocalContentWork, stopTest } from './progress';

export type MediaNamespace = 'attachment' | 'voice';

/** Where media lies, and where older versions kept it. */
export type LocalMediaMigrationSource = {
  /** The keys of media in the key-value store. */
  legacyKeys(): Promise<readonly string[]>;
  /** The namespace into which a value moves; nothing where it stays. */
  classifyLegacy(key: string): Promise<MediaNamespace | undefined>;
  legacyValue(namespace: MediaNamespace, key: string): Promise<string | null>;
  move(namespace: MediaNamespace, key: string, check: StepCheck): Promise<LegacyBlobMigration>;
  keys(namespace: MediaNamespace): Promise<readonly string[]>;
  get(namespace: MediaNamespace, key: string): Promise<string | null>;
  /** Whether the value is a media record: others are moved as they are. */
  contentKey(key: string): boolean;
  /** The present form of a record; the same text where it has it. */
  convert(key: string, value: string): Promise<string>;
  replace(namespace: MediaNamespace, key: string, expected: string, value: string, check: StepCheck): Promise<boolean>;
  finalize(namespace: MediaNamespace, key: string, legacy: string, value: string, check: StepCheck): Promise<boolean>;
};

type Item = { namespace: MediaNamespace; key: string };

const DIFFERENT = 'Локальные копии файла различаются. Исходные данные сохранены.';

const inOrder = (keys: readonly string[]) => [...new Set(keys)].sort();
const sizeOf = (text: string | null) => (text === null ? 0 : encodeUtf8(text).length);

/**
 * Moves media out of the key-value store, and then gives each record its present form: one key in each step. A copy goes only
 * after the other one was found to hold the same.
 */
export function createLocalMediaMigration(source: LocalMediaMigrationSource, check: StepCheck): LocalContentWork {
  const progress: LocalContentProgress = {
    done: false,
    phase: 'move',
    movedRecords: 0,
    movedBytes: 0,
    convertedRecords: 0,
  };
  let legacy: readonly string[] | undefined;
  let items: readonly Item[] | undefined;
  let position = 0;
  let isBusy = false;

  const countMoved = (text: string | null) => {
    progress.movedRecords++;
    progress.movedBytes += sizeOf(text);
  };

  async function move(key: string, { test, wait }: ReturnType<typeof stopTest>): Promise<void> {
    const namespace = await wait(source.classifyLegacy(key));
    if (!namespace) return;
    const old = await wait(source.legacyValue(namespace, key));
    const { kind, legacyRemoved } = await wait(source.move(namespace, key, test));
    // Two records may hold the same in two forms: that shows when they are converted.
    if (kind === 'conflict' && !source.contentKey(key)) throw new Error(DIFFERENT);
    if (legacyRemoved) countMoved(old);
  }

  async function convert({ namespace, key }: Item, { test, wait }: ReturnType<typeof stopTest>): Promise<void> {
    const old = await wait(source.legacyValue(namespace, key));
    let current = await wait(source.get(namespace, key));
    if (current === null) return;
    const plain = await wait(source.convert(key, current));
    if (plain !== current) {
      if (await wait(source.replace(namespace, key, current, plain, test))) {
        progress.convertedRecords++;
        current = plain;
      } else {
        current = await wait(source.get(namespace, key));
        if (current !== null && (await wait(source.convert(key, current))) !== current) {
          throw new Error('Файл изменился во время переноса. Исходные данные сохранены.');
        }
      }
    }
    if (old === null || current === null) return;
    if ((await wait(source.convert(key, old))) !== current) throw new Error(DIFFERENT);
    if (await wait(source.finalize(namespace, key, old, current, test))) countMoved(old);
  }

  async function step(signal: AbortSignal): Promise<void> {
    const stop = stopTest(signal, check);
    stop.test();
    if (progress.phase === 'move') {
      legacy ??= inOrder(await stop.wait(source.legacyKeys()));
      const key = legacy[position];
      if (key === undefined) {
        progress.phase = 'plain';
        position = 0;
        return;
      }
      await move(key, stop);
      position++;
    } else if (progress.phase === 'plain') {
      if (!items) {
        const found: Item[] = [];
        for (const namespace of ['attachment', 'voice'] as const) {
          const keys = inOrder(await stop.wait(source.keys(namespace)));
          found.push(...keys.filter(source.contentKey).map(key => ({ namespace, key })));
        }
        items = found;
      }
      const item = items[position];
      if (!item) {
        progress.phase = 'done';
        progress.done = true;
        return;
      }
      await convert(item, stop);
      position++;
    }
  }

  return {
    async next(signal) {
      if (isBusy) throw new Error('Перенос уже выполняется.');
      isBusy = true;
      try {
        await step(signal);
        return { ...progress };
      } finally {
        isBusy = false;
      }
    },
  };
}
