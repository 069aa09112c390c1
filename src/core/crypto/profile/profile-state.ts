import { createListeners } from '@/basics/listeners';
import { createSerialQueue } from '@/basics/serial-queue';
import type { RandomSource } from '@/platform/random';
import type { Identity } from '../identity';
import { type ActivationReason, type ProfileSession, SIGN_IN_FIRST } from './session-records';

type Texts = {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, text: string): Promise<void>;
  removeItem(key: string): Promise<void>;
};

/** What the secure device of a profile does around a change. The store waits for it, and its failure stops the change. */
export type ProfileHooks = {
  /** Called after the profile's values are written and before it is active; again with the same import id when that was interrupted. */
  beforeActivate?(identity: Identity, reason: ActivationReason, importId: string): Promise<void>;
  /** `deleted` when the account is gone and nothing of the profile stays. */
  beforeClose?(identity: Identity, deleted: boolean): Promise<void>;
};

/** The device's blob stores, as far as a profile is brought in through them. */
export type ProfileMedia = {
  stage: {
    get(key: string): Promise<string | null>;
    set(key: string, text: string): Promise<void>;
    remove(key: string): Promise<void>;
    keys(prefix: string): Promise<string[]>;
  };
  /** The text that `write` will store. Fails for one that it never could. */
  prove(key: string, text: string, identity: Identity): string;
  write(key: string, text: string, identity: Identity): Promise<void>;
  /** Every key of every profile's stored media. */
  keys(): Promise<string[]>;
};

export type ProfileDevice = {
  secrets: Texts;
  /** Personal histories go through their pages; the list of keys shows the pages too. */
  disk: Texts & { getAllKeys(): Promise<string[]>; getKeys(prefix: string): Promise<string[]> };
  random: RandomSource;
  clearOwnerMedia(publicKey: string): Promise<void>;
  hooks: ProfileHooks;
  media: ProfileMedia | null;
};

/** What the operations of one profile store share: the last known records, and the order in which they run. */
export class ProfileState {
  session: ProfileSession | null = null;
  /** The identity that the device uses before any profile is active, once it was read or made. */
  legacy: Identity | null = null;
  ready = false;
  /** Staged backup values still to be removed, each list read once: from the key-value store and from the blob store. */
  leftovers: { disk: string[] | null; media: string[] | null } = { disk: null, media: null };
  readonly watchers = createListeners();

  private readonly queue = createSerialQueue();
  private start: Promise<void> | null = null;

  constructor(readonly device: ProfileDevice) {}

  /** Runs `operation` when all earlier ones have settled. */
  serialize<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.start = null;
    return this.queue.run('', operation);
  }

  /** Callers share one run, until another operation stands behind it. */
  shareStart(operation: () => Promise<void>): Promise<void> {
    if (this.start !== null) return this.start;
    const run = this.serialize(operation);
    const forget = () => {
      if (this.start === run) this.start = null;
    };
    run.then(forget, forget);
    this.start = run;
    return run;
  }

  requireOpen(): void {
    if (!this.ready || this.session?.state === 'closed') throw new Error(SIGN_IN_FIRST);
  }

  forgetLeftovers(): void {
    this.leftovers = { disk: null, media: null };
  }
}
