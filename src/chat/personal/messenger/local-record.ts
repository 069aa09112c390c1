import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import { callsKey } from '@/core/crypto/profile/stored-keys';
import { pairEpoch, pairState } from '@/core/storage/history/pair-state';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { requireOpenProfile } from '@/model/contacts/open-profile';
import { callsToStore } from './call-log';
import { type LocalRecord, parseLocalRecord, storedLocalRecord } from './local-record-format';
import type { Messenger } from './messenger';

/** What is to be stored, as it was when it was asked for. */
export type RecordSnapshot = {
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

export const localRecordOperations = {
  /**
   * Resolves when what the hub holds now is stored. Saves that wait for the same turn are one write. A closed hub stores
   * nothing more: the record is the next one's.
   */
  saveLocal(this: Messenger): Promise<void> {
    if (this.closed || !this.identity) return Promise.resolve();
    this.unsavedRecord = takeSnapshot(this, this.identity);
    if (!this.nextSave) {
      const save = this.writes.then(() => saveNext(this));
      this.nextSave = save;
      this.writes = save.catch(() => {});
    }
    return this.nextSave;
  },
};

async function saveNext(hub: Messenger): Promise<void> {
  const snapshot = hub.unsavedRecord!;
  hub.nextSave = undefined;
  hub.unsavedRecord = undefined;
  await store(snapshot);
  snapshot.noteSaved();
}

function takeSnapshot(hub: Messenger, identity: Identity): RecordSnapshot {
  const record: LocalRecord = {
    logs: callsToStore(hub),
    reads: new Map(hub.reads),
    dismissedCallFailures: new Map(hub.dismissedCallFailures),
    ...hub.alerts.record(),
    matchNoticeSeen: hub.matchNoticeSeen,
    matchHomeSeen: hub.matchHomeSeen,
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
