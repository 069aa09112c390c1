import type { Identity } from '@/core/crypto/identity';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import type { GroupHistoryDisk } from '@/core/storage/history/group-history';
import type { PreparedMediaContext } from '@/core/storage/media/prepared-media';
import type { MediaMessage, MediaMessageRef } from '@/core/storage/media/prepared-media-identity';
import type { RandomSource } from '@/platform/random';

/** All that the groups keep on a device. */
export type GroupStorage = GroupHistoryDisk & {
  get(key: string): Promise<string | null>;
  /** Stores what `update` makes of the present text: null removes it, the same text writes nothing. Changes of a key take turns. */
  change(key: string, update: (current: string | null) => string | null): Promise<void>;
  /** Runs `work` in the place of one change of the key. A change that `work` itself waits for would never begin. */
  inTurn<Result>(key: string, work: () => Promise<Result>): Promise<Result>;
  /** Rises by one with every write of the key, whoever does it. */
  revision(key: string): number;

  blobGet(key: string): Promise<string | null>;
  blobSet(key: string, value: string): Promise<void>;
  /** Gives what is stored afterwards: a value that is there wins over `value`. */
  blobGetOrSet(key: string, value: string): Promise<string>;
  blobRemove(key: string): Promise<void>;
  blobRemovePrefix(prefix: string): Promise<void>;
  /** Stores what `update` makes of the present value, and gives that. One change at a time. */
  blobChange(key: string, update: (current: string | null) => string): Promise<string>;

  /** SHA-256 as lower-case hex. */
  digest(bytes: Uint8Array): Promise<string>;
  payloadSeal(value: unknown, payloadKey: string, random: RandomSource, signal?: AbortSignal): Promise<SealedBox>;
  payloadOpen(box: unknown, payloadKey: string, signal?: AbortSignal): Promise<unknown>;
  blobSeal(value: unknown, identity: Identity, random: RandomSource, signal?: AbortSignal): Promise<string>;
  blobOpen(sealed: string, identity: Identity, signal?: AbortSignal): Promise<unknown>;

  /** The files that are kept ready for opening. */
  invalidatePreparedMedia(groupId: string, message: MediaMessageRef, identity: Identity): Promise<void>;
  invalidatePreparedGroup(groupId: string, identity: Identity): Promise<void>;
  guardPreparedMediaContext(context: PreparedMediaContext, message: MediaMessageRef): PreparedMediaContext;
  readPreparedMedia(
    context: PreparedMediaContext,
    message: MediaMessage,
    signal?: AbortSignal,
  ): Promise<Uint8Array | undefined>;
  savePreparedMedia(
    context: PreparedMediaContext,
    message: MediaMessage,
    bytes: Uint8Array,
    name: string,
    signal?: AbortSignal,
  ): Promise<void>;

  /** Whether the sending of what waits under this name was taken over by a recovery. */
  legacyRecoveryCancelled(owner: string, sourceKey: string): Promise<boolean>;
  /** An incoming message was dealt with; awaited before the server hears of it. */
  processed(identity: Identity, ...ids: readonly string[]): Promise<void>;
};
