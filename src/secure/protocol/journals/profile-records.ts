import { digestFile, encodeUtf8 } from '@/core/crypto/codecs';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import type { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import type { LocalBlobStore } from '@/core/storage/media/blob-store';
import type { RandomSource } from '@/platform/random';
import { secureCanonical } from '../records/canonical-json';

/** Where the journals keep their records, and whose they are. */
export type RecordSources = {
  readonly ledger: Pick<typeof socialLetterStorage, 'get' | 'change'>;
  /** What is too large for the ledger. */
  readonly blobs: Pick<LocalBlobStore, 'get' | 'getOrSet' | 'remove'>;
  /** The open profile, which must be the owner's. */
  identity(owner: string): Promise<Identity>;
  readonly random: RandomSource;
  /** Counts the changes of the open profile. */
  generation?(): number;
};

/** What people read when another profile was opened during the work, or this one got other keys. */
type ChangedTexts = { readonly profile: string; readonly keys?: string };

/** `length` is that of the sealed text. */
export type StoredRecord = { readonly held: unknown; readonly length: number };

/** The sealed records of one profile. Nothing more is written or read once another one is open. */
export class ProfileRecords {
  private constructor(
    private readonly owner: string,
    private readonly sources: RecordSources,
    readonly own: Identity,
    private readonly texts: ChangedTexts,
    private readonly generation: number | undefined,
    private readonly guard: () => void,
  ) {}

  /** `guard` fails when the work must end for a reason of its caller. */
  static async open(
    owner: string,
    sources: RecordSources,
    texts: ChangedTexts,
    guard = () => {},
  ): Promise<ProfileRecords> {
    const generation = sources.generation?.();
    const own = { ...(await sources.identity(owner)) };
    if (own.publicKey !== owner) throw new Error(texts.profile);
    const records = new ProfileRecords(owner, sources, own, texts, generation, guard);
    records.#checkNow();
    return records;
  }

  #checkNow(): void {
    if (this.generation !== this.sources.generation?.()) throw new Error(this.texts.profile);
    this.guard();
  }

  async check(): Promise<void> {
    this.#checkNow();
    const now = await this.sources.identity(this.owner);
    this.#checkNow();
    if (now.publicKey !== this.owner) throw new Error(this.texts.profile);
    if (!sameKeys(now, this.own)) throw new Error(this.texts.keys ?? this.texts.profile);
  }

  seal(value: unknown): string {
    return encryptLocal(value, this.own, this.sources.random);
  }

  open(text: string): unknown {
    return decryptLocal(text, this.own);
  }

  /** `parse` gets nothing when nothing is stored. */
  async read<Value>(key: string, parse: (held: unknown) => Value): Promise<Value> {
    const text = await this.sources.ledger.get(key);
    await this.check();
    return parse(text === null ? undefined : this.open(text));
  }

  /** Stores what `update` makes of the record: the same value writes nothing. It also gets what `readKey` has at that moment. */
  async change<Value>(
    key: string,
    parse: (held: unknown) => Value,
    update: (held: Value, read: unknown) => Value,
    readKey?: string,
  ): Promise<void> {
    const opened = (text: string | null | undefined) => (text ? this.open(text) : undefined);
    await this.check();
    await this.sources.ledger.change(
      key,
      (text, texts) => {
        this.#checkNow();
        const held = parse(opened(text));
        const next = update(held, readKey && opened(texts.get(readKey)));
        return next === held ? text : this.seal(next);
      },
      readKey ? [readKey] : [],
    );
    await this.check();
  }

  /** Stores a record that never changes. `isNoted` tells whether it is there, and fails when that is another one. */
  note(key: string, record: object, isNoted: (held: unknown) => boolean): Promise<void> {
    return this.change<unknown>(
      key,
      held => held,
      held => (isNoted(held) ? held : record),
    );
  }

  /** Keeps a sealed record among the blobs unless one is there, and gives the one that is there then. */
  async keep(key: string, sealed: string): Promise<StoredRecord> {
    await this.check();
    return this.#stored(await this.sources.blobs.getOrSet(key, sealed));
  }

  /** A record among the blobs; nothing where none is. */
  async get(key: string): Promise<StoredRecord | undefined> {
    const text = await this.sources.blobs.get(key);
    return text === null ? undefined : this.#stored(text);
  }

  async #stored(text: string): Promise<StoredRecord> {
    await this.check();
    return { held: this.open(text), length: text.length };
  }

  async remove(key: string): Promise<void> {
    await this.check();
    await this.sources.blobs.remove(key);
  }
}

export function isSameRecord(one: unknown, other: unknown): boolean {
  return secureCanonical(one) === secureCanonical(other);
}

/** Of the canonical text, as the indexes of the journals have it. */
export async function recordDigest(value: unknown): Promise<string> {
  return digestFile(encodeUtf8(secureCanonical(value)));
}
