import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import { callsKey } from '@/core/crypto/profile/stored-keys';
import { pairEpoch, pairState } from '@/core/storage/history/pair-state';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { requireOpenProfile } from '@/model/contacts/open-profile';
import type { HubCore } from './hub-core';
import { type LocalRecord, parseLocalRecord, storedLocalRecord } from './local-record-format';
import type { Messenger } from './messenger';

/** What the record is made of. */
type SavedHub = HubCore & Pick<Messenger, 'alerts' | 'removal'>;

/** What is to be stored, as it was when it was asked for. */
type RecordSnapshot = {
  readonly identity: Identity;
  readonly record: LocalRecord;
  /** To be called once it is stored. */
  readonly noteSaved: () => void;
  /** The pairing in which each contact's part was recorded. */
  readonly epochs: ReadonlyMap<string, string | undefined>;
};

/** Fails for a record that can't be opened: the next save would overwrite it. */
export async function readLocalRecord(identity: Identity): Promise<LocalRecord> {
  const stored = await socialLetterStorage.get(callsKey(identity.publicKey));
  return parseLocalRecord(stored === null ? undefined : decryptLocal(stored, identity));
}

/** Stores what the hub has to know at its next start. */
export class SavedRecord {
  private lastWrite: Promise<void> = Promise.resolve();
  /** The save that waits for its turn, and what it will store. */
  private nextSave: Promise<void> | undefined;
  private unsaved: RecordSnapshot | undefined;
  /** Marks of an earlier version, which stay as they are. */
  private matches: Pick<LocalRecord, 'matchNoticeSeen' | 'matchHomeSeen'> = {
    matchNoticeSeen: new Map(),
    matchHomeSeen: new Map(),
  };

  constructor(private readonly hub: SavedHub) {}

  /** Settles with the last save that was asked for, and never fails. */
  get writes(): Promise<void> {
    return this.lastWrite;
  }

  load({ matchNoticeSeen, matchHomeSeen }: LocalRecord): void {
    this.matches = { matchNoticeSeen, matchHomeSeen };
  }

  /**
   * Resolves when what the hub holds now is stored. Saves that wait for the same turn are one write. A closed hub stores
   * nothing more: the record is the next one's.
   */
  save(): Promise<void> {
    const { closed, identity } = this.hub;
    if (closed || !identity) return Promise.resolve();
    this.unsaved = this.takeSnapshot(identity);
    if (!this.nextSave) {
      const save = this.lastWrite.then(() => this.saveNext());
      this.nextSave = save;
      this.lastWrite = save.catch(() => {});
    }
    return this.nextSave;
  }

  private async saveNext(): Promise<void> {
    const snapshot = this.unsaved!;
    this.nextSave = undefined;
    this.unsaved = undefined;
    await store(snapshot);
    snapshot.noteSaved();
  }

  private takeSnapshot(identity: Identity): RecordSnapshot {
    const { hub } = this;
    const record: LocalRecord = {
      ...hub.callLog.record(),
      ...hub.seen.record(),
      ...hub.removal.record(),
      ...hub.alerts.record(),
      ...this.matches,
    };
    const peers = new Set([
      ...record.logs.map(({ peer }) => peer),
      ...record.reads.keys(),
      ...record.dismissedCallFailures.keys(),
      ...record.homePeerSeenAt.keys(),
      ...record.homeVoiceSeenAt.keys(),
      ...record.homeMessageAlerts.keys(),
    ]);
    const epochOf = (peer: string) => pairEpoch(identity.publicKey, peer) ?? record.homeMessageAlerts.get(peer)?.epoch;
    return {
      identity,
      record,
      noteSaved: hub.alerts.beginSave(),
      epochs: new Map([...peers].map(peer => [peer, epochOf(peer)])),
    };
  }
}

/** Nothing of a contact who was removed or paired anew since then gets back onto the disk. */
function store({ identity, record, epochs }: RecordSnapshot): Promise<void> {
  const isPaired = (peer: string) => {
    const state = pairState(identity.publicKey, peer);
    return !state || (state.active && state.cleaned && state.epoch === epochs.get(peer));
  };
  return socialLetterStorage.change(callsKey(identity.publicKey), () => {
    // The data of a profile that was closed meanwhile may have been deleted.
    requireOpenProfile(identity);
    const alerts = [...record.homeMessageAlerts].filter(([peer, { epoch }]) => epoch === epochs.get(peer));
    const current = { ...record, homeMessageAlerts: new Map(alerts) };
    return encryptLocal(storedLocalRecord(current, isPaired), identity, random);
  });
}
