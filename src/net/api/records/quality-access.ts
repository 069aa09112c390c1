/*
 * Checks who has the better call quality, which bit rates apply, and the changes that an
 * administrator sends. Records are matched by their exact members, so an unknown member is
 * refused; only the rows of the administrator's list may carry more. `parseQualityAccess` is the
 * common core: snapshots, batches and list rows cut their data down to its three members first. A
 * batch is read against the changes that were sent, and revisions show whether each one took
 * effect. Failures share one message.
 */
import { isExactRecord, isIdentifier, isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';

/** Whether this account has the better quality of calls. `revision` counts the changes; 0 means that there was none yet. */
export type QualityAccess = { version: 1; revision: number; dedicated: boolean };

/** The highest bit rates of calls, in kbit/s. */
export type QualityCeilings = { audioKbps: number; videoKbps: number };
export type QualityLimits = { version: 1; revision: number; ordinary: QualityCeilings; dedicated: QualityCeilings };

/** What an administrator wants for one account; `revision` is the one seen while deciding. */
export type QualityAccessChange = { publicKey: string; revision: number; dedicated: boolean };
export type QualityAccessBatch = { version: 1; items: ({ publicKey: string } & QualityAccess)[] };

/** The ceilings that can be chosen. */
export const QUALITY_AUDIO_LIMITS: readonly number[] = [24, 32, 40, 48, 56, 64];
export const QUALITY_VIDEO_LIMITS: readonly number[] = [250, 500, 900, 1200, 1800, 2500];
export const MAX_QUALITY_ACCESS_CHANGES = 100;

export const DEFAULT_QUALITY_ACCESS: Readonly<QualityAccess> = Object.freeze({
  version: 1,
  revision: 0,
  dedicated: false,
});

/**
 * `Object.freeze` doesn't reach nested objects, so both ceilings are frozen separately. Their
 * values are taken from the lists of permitted limits.
 */
export const DEFAULT_QUALITY_LIMITS: Readonly<QualityLimits> = Object.freeze({
  version: 1,
  revision: 1,
  ordinary: Object.freeze({ audioKbps: 48, videoKbps: 900 }),
  dedicated: Object.freeze({ audioKbps: 64, videoKbps: 2500 }),
});

export function parseQualityAccess(value: unknown): QualityAccess {
  if (!isExactRecord(value, ['version', 'revision', 'dedicated'])) throw invalidAccess();
  const { version, revision, dedicated } = value;
  // Quality starts as not dedicated at revision 0, so a dedicated account must have changed at
  // least once: `dedicated: true` with revision 0 is refused.
  if (version !== 1 || typeof dedicated !== 'boolean' || !isIntegerWithin(revision, dedicated ? 1 : 0)) {
    throw invalidAccess();
  }
  return { version, revision, dedicated };
}

export function parseQualityLimits(value: unknown): QualityLimits {
  if (!isExactRecord(value, ['version', 'revision', 'ordinary', 'dedicated'])) throw invalidAccess();
  const { version, revision, ordinary, dedicated } = value;
  if (version !== 1 || !isIntegerWithin(revision, 1)) throw invalidAccess();
  return { version, revision, ordinary: parseCeilings(ordinary), dedicated: parseCeilings(dedicated) };
}

/** What an account reads of itself. */
export function parseQualityAccessSnapshot(value: unknown): QualityAccess & { limits: QualityLimits } {
  if (!isExactRecord(value, ['version', 'revision', 'dedicated', 'limits'])) throw invalidAccess();
  // `limits` is split off because `parseQualityAccess` accepts exactly three members and would
  // refuse the fourth.
  const { limits, ...access } = value;
  return { ...parseQualityAccess(access), limits: parseQualityLimits(limits) };
}

export function parseQualityAccessChanges(value: unknown): QualityAccessChange[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > MAX_QUALITY_ACCESS_CHANGES) throw invalidAccess();
  const changes = value.map(parseChange);
  // A second change for the same account would make the wanted state ambiguous, and the batch
  // check relies on one entry for each key.
  if (new Set(changes.map(({ publicKey }) => publicKey)).size < changes.length) throw invalidAccess();
  return changes;
}

/** The server's answer to `sent`: exactly these accounts, each as it was wanted. */
export function parseQualityAccessBatch(value: unknown, sent: unknown): QualityAccessBatch {
  if (!isExactRecord(value, ['version', 'items']) || value.version !== 1 || !Array.isArray(value.items)) {
    throw invalidAccess();
  }
  // Holds the changes that still await an answer. Equal counts here, together with the deletion of
  // each matched key below, mean that no account is missing, foreign or repeated, whatever the
  // order of the items.
  const open = new Map(parseQualityAccessChanges(sent).map(change => [change.publicKey, change]));
  if (value.items.length !== open.size) throw invalidAccess();
  const items = value.items.map((item: unknown) => {
    if (!isExactRecord(item, ['publicKey', 'version', 'revision', 'dedicated'])) throw invalidAccess();
    const { publicKey, ...rest } = item;
    // The cast checks nothing, but the map holds only checked strings as keys, so a value of
    // another type finds no change and is refused below.
    const change = open.get(publicKey as string);
    const access = parseQualityAccess(rest);
    // An account that had the wanted quality already keeps its revision.
    const steps = change ? access.revision - change.revision : -1;
    // For a change sent at revision 3, an answer at 3 or 4 passes. A 5 means that another change
    // came in between, and a 2 is older than what the administrator saw.
    if (!change || access.dedicated !== change.dedicated || (steps !== 0 && steps !== 1)) throw invalidAccess();
    open.delete(change.publicKey);
    return { publicKey: change.publicKey, ...access };
  });
  return { version: 1, items };
}

/** An account in an administrator's list. Servers that don't know the better quality leave both members out. */
export function parseAdminQualityAccess(
  row: unknown,
): UnknownRecord & { dedicatedClient: boolean; qualityRevision: number } {
  if (!isRecord(row)) throw invalidAccess();
  // Both members must be missing for the defaults to apply. With just one of them, the row goes
  // through `parseQualityAccess` and fails.
  const isUnknown = row.dedicatedClient === undefined && row.qualityRevision === undefined;
  const { revision, dedicated } = isUnknown
    ? DEFAULT_QUALITY_ACCESS
    : parseQualityAccess({ version: 1, revision: row.qualityRevision, dedicated: row.dedicatedClient });
  // The other members of the row are passed on unchecked; the two checked values come last so that
  // they replace the row's own.
  return { ...row, dedicatedClient: dedicated, qualityRevision: revision };
}

function parseChange(value: unknown): QualityAccessChange {
  if (!isExactRecord(value, ['publicKey', 'revision', 'dedicated'])) throw invalidAccess();
  const { publicKey, revision, dedicated } = value;
  if (!isIdentifier(publicKey, 64) || !isIntegerWithin(revision, 0) || typeof dedicated !== 'boolean') {
    throw invalidAccess();
  }
  return { publicKey, revision, dedicated };
}

function parseCeilings(value: unknown): QualityCeilings {
  if (!isExactRecord(value, ['audioKbps', 'videoKbps'])) throw invalidAccess();
  const { audioKbps, videoKbps } = value as QualityCeilings;
  // The cast above is only for the compiler. `includes` compares without conversion, so the string
  // '48' is refused like a number outside the list.
  if (!QUALITY_AUDIO_LIMITS.includes(audioKbps) || !QUALITY_VIDEO_LIMITS.includes(videoKbps)) throw invalidAccess();
  return { audioKbps, videoKbps };
}

function invalidAccess(): Error {
  return new Error('Неверные настройки доступа к качеству.');
}
