import { stillScreen } from '@/basics/still-screen';
import { mediaResourceKey, type ResourceMessage, retainedMediaResourceKeys } from './media-resource-keys';
import { loadMediaResource, type MediaResource, type MediaSource } from './media-resource-loading';
import { type LongWork, MediaResourceCache } from './resource-cache';

/** One for all chats; each chat that supplies media is a scope. */
const resources = new MediaResourceCache<MediaResource>(resource => resource.dispose(), {
  maxBytes: 2 ** 30,
  concurrency: 1,
  cancelUnused: true,
  // Photos that only fly past are gone before they are loaded.
  mayLoad: stillScreen,
  refsChanged: (resource, count) => resource.cacheRefs?.(count),
});

/** The chats that each owner had at its last sync. */
const sourcesOf = new Map<object, Set<MediaSource>>();
/** Where in the messages of a chat each cached key was found. */
const memos = new WeakMap<MediaSource, Map<string, number>>();

let localChat: ((peer: string) => MediaSource) | undefined;

/** The app hands in at its start what reads the media of a chat that isn't open. */
export function provideLocalChatMedia(provided: (peer: string) => MediaSource): void {
  localChat = provided;
}

/** The media if it is loaded. */
export function peekMediaResource(
  source: MediaSource | undefined,
  message: ResourceMessage,
): MediaResource | undefined {
  return source && resources.peek(source, mediaResourceKey(message));
}

/** Loads the media of a message, or shares what is loaded, and keeps it until `release`. */
export function acquireMediaResource(
  source: MediaSource,
  message: ResourceMessage,
): { promise: Promise<MediaResource>; release(): void } {
  return resources.acquire(source, mediaResourceKey(message), (signal, atLength) =>
    loadNativeMediaResource(source, message, undefined, signal, atLength),
  );
}

/** Loads the media for the caller alone, who disposes of it: from an open chat, or from what is stored of the one with `peer`. */
export function loadNativeMediaResource(
  source: MediaSource | undefined,
  message: ResourceMessage,
  peer?: string,
  signal?: AbortSignal,
  atLength?: LongWork,
): Promise<MediaResource> {
  if (!source) return loadMediaResource(peer === undefined ? undefined : localChat?.(peer), message, signal);
  const key = mediaResourceKey(message);
  return loadMediaResource(source, message, signal, {
    resized: () => resources.reweigh(),
    removed(resource) {
      if (resources.peek(source, key) === resource) resources.discard(source, key);
    },
    atLength,
  });
}

/** Drops what the chats of this owner no longer show. To be called after every change of them. */
export function syncMediaResources(
  owner: object,
  chats: readonly { source: MediaSource; messages: readonly ResourceMessage[] }[],
): void {
  for (const { source, messages } of chats) {
    const keys = resources.keys(source);
    if (keys.length === 0) {
      memos.delete(source);
      continue;
    }
    const memo = memos.get(source) ?? new Map<string, number>();
    memos.set(source, memo);
    resources.retain(source, retainedMediaResourceKeys(keys, messages, mediaResourceKey, memo, Date.now()));
  }
  const present = new Set(chats.map(({ source }) => source));
  for (const source of sourcesOf.get(owner) ?? []) if (!present.has(source)) drop(source);
  sourcesOf.set(owner, present);
}

/** Drops the media of messages whose files are gone. Whoever shows one of them hears of it. */
export function dropMediaResources(source: MediaSource, messages: readonly ResourceMessage[]): void {
  for (const message of messages) resources.discard(source, mediaResourceKey(message));
}

export function clearMediaResources(owner: object): void {
  for (const source of sourcesOf.get(owner) ?? []) drop(source);
  sourcesOf.delete(owner);
}

function drop(source: MediaSource): void {
  resources.clear(source);
  memos.delete(source);
}
