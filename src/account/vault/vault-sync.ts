import { isIntegerWithin } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { wrongReply } from '@/basics/wrong-reply';
import { hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { accountChanged } from '@/model/contacts/account-listeners';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { isSignedOut } from '@/net/api/access/session';
import { statusOf } from '@/net/api/client/request-errors';
import { request } from '../service/request';
import { type AccountRecord, readAccount, readDeviceToken, storeAccount } from './account-record';
import { type CommonCopies, joinArrivedCopy, openCopy, readCommonCopies, storeCommonCopies } from './arrived-copy';
import { digestOf, seal, snapshot } from './vault';

const uploads = createSerialQueue();

/** Of which a copy tells: by them a phone knows whether an upload without an answer was taken. */
const MOST_UPLOADS = 30;

/**
 * Brings the server's copy of the profile up to date, and gives the time of that copy. An upload is stored before it is
 * sent, and sent unchanged until the server has taken it: only so does the server know a repeat from a conflict.
 */
export async function syncAccount(signal?: AbortSignal): Promise<number | undefined> {
  return isSignedOut() ? undefined : uploads.run('', () => upload(signal));
}

/**
 * Joins what another device has changed of the account since this one has last heard of it. With nothing changed here, no
 * upload would bring that.
 */
export async function hearOtherDevices(signal?: AbortSignal): Promise<void> {
  if (isSignedOut()) return;
  await uploads.run('', async () => {
    await joinArrivedCopy();
    const record = await readAccount();
    // An upload that is under way brings it, too.
    if (!record || record.pending) return;
    const identity = await getIdentity();
    const token = await readDeviceToken(identity, record.url);
    if (token === undefined || signal?.aborted) return;
    const ask = (body: object) => request(record.url, 'backup', body, { token, signal });
    const reply = await ask({ revision: record.revision }).catch(async failure => {
      const settings = await loadSettings();
      if (statusOf(failure) !== 400 || !settings) throw failure;
      // An earlier server shows what it has only to an upload that comes too late, as one before the first always does.
      return ask({ revision: 0, vault: await seal(JSON.stringify(await snapshot(settings, record.url)), record) });
    });
    const newer = 'vault' in reply && reply.revision !== record.revision ? await openCopy(reply, record) : undefined;
    if (!newer || !isSameSignIn(await readAccount(), record) || signal?.aborted || isSignedOut()) return;
    await takeCopy(newer.record, record, await readCommonCopies(identity), identity);
    await joinArrivedCopy();
  });
}

/** Makes the server's copy the account that the device knows. */
async function takeCopy(
  newer: AccountRecord,
  record: AccountRecord,
  copies: CommonCopies,
  identity: Identity,
): Promise<void> {
  // A server that has lost its newest data lacks people whom nobody has removed: what it has tells of nobody that they were.
  const isSetBack = newer.revision < record.revision;
  await storeCommonCopies(isSetBack ? { lists: [[], ...copies.lists] } : copies, identity);
  await storeAccount({ ...record, ...newer }, identity);
}

/**
 * Lets `commit` put what a sign-in brought onto this device, with no upload beside it that could write over it. What then
 * fails to join with what the device held is taken up again by the next upload.
 */
export function adoptVault(commit: () => Promise<void>): Promise<void> {
  return uploads.run('', async () => {
    await commit();
    await joinArrivedCopy().catch(() => {});
    accountChanged();
  });
}

/** Notes that the person has let the server keep the recovery key, with no upload beside it that knows nothing of that. */
export function noteSharedKey(recoveryKey: string): Promise<void> {
  return uploads.run('', async () => {
    const account = await readAccount();
    if (account?.recoveryKey === recoveryKey)
      await storeAccount({ ...account, isKeyShared: true }, await getIdentity());
  });
}

async function upload(signal: AbortSignal | undefined): Promise<number | undefined> {
  const isStopped = () => signal?.aborted === true || isSignedOut();
  await joinArrivedCopy();
  const settings = await loadSettings();
  if (!settings || isStopped()) return undefined;
  const record = await readAccount();
  if (!record || isStopped()) return undefined;
  const vault = await snapshot(settings, record.url);
  const digest = await digestOf(vault);
  if (!record.pending && digest === record.digest) return record.updated;

  const identity = await getIdentity();
  const held = await readCommonCopies(identity);
  const known = record.uploadIds ?? [];
  // The last one from here makes room, if there is none: another phone may still have to see its own.
  const others = known.length < MOST_UPLOADS ? known : known.filter(id => id !== held.upload);
  const uploadIds = [...others, hex(random(8))].slice(-MOST_UPLOADS);
  const pending = record.pending ?? {
    vault: await seal(JSON.stringify({ ...vault, uploadIds }), record),
    digest,
    revision: record.revision,
    uploadIds,
  };
  const before = await readAccount();
  if (isStopped() || !isSameSignIn(before, record)) return undefined;
  const copies = record.pending ? held : { lists: [held.lists[0] ?? [], vault.contacts], upload: uploadIds.at(-1) };
  // Stored again, the same upload would be sealed anew, and a backup that is being made would take that for a change.
  if (!record.pending) {
    await storeCommonCopies(copies, identity);
    await storeAccount({ ...record, pending }, identity);
  }

  const reply = await request(
    record.url,
    'backup',
    { revision: pending.revision, vault: pending.vault, ...(record.recoveryKey && { recoveryVersion: 1 }) },
    { token: vault.token, signal },
  );
  // Another device has changed the copy since: what both have changed goes up together.
  const newer = 'vault' in reply ? await openCopy(reply, record) : undefined;
  const { revision, updated } = reply;
  // Stored, a revision that is none would make the account unreadable.
  if (!isIntegerWithin(revision, 1) || !isIntegerWithin(updated, 0)) throw wrongReply();
  if (!isSameSignIn(await readAccount(), record) || isStopped()) return undefined;
  const { pending: _, ...settled } = record;
  if (newer) {
    // What the server has refused, the two devices never had in common.
    const isRefused = !record.pending || revision === pending.revision + 1;
    await takeCopy(newer.record, settled, isRefused ? { ...held, lists: copies.lists.slice(0, 1) } : copies, identity);
    return upload(signal);
  }
  await storeCommonCopies({ ...copies, lists: copies.lists.slice(-1) }, identity);
  await storeAccount({ ...settled, revision, updated, digest: pending.digest, uploadIds: pending.uploadIds }, identity);
  accountChanged();
  return updated;
}

/** A sign-in meanwhile brings another copy, which must not be undone. */
function isSameSignIn(now: AccountRecord | undefined, before: AccountRecord): boolean {
  return now?.key === before.key && now.revision === before.revision && !now.arrived;
}
