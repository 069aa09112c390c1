import { findNativeModule } from './find-module';
import { blobStoreStandIn } from './stand-ins/blob-store';
import { previewStandIn } from './stand-ins/previews';

export type BlobNamespace = 'attachment' | 'voice' | 'stage';

export type StoreReceipt = { v: 1; namespace: BlobNamespace; key: string; ticket: string; utf16Length: number };

/** "input": the given text was stored. "existing": another text was there before, and `value` is that one. */
export type ElectionReceipt = (StoreReceipt & { kind: 'input' }) | (StoreReceipt & { kind: 'existing'; value: string });

/** Large texts by key. Each operation decides and stores in one step; callers keep the order of those on one key. */
export type BlobStoreModule = {
  /** Every key that begins with `prefix`, in any order. */
  localBlobKeys(namespace: BlobNamespace, prefix: string): Promise<string[]>;
  localBlobGet(namespace: BlobNamespace, key: string): Promise<string | null>;
  localBlobSet(namespace: BlobNamespace, key: string, value: string): Promise<void>;
  localBlobSetVerified?(namespace: BlobNamespace, key: string, value: string, ticket: string): Promise<StoreReceipt>;
  /** Stores only where the key is absent, and answers the text that is there afterwards. */
  localBlobGetOrSet(namespace: BlobNamespace, key: string, value: string): Promise<string>;
  localBlobGetOrSetVerified?(
    namespace: BlobNamespace,
    key: string,
    value: string,
    ticket: string,
  ): Promise<ElectionReceipt>;
  localBlobRemove(namespace: BlobNamespace, key: string): Promise<void>;
  localBlobRemovePrefix(namespace: BlobNamespace, prefix: string): Promise<void>;
  /** Takes over a text from an older store, unless the key holds one already or was removed here, even while it was absent. */
  localBlobImport(
    namespace: BlobNamespace,
    key: string,
    legacyValue: string,
  ): Promise<{ kind: 'value'; value: string } | { kind: 'removed' }>;
};

export type PreviewModule = {
  /** Renders a picture, or a still of a video, into the file at `target` and answers its size in pixels. */
  preparePreview(source: string, isVideo: boolean, target: string): Promise<{ width: number; height: number }>;
  cancelPreview?(target: string): Promise<void>;
};

/** Storage and previews. The operations for preparing, streaming and sharing media have their types beside their callers. */
export type MediaModule = BlobStoreModule & Partial<PreviewModule>;

const standIn: MediaModule = { ...blobStoreStandIn, ...previewStandIn };

export function mediaModule(): MediaModule {
  return findNativeModule<MediaModule>('ZidaZiver') ?? standIn;
}
