/*
 * Reads what waits on the server for one profile, fetches sealed file parts, and acknowledges or
 * deletes single items. Operations that talk to the server run through `connected`, which opens a
 * client, compares the signed-in profile with the owner around each request, and closes the client
 * at the end. Replies that are read are checked field by field with `demand`, and one bad entry
 * rejects the whole result, so callers never get a partial list. `legacyRecoveryNetwork` supplies
 * the real profile, access and pair state, while `createLegacyRecoveryNetwork` takes them as
 * arguments.
 */
import {
  isExactRecord,
  isHex,
  isIntegerWithin,
  isRecord,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';
import { base64Size } from '@/core/crypto/codecs';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { pairEpoch } from '@/core/storage/history/pair-state';
import { existingAccessClient, loadAccess } from '@/net/api/access/access-client';
import type { ServerClient } from '@/net/api/client/server-client';
import type { ArchivedPart } from '@/secure/protocol/journals/legacy-archive';
import { type LegacyArchiveSource, parseLegacyArchiveSource } from '@/secure/protocol/journals/legacy-archive-records';
import type { LegacyRecoveryScope } from '@/secure/protocol/journals/legacy-inbox-review';

/** A message that waits on the server, as it is there. */
export type LegacyScanEntry = {
  readonly scope: LegacyRecoveryScope;
  readonly lane: 'live' | 'archive';
  /**
   * The entry exactly as the server sent it. Only the fields that `scan` needs were checked, so
   * other fields may hold anything.
   */
  readonly raw: UnknownRecord;
};

export type LegacyStoryEntry = { readonly author: string; readonly raw: UnknownRecord };

/** What the server still has of the ordinary ways. Nothing there is opened, and only `ack` and `cancelOwnStory` change it. */
export type LegacyRecoveryNetwork = {
  scan(owner: string): Promise<LegacyScanEntry[]>;
  /** One sealed part of an item's file. */
  part(owner: string, source: LegacyArchiveSource, index: number, signal?: AbortSignal): Promise<ArchivedPart>;
  ack(owner: string, source: LegacyArchiveSource): Promise<void>;
  stories(owner: string): Promise<LegacyStoryEntry[]>;
  cancelOwnStory(owner: string, id: string): Promise<void>;
};

export type NetworkSources = {
  /** The signed-in profile. Fails when its keys have changed. */
  currentOwner(): Promise<string>;
  client(owner: string): Promise<ServerClient>;
  pairEpoch(owner: string, peer: string): string | undefined;
};

const MOST_ITEMS = 100;
/**
 * A scan reads three lists of at most 100 entries each, which makes 300.
 */
const MOST_ENTRIES = 300;
/**
 * With 100 authors and 15 stories each, 1500 could arrive. The collector throws at the 1001st
 * instead of cutting the list short.
 */
const MOST_STORIES = 1000;
const MOST_STORIES_OF_ONE = 15;
const MOST_TEXT = 33_554_432;
const HIGHEST_PART = 79;
const LONGEST_PART = 1_500_000;

const GROUP_WAYS = { live: '/api/groups', archive: '/api/groups/history' } as const;

/**
 * Narrows the type for the lines after it, so the values checked here can be used without casts.
 * Bad arguments, bad replies and aborted calls all end in this same error.
 */
function demand(isSound: boolean): asserts isSound {
  if (!isSound) throw new Error('Неверный источник переноса. Исходные данные не подтверждены и не удалены.');
}

export function createLegacyRecoveryNetwork(sources: NetworkSources): LegacyRecoveryNetwork {
  async function check(owner: string): Promise<void> {
    if (!isHex(owner, 64) || (await sources.currentOwner()) !== owner) {
      throw new Error('Профиль изменился. Перенос остановлен.');
    }
  }

  /** Runs `work` with requests that each belong to the owner alone. */
  async function connected<Result>(
    owner: string,
    work: (ask: <Reply>(request: (client: ServerClient) => Promise<Reply>) => Promise<Reply>) => Promise<Result>,
  ): Promise<Result> {
    await check(owner);
    const client = await sources.client(owner);
    try {
      // The `await` matters: if the promise were returned bare, `finally` would close the client
      // while requests are still running.
      return await work(async request => {
        await check(owner);
        const reply = await request(client);
        // A reply that arrives after the profile has changed is dropped. For a request that
        // changes something, the server may already have acted although the caller sees a failure.
        await check(owner);
        return reply;
      });
    } finally {
      client.close();
    }
  }

  return {
    scan: owner =>
      connected(owner, async ask => {
        const entries = collector<LegacyScanEntry>(MOST_ENTRIES);
        for (const raw of listOf(await ask(client => client.inbox()), MOST_ITEMS)) {
          // Other kinds share this inbox. They are passed over before their fields are checked, so
          // they can't make the scan fail.
          if (raw.kind !== 'message') continue;
          const { sender: peer, id } = raw;
          demand(isHex(peer, 64) && peer !== owner && isHex(id, 32));
          const epoch = sources.pairEpoch(owner, peer);
          demand(epoch === undefined || isHex(epoch, 32));
          // Without a known pair epoch the key is left out of the scope altogether, not set to
          // undefined.
          entries.add({ scope: { kind: 'peer', peer, ...(epoch !== undefined && { epoch }) }, lane: 'live', raw });
        }
        for (const lane of ['live', 'archive'] as const) {
          const reply = await ask(client => client.groupRequest(`${GROUP_WAYS[lane]}/inbox`));
          for (const raw of listOf(isRecord(reply) && reply.items, MOST_ITEMS)) {
            const { groupId, recipientEpoch: epoch } = raw;
            // The group entry must be addressed to the owner. Its epoch is the recipient's, as the
            // server states it, whereas a peer's epoch comes from local pair state.
            demand(raw.recipient === owner && isHex(groupId, 32) && isHex(epoch, 32));
            demand(isHex(raw.sender, 64) && isHex(raw.id, 32));
            entries.add({ scope: { kind: 'group', groupId, epoch }, lane, raw });
          }
        }
        return entries.all;
      }),

    async part(owner, source, index, signal) {
      // Source, index and abort signal are checked before connecting, so a bad call costs no
      // request.
      const item = sourceOf(source, owner);
      demand(isIntegerWithin(index, 0, HIGHEST_PART) && !signal?.aborted);
      const reply = await connected(owner, ask => ask(client => requestPart(client, item, index, signal)));
      // The signal is checked again because it may have been aborted while the request ran. The
      // reply may have no fields besides these two.
      demand(!signal?.aborted && isExactRecord(reply, ['ciphertext', 'nonce']) && isHex(reply.nonce, 48));
      const { nonce, ciphertext } = reply;
      demand(isTextWithin(ciphertext, 0, LONGEST_PART));
      demand(item.kind === 'story' ? base64Size(ciphertext) !== undefined : isHexText(ciphertext));
      return { nonce, ciphertext };
    },

    async ack(owner, source) {
      const item = sourceOf(source, owner);
      // The server drops statuses by itself.
      if (item.kind === 'story') return check(owner);
      await connected(owner, ask =>
        ask((client): Promise<unknown> => {
          if (item.kind === 'peer') return client.ack(item.peer, item.id);
          const { groupId, sender, id, lane } = item;
          return client.groupRequest(`${GROUP_WAYS[lane]}/ack`, { items: [{ groupId, sender, id }] });
        }),
      );
    },

    stories: owner =>
      connected(owner, async ask => {
        const entries = collector<LegacyStoryEntry>(MOST_STORIES);
        const index = await ask(client => client.storyRequest('/api/stories/index'));
        const seen = new Set<string>();
        for (const { owner: author } of listOf(isRecord(index) && index.peers, MOST_ITEMS)) {
          // An author listed twice would be fetched twice and yield duplicate entries, so the
          // index is refused. The hex check also means that the author needs no escaping in the
          // query below.
          demand(isHex(author, 64) && !seen.has(author));
          seen.add(author);
          const reply = await ask(client => client.storyRequest(`/api/stories?owner=${author}`));
          for (const raw of listOf(isRecord(reply) && reply.items, MOST_STORIES_OF_ONE)) {
            demand(isHex(raw.id, 32));
            // Secure ones have no key there.
            if (raw.protocol !== 3) entries.add({ author, raw });
          }
        }
        return entries.all;
      }),

    async cancelOwnStory(owner, id) {
      demand(isHex(id, 32));
      await connected(owner, ask => ask(client => client.storyRequest('/api/stories/delete', { id })));
    },
  };
}

/**
 * Picks the route by the kind of source. A group's lane chooses between the live and the history
 * path, so an archived item has to keep its lane to find its file.
 */
function requestPart(
  client: ServerClient,
  source: LegacyArchiveSource,
  index: number,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  const { id } = source;
  const part = String(index);
  if (source.kind === 'peer') return client.filePart(source.peer, id, index, { signal });
  if (source.kind === 'story') {
    const query = new URLSearchParams({ owner: source.author, id, part });
    return client.storyRequest(`/api/stories/files/part?${query}`, undefined, signal);
  }
  const { groupId, epoch, sender, lane } = source;
  const query = new URLSearchParams({ groupId, epoch, sender, id, part });
  return client.groupRequest(`${GROUP_WAYS[lane]}/files/part?${query}`, undefined, signal);
}

/** Holds off what would fill the device. */
function collector<Entry extends { readonly raw: object }>(most: number) {
  const all: Entry[] = [];
  let length = 0;
  return {
    all,
    add(entry: Entry): void {
      // Counts the characters of the raw entry as JSON, added up over all entries of this
      // collector. The entry is measured before it is stored, so the one that would exceed the
      // limit is never added.
      length += JSON.stringify(entry.raw).length;
      demand(length <= MOST_TEXT && all.length < most);
      all.push(entry);
    },
  };
}

function listOf(value: unknown, most: number): UnknownRecord[] {
  // The length is tested before the entries, so an oversized list is refused without going through
  // it.
  demand(Array.isArray(value) && value.length <= most && value.every(isRecord));
  return value;
}

function sourceOf(value: unknown, owner: string): LegacyArchiveSource {
  const source = parseLegacyArchiveSource(value);
  // Only a peer source is compared with the owner here, since nobody is their own peer. The sender
  // in a group or the author of a story isn't compared.
  demand(source.kind !== 'peer' || source.peer !== owner);
  return source;
}

function isHexText(text: string): boolean {
  // Two digits make one byte, so `ab` passes and `abc` is refused for its odd length.
  return text.length % 2 === 0 && isHex(text, text.length);
}

/** For the profile that is signed in now, until its keys change. */
export function legacyRecoveryNetwork(owner: string): LegacyRecoveryNetwork {
  demand(isHex(owner, 64));
  // The lease is taken once, when the network is built, and all later calls use it. A network
  // therefore has to be built anew after the profile's keys change.
  const profile = leaseProfile('Ключи профиля изменились. Перенос остановлен.');
  return createLegacyRecoveryNetwork({
    currentOwner: async () => (await profile.identity()).publicKey,
    async client() {
      const access = await profile.wait(loadAccess());
      if (!access) throw new Error('Не найден сохранённый доступ к серверу. Данные не изменены.');
      return profile.wait(existingAccessClient(access.url, 'vps-relay'));
    },
    pairEpoch,
  });
}
