import { keepScreenAwake } from '@/platform/screen-awake';
import { findNativeModule } from './find-module';
import { blobStoreStandIn } from './stand-ins/blob-store';
import { photoStandIn } from './stand-ins/photos';
import { cancelPreparation } from './stand-ins/preparations';
import { previewStandIn } from './stand-ins/previews';
import { videoStandIn } from './stand-ins/videos';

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
  /** Also forgets which of these keys were removed. */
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

/** Upright sides in pixels. What the file doesn't tell is missing. */
export type NativeVideoFacts = {
  /** In seconds. */
  duration: number;
  width: number;
  height: number;
  hasAudio: boolean;
  /** An MP4 that every phone plays: H.264 with AAC, or without sound. */
  compatibleMp4: boolean;
  frameRate?: number;
  videoBitsPerSecond?: number;
  audioBitsPerSecond?: number;
};

/** `width` and `height` are those of the upright source. */
export type NativeImageResult = { uri: string; width: number; height: number; mime: string; retainedOriginal: boolean };

export type ImageLimits = {
  mime: string;
  maxEdge: number;
  /** Of the source: a larger one is refused. */
  maxPixels: number;
  quality: number;
  inputMaxBytes: number;
  outputMaxBytes: number;
};

export type VideoLimits = {
  edge: number;
  shortEdge: number;
  bitrate: number;
  audioBitrate: number;
  inputMaxBytes: number;
  outputMaxBytes: number;
};

/** New files lie in the cache folder and are the caller's. `key` names one preparation, for `cancel`. */
export type PreparationModule = {
  prepareImageWithLimit(key: string, source: string, limits: ImageLimits): Promise<NativeImageResult>;
  inspectVideo(source: string): Promise<NativeVideoFacts>;
  inspectVideoWithLimit?(source: string, mostBytes: number): Promise<NativeVideoFacts>;
  inspectChatVideo?(source: string, mostBytes: number): Promise<NativeVideoFacts>;
  /** The address of a new MP4. */
  prepareChatVideo?(key: string, source: string, limits: VideoLimits & { frameRate: number }): Promise<string>;
  /** `seconds`: a longer video is refused. `round`: the square in its middle. */
  prepareVideo(
    key: string,
    source: string,
    edge: number,
    shortEdge: number,
    bitrate: number,
    audioBitrate: number,
    seconds: number,
    round: boolean,
  ): Promise<string>;
  prepareVideoWithLimit?(
    key: string,
    source: string,
    limits: VideoLimits & { duration: number; round: boolean },
  ): Promise<string>;
  /** The preparation of that key fails soon and leaves no file. */
  cancel(key: string): Promise<void>;
  /** The screen stays on while any key is on. */
  setRecordingScreenAwake?(key: string, on: boolean): Promise<void>;
};

/** Streaming stands in `streaming-video.ts`; the operations for sharing media have their types beside their callers. */
export type MediaModule = BlobStoreModule & Partial<PreviewModule> & PreparationModule;

const standIn: MediaModule = {
  ...blobStoreStandIn,
  ...previewStandIn,
  ...photoStandIn,
  ...videoStandIn,
  cancel: async key => cancelPreparation(key),
  setRecordingScreenAwake: async (key, on) => keepScreenAwake(key, on),
};

/** Where nothing can make a film smaller, it leaves as it was recorded. */
export const canEncodeVideos = (): boolean => !!findNativeModule('ZidaZiver') || 'VideoEncoder' in globalThis;

export function mediaModule(): MediaModule {
  return findNativeModule<MediaModule>('ZidaZiver') ?? standIn;
}
