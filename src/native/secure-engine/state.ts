import type { CiphersuiteImpl } from 'ts-mls/crypto/ciphersuite.js';
import type { SecureMessagingStatus } from '../secure-messaging';
import type { SealedRecords } from './sealed-records';

/** What the engine works with. It is handed in: what the engine's script shares with the app's, everybody would wait for at the start. */
export type Tools = {
  records: SealedRecords;
  suite: CiphersuiteImpl;
  sha512(bytes: Uint8Array): Uint8Array;
  now(): number;
};

/** A kind of record, of which each owner has one for each `id`. */
export type Kind<Value> = {
  name: string;
  encode(value: Value): Uint8Array;
  decode(bytes: Uint8Array, draft: Draft, id: string): Value | Promise<Value>;
};

export function jsonKind<Value>(name: string): Kind<Value> {
  return {
    name,
    encode: value => new TextEncoder().encode(JSON.stringify(value)),
    decode: bytes => JSON.parse(new TextDecoder().decode(bytes)),
  };
}

/** What is known of one owner: all of it holds while `sealed` stands on the disk. */
type Known = { sealed: string; status: SecureMessagingStatus; values: Map<string, unknown> };

/** What one operation has read and means to write. The values are never altered, only replaced. */
export class Draft {
  status: SecureMessagingStatus;
  readonly #changes = new Map<string, { value: unknown; bytes: () => Uint8Array | null }>();

  constructor(
    readonly tools: Tools,
    private readonly known: Known,
  ) {
    this.status = known.status;
  }

  get owner(): string {
    return this.status.owner;
  }

  async get<Value>(kind: Kind<Value>, id = ''): Promise<Value | undefined> {
    const place = this.#place(kind, id);
    const held = this.#changes.get(place) ?? (this.known.values.has(place) && { value: this.known.values.get(place) });
    if (held) return held.value as Value | undefined;
    const { records } = this.tools;
    const sealed = await records.sealed(place);
    if (sealed === null) return undefined;
    const bytes = await records.open(place, sealed);
    if (!bytes) throw new Error('SECURE_STATE_DAMAGED');
    const value = await kind.decode(bytes, this, id);
    this.known.values.set(place, value);
    return value;
  }

  put<Value>(kind: Kind<Value>, id: string, value: Value): void {
    this.#changes.set(this.#place(kind, id), { value, bytes: () => kind.encode(value) });
  }

  remove(kind: { name: string }, id: string): void {
    this.#changes.set(this.#place(kind, id), { value: undefined, bytes: () => null });
  }

  get isChanged(): boolean {
    return this.#changes.size > 0 || this.status !== this.known.status;
  }

  /** All changes in one write. False when the state on the disk is another one meanwhile. */
  async save(): Promise<boolean> {
    const { known, owner, status } = this;
    const entries = new Map<string, Uint8Array | null>([[owner, new TextEncoder().encode(JSON.stringify(status))]]);
    for (const [place, { bytes }] of this.#changes) entries.set(place, bytes());
    const sealed = await this.tools.records.swap(owner, known.sealed, entries);
    if (sealed === undefined) return false;
    known.sealed = sealed;
    known.status = status;
    for (const [place, { value }] of this.#changes) {
      if (value === undefined) known.values.delete(place);
      else known.values.set(place, value);
    }
    return true;
  }

  /** Records of an earlier instance are never met again. */
  #place({ name }: { name: string }, id: string): string {
    return `${this.owner}/${this.status.instance}/${name}/${id}`;
  }
}

/** Runs one operation after the other, each on what the one before has written: anew when another tab was quicker. */
export function createStates(tools: Tools) {
  const states = new Map<string, Known>();
  let last: Promise<unknown> = Promise.resolve();

  async function read(owner: string): Promise<Known> {
    const sealed = await tools.records.sealed(owner);
    const held = states.get(owner);
    if (held && held.sealed === sealed) return held;
    const bytes = sealed === null ? undefined : await tools.records.open(owner, sealed);
    if (!sealed || !bytes) throw new Error('SECURE_STATE_MISSING');
    const known: Known = { sealed, status: JSON.parse(new TextDecoder().decode(bytes)), values: new Map() };
    states.set(owner, known);
    return known;
  }

  async function run<Result>(
    owner: string,
    instance: string | null,
    work: (draft: Draft) => Promise<Result>,
  ): Promise<Result> {
    for (;;) {
      const draft = new Draft(tools, await read(owner));
      if (instance !== null && instance !== draft.status.instance) throw new Error('SECURE_INSTANCE_CHANGED');
      const result = await work(draft);
      if (!draft.isChanged) return result;
      let isSaved = false;
      try {
        isSaved = await draft.save();
      } finally {
        // Whether anything was written, and what another tab has written, shows when the state is read again.
        if (!isSaved) states.delete(owner);
      }
      if (isSaved) return result;
    }
  }

  return function change<Result>(
    owner: string,
    instance: string | null,
    work: (draft: Draft) => Promise<Result>,
  ): Promise<Result> {
    const result = last.then(() => run(owner, instance, work));
    last = result.catch(() => {});
    return result;
  };
}
