/*
 * Brings the locally held statuses in line with the server: first which ids every author has, then
 * the entries of one author. Both replies count only while `feed.epoch` stays where it was when
 * they were asked for; once it moves, both are asked for again. The index is applied before the
 * author's list is gone through, because the list is filtered by it. Each item is then opened
 * through the secure archive or with the profile's own identity, and becomes an entry whose file
 * is read on demand.
 */
import { isHex, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { damaged, type StoryManifest, unwrapStory } from '@/core/crypto/story-packets';
import type { ServerClient } from '@/net/api/client/server-client';
import { retainLegacySecureStory } from '@/secure/lifecycle/recovery/story-review';
import { secureStoryArchive } from '@/secure/lifecycle/stories/archive';
import type { Messenger } from '../personal/messenger/messenger';
import { tryAll } from '../try-all';
import { readStory } from './download';
import { feedOf, type ServerStoryEntry, type StoryFeed, storiesChanged } from './feed';
import { areOrdinaryStoriesShown } from './secure-stories';

/** Asks the server who has statuses, and which ones `owner` has: a contact, or "me". */
export async function refreshServerStories(hub: Messenger, owner = 'me'): Promise<void> {
  const feed = feedOf(hub);
  const key = feed.keyOf(owner);
  await feed.runs(`refresh ${key}`, () => refresh(feed, key));
}

async function refresh(feed: StoryFeed, owner: string): Promise<void> {
  const client = await feed.open();
  // What was said before an own status came or went doesn't hold: it is asked again.
  for (let isApplied = false; !isApplied; ) isApplied = await takeLists(feed, client, owner);
}

/** False when an own status came or went meanwhile. */
async function takeLists(feed: StoryFeed, client: ServerClient, owner: string): Promise<boolean> {
  // Taken before either request goes out, so that a deletion, which raises `feed.epoch`, makes
  // replies asked for earlier count as stale.
  const { epoch, signal } = feed;
  const isCurrent = () => {
    feed.assertOpen();
    return feed.epoch === epoch;
  };
  const list = client.storyRequest(`/api/stories?owner=${owner}`, undefined, signal);
  // The list is awaited only after the index. Without this handler, a failure in the meantime
  // would be an unhandled rejection; `await list` below still throws it.
  list.catch(() => {});
  const index = parseIndex(await client.storyRequest('/api/stories/index', undefined, signal));
  if (!isCurrent()) return false;
  feed.apply(liveIndex(feed, index));

  const listed = parseList(await list);
  const isOrdinary = await areOrdinaryStoriesShown(feed.owner, owner);
  if (!isCurrent()) return false;
  // Entries already open are reused as the same objects, so their manifests aren't opened again
  // and the comparison at the end can go by identity.
  const known = new Map((feed.entries.get(owner) ?? []).map(entry => [entry.id, entry]));
  const entries: ServerStoryEntry[] = [];
  try {
    // One that can't be read hides no other.
    await tryAll(listed, async item => {
      // The server may still list what `liveIndex` has dropped as expired or removed.
      if (!feed.index.get(owner)?.includes(item.id)) return;
      const entry = known.get(item.id) ?? (await openItem(feed, owner, item, isOrdinary));
      if (entry) entries.push(entry);
    });
    return true;
  } finally {
    // Runs even when `tryAll` throws, so those that could be read are kept. Known a and b against
    // new a and c have equal size, but c isn't a known object, so the list is replaced.
    if (entries.length !== known.size || entries.some(entry => known.get(entry.id) !== entry)) {
      feed.entries.set(owner, entries);
      storiesChanged();
    }
  }
}

type SealedItem = { id: string; createdAt: unknown; expiresAt: unknown; nonce: string; ciphertext: string };
/** The key of a secure one came through the room with its author; own ones have none. */
type SecureItem = Omit<SealedItem, 'nonce' | 'ciphertext'> & { protocol: 3; room?: string; senderDevice?: string };
type Item = SealedItem | SecureItem;

/** Nothing for one whose key has yet to come. */
async function openItem(
  feed: StoryFeed,
  peer: string,
  item: Item,
  isOrdinary: boolean,
): Promise<ServerStoryEntry | undefined> {
  if ('protocol' in item) {
    const { id, room = '', senderDevice = '' } = item;
    const manifest = await secureStoryArchive().manifest(feed.owner, peer, id, room, senderDevice);
    if (manifest) return entryOf(feed, peer, item, manifest);
    // Nothing is stored for it, so the next refresh asks the archive again.
    if (peer !== feed.owner) return undefined;
    throw new Error(
      'Ключ собственной истории отсутствует на этом устройстве. Восстановите зашифрованную резервную копию.',
    );
  }
  const manifest = unwrapStory(item, feed.identity, peer, item.id);
  if (isOrdinary) return entryOf(feed, peer, item, manifest);
  await retainLegacySecureStory(feed.owner, peer, item);
  throw new Error('Старые истории сохранены для проверки защиты. Откройте раздел безопасности в настройках.');
}

function entryOf(feed: StoryFeed, peer: string, item: Item, manifest: StoryManifest): ServerStoryEntry {
  const { story, meta: attachment } = manifest;
  // Strict equality also settles the type of the outer times, which `parseList` leaves unchecked:
  // a text "1000" doesn't match the number 1000.
  if (story.createdAt !== item.createdAt || story.expiresAt !== item.expiresAt) throw damaged();
  return { peer, id: story.id, story, attachment, read: signal => readStory(feed, peer, manifest, signal) };
}

function liveIndex(feed: StoryFeed, index: ReadonlyMap<string, readonly string[]>): Map<string, readonly string[]> {
  const now = sharedTime();
  // A status that expires exactly now is over. Own removed ones stay hidden even before the server
  // has confirmed their deletion.
  const isLive = (owner: string, id: string) =>
    feed.expiryOf(owner, id) > now && !(owner === feed.owner && feed.removals.has(id));
  return new Map(
    [...index]
      .filter(([owner]) => !feed.hub.blocked.has(owner))
      .map(([owner, ids]) => [owner, ids.filter(id => isLive(owner, id))]),
  );
}

/**
 * One malformed entry rejects the whole reply, so a partial index is never applied.
 */
function parseIndex(reply: unknown): Map<string, string[]> {
  const peers = isRecord(reply) ? reply.peers : undefined;
  const isEntry = (value: unknown): value is { owner: string; ids: string[] } =>
    isRecord(value) && isHex(value.owner, 64) && Array.isArray(value.ids) && value.ids.every(id => isHex(id, 32));
  if (!Array.isArray(peers) || !peers.every(isEntry)) throw damaged();
  return new Map(peers.map(({ owner, ids }) => [owner, ids]));
}

function parseList(reply: unknown): Item[] {
  const items = isRecord(reply) ? reply.items : undefined;
  if (!Array.isArray(items) || !items.every(item => isRecord(item) && isHex(item.id, 32))) throw damaged();
  return items;
}
