import { isRecord } from '@/basics/record-checks';
import { migrateHistoryRecord } from '@/core/storage/history/history-envelope';
import { hex } from '../codecs';
import type { Identity } from '../identity';
import { decryptLocal, encryptLocal } from '../local-sealing';
import type { ProfileState } from './profile-state';
import {
  ACCOUNT_UNREADABLE,
  type ActivationReason,
  backupMediaKey,
  type PendingProfileImport,
  readPendingImport,
  STAGE_PREFIX,
} from './session-records';
import { nativeSessionKeys } from './stored-keys';

/** Key and text of one entry of the key-value store. */
export type ProfileValue = readonly [key: string, text: string];

/** What an import writes. It is sealed under the identity of the profile that is imported. */
export type ProfileImportJournal = {
  id: string;
  values: ProfileValue[];
  media?: StagedValue[];
  /** Entries of the key-value store, too. */
  records?: StagedValue[];
};

/** A key, and that under which its value is staged. */
export type StagedValue = [key: string, staged: string];

export const MAX_STAGED_MEDIA = 25_000;

const UNFINISHED = 'Не удалось закончить сохранение профиля. Данные сохранены.';

export function newPendingImport(
  state: ProfileState,
  target: { identity: Identity; login: string; url: string },
  activationReason?: ActivationReason,
): PendingProfileImport {
  const { identity, login, url } = target;
  return {
    id: hex(state.device.random(16)),
    target: { v: 1, state: 'active', identity, login, url },
    ...(activationReason ? { requiresFreshSecureDevice: true, activationReason } : {}),
  };
}

/**
 * The values as they will be stored. A value that can't be stored must fail here: once the import has begun, every start
 * of the app would try it again and the profile would stay closed for good.
 */
export function provenValues(state: ProfileState, values: readonly ProfileValue[], identity: Identity): ProfileValue[] {
  return values.map(([key, text]) => {
    if (!isImportable(key) || typeof text !== 'string') throw new Error(ACCOUNT_UNREADABLE);
    return [key, migrateHistoryRecord(key, text, identity, state.device.random)];
  });
}

/** The first write of an import. Until the journal follows, a start takes everything back. */
export async function writePending(state: ProfileState, pending: PendingProfileImport): Promise<void> {
  await state.device.secrets.setItem(nativeSessionKeys.pending, JSON.stringify(pending));
}

/** Keeps the store closed while an import runs. After a failure it stays closed until a start has settled the import. */
export async function whileImporting(state: ProfileState, work: () => Promise<void>): Promise<void> {
  state.ready = false;
  try {
    await work();
  } catch (error) {
    state.watchers.notify();
    throw error;
  }
  state.ready = true;
}

/** The second write: from here on a start finishes the import instead of taking it back. */
export async function carryOutImport(
  state: ProfileState,
  journal: ProfileImportJournal,
  identity: Identity,
  progress?: (share: number) => void,
): Promise<void> {
  const { disk, random } = state.device;
  await disk.setItem(nativeSessionKeys.journal, encryptLocal(journal, identity, random));
  await recoverImport(state, undefined, progress);
}

/**
 * Settles an import from what it left on the device: nothing, a pending record that is taken back, or a journal that is
 * carried out from its first entry. Every step can be repeated, so a crash at any point leads here again.
 */
export async function recoverImport(
  state: ProfileState,
  stored?: { pending: string | null; journal: string | null },
  progress?: (share: number) => void,
): Promise<void> {
  const { secrets, disk } = state.device;
  const pendingText = stored ? stored.pending : await secrets.getItem(nativeSessionKeys.pending);
  const journalText = stored ? stored.journal : await disk.getItem(nativeSessionKeys.journal);
  if (pendingText === null) {
    if (journalText !== null) throw new Error(UNFINISHED);
    return;
  }
  const pending = readPendingImport(pendingText);
  if (journalText !== null) await rollForward(state, pending, journalText, progress);
  await removeStaged(state, pending.id);
  await secrets.removeItem(nativeSessionKeys.pending);
}

async function rollForward(
  state: ProfileState,
  pending: PendingProfileImport,
  journalText: string,
  progress?: (share: number) => void,
): Promise<void> {
  const { secrets, disk, random, hooks, media } = state.device;
  const { identity } = pending.target;
  const { media: files = [], records = [], values } = parseJournal(decryptLocal(journalText, identity), pending);
  let written = 0;
  const step = () => progress?.(++written / (files.length + records.length + values.length));
  const readStaged = async (staged: string) => {
    const text = (await media?.stage.get(staged)) ?? (await disk.getItem(staged));
    if (text === null) throw new Error(UNFINISHED);
    return text;
  };
  for (const [key, staged] of files) {
    const text = await readStaged(staged);
    if (media) await media.write(key, text, identity);
    else await disk.setItem(key, text);
    step();
  }
  for (const [key, staged] of records) {
    await disk.setItem(key, await readStaged(staged));
    step();
  }
  for (const [key, text] of values) {
    await disk.setItem(key, migrateHistoryRecord(key, text, identity, random));
    step();
  }
  if (pending.requiresFreshSecureDevice) {
    await hooks.beforeActivate?.(identity, pending.activationReason ?? 'login', pending.id);
  }
  await secrets.setItem(nativeSessionKeys.session, JSON.stringify(pending.target));
  state.session = pending.target;
  await secrets.removeItem(nativeSessionKeys.legacy);
  state.legacy = null;
  await disk.removeItem(nativeSessionKeys.journal);
}

function parseJournal(value: unknown, pending: PendingProfileImport): ProfileImportJournal {
  if (!isRecord(value) || value.id !== pending.id) throw new Error(ACCOUNT_UNREADABLE);
  const { values, media = [], records = [] } = value;
  const { publicKey } = pending.target.identity;
  const isStaged = ([, staged]: StagedValue) => staged.startsWith(stagePrefix(pending.id));
  if (
    !isPairList(values) ||
    !values.every(([key]) => isImportable(key)) ||
    !isPairList(media) ||
    !isPairList(records) ||
    media.length + records.length > MAX_STAGED_MEDIA ||
    !media.every(([key]) => backupMediaKey(key, publicKey)) ||
    !records.every(([key]) => isImportable(key)) ||
    ![...media, ...records].every(isStaged)
  ) {
    throw new Error(ACCOUNT_UNREADABLE);
  }
  return { id: pending.id, values, media, records };
}

function isPairList(value: unknown): value is [string, string][] {
  return (
    Array.isArray(value) &&
    value.every(pair => Array.isArray(pair) && pair.length === 2 && pair.every(text => typeof text === 'string'))
  );
}

/** A profile brings the app's own entries, and never the records of the profile store. */
function isImportable(key: string): boolean {
  return typeof key === 'string' && /^(?:roda|rivu)\./.test(key) && !key.startsWith('roda.native-');
}

export function stagePrefix(importId: string): string {
  return `${STAGE_PREFIX}${importId}:`;
}

async function removeStaged(state: ProfileState, importId: string): Promise<void> {
  const { disk, media } = state.device;
  const prefix = stagePrefix(importId);
  const stored = await disk.getKeys(prefix);
  const staged = media ? (await media.stage.keys(prefix)).filter(key => key.startsWith(prefix)) : [];
  for (const key of new Set([...stored, ...staged])) {
    await disk.removeItem(key);
    await media?.stage.remove(key);
  }
}
