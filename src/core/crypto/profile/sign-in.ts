/*
 * Decides whether a signed-in or newly registered identity may take over the device, then hands
 * its values to the import journal. The decision rests on the closed session in `state`, the
 * remembered record of an earlier sign-out and the identity now in use. The callers run it inside
 * `state.serialize`, which matters because the records are read first and the writes build on what
 * was read.
 */
import { type Identity, sameKeys, validateIdentity } from '../identity';
import {
  carryOutImport,
  newPendingImport,
  type ProfileValue,
  provenValues,
  whileImporting,
  writePending,
} from './import-journal';
import { refuseOtherProfile, refuseOtherServer } from './other-profile-guard';
import { inspectIdentity } from './own-identity';
import type { ProfileState } from './profile-state';
import {
  type ClosedProfile,
  draftArchiveKey,
  historyHash,
  namesOwner,
  parseIdentity,
  readClosedProfile,
  readRegistration,
  rememberedProfileKey,
  SESSION_UNREADABLE,
} from './session-records';
import { keptSettingsKey, nativeSessionKeys, SETTINGS_KEY } from './stored-keys';

export type SignIn = { identity: Identity; login: string; url: string; values: readonly ProfileValue[] };

/** The entries of a sign-in itself: they are always written, whatever the device holds. */
const ACCESS_KEYS = ['roda.auth.', 'roda.account.', 'roda.server-access.'];

/** Makes a profile active that has just signed in, or whose account was just registered. Every refusal comes before the first write. */
export async function commitProfile(state: ProfileState, signIn: SignIn, registration: boolean): Promise<void> {
  if (!state.ready) throw new Error(SESSION_UNREADABLE);
  const { secrets } = state.device;
  const { url } = signIn;
  const identity = validateIdentity(signIn.identity);

  const closed = state.session?.state === 'closed' ? state.session.profile : null;
  if (closed?.deleted) throw new Error('Аккаунт удалён');
  // The login is not compared here, so a return under a changed login still counts; a remembered
  // profile must match it as well.
  const isReturning = closed !== null && isProfileOf(closed, signIn);
  const remembered = await rememberedProfile(state, identity);
  const isRemembered =
    remembered !== null && !remembered.deleted && remembered.login === signIn.login && isProfileOf(remembered, signIn);
  if (closed && !isReturning) {
    // Others may come and take turns, if they can open all that the device holds of them.
    const isStranger = remembered === null && closed.publicKey !== identity.publicKey;
    // A registration must bring the identity prepared for this very sign-out. A key the device
    // already knows, but with another history key or server, is neither remembered nor a stranger,
    // so a sign-in with it is refused.
    const isAdmitted = registration ? await isPreparedIdentity(state, closed, identity) : isRemembered || isStranger;
    if (!isAdmitted) throw new Error('Войдите в тот же аккаунт, чтобы открыть сохранённую переписку.');
  }
  if (state.session?.state === 'active' && state.session.url !== url) refuseOtherServer();

  const current = closed ? null : await inspectIdentity(state);
  const continues = current?.publicKey === identity.publicKey && current.historyKey === identity.historyKey;
  const draft = current && !continues ? await refuseOtherProfile(state, current) : null;

  const stored = new Set(await state.device.disk.getAllKeys());
  // A remembered profile can claim just the entries that name its key; shared ones such as the
  // settings may be another profile's.
  const holdsData = (key: string) => continues || isReturning || (isRemembered && namesOwner(key, identity.publicKey));
  // The device's own copy wins: for a returning profile a stored `roda.contacts.v1:` entry stays,
  // while `roda.account.v1:` is replaced because it matches ACCESS_KEYS.
  const chosen = signIn.values.filter(
    ([key]) => !holdsData(key) || !stored.has(key) || ACCESS_KEYS.some(start => key.startsWith(start)),
  );
  const values = provenValues(state, chosen, identity);

  if (closed && !isReturning) {
    // SETTINGS_KEY is a single slot, so the closed profile's settings move to a key of their own
    // within the same import.
    const settings = await state.device.disk.getItem(SETTINGS_KEY);
    if (settings !== null) values.push([keptSettingsKey(closed.publicKey), settings]);
    await secrets.setItem(rememberedProfileKey(closed.publicKey), JSON.stringify(closed));
  }
  if (current && draft?.archive) await secrets.setItem(draftArchiveKey(current.publicKey), JSON.stringify(current));

  const pending = newPendingImport(state, signIn, registration || continues ? undefined : 'login');
  // The pending record goes first, so that an import cut short leaves something for `initialize`
  // to pass to `recoverImport`.
  await whileImporting(state, async () => {
    await writePending(state, pending);
    await carryOutImport(state, { id: pending.id, values }, identity);
  });
}

/**
 * Each sign-out draws a new id, so an identity prepared after one does not serve after the next.
 */
async function isPreparedIdentity(state: ProfileState, closed: ClosedProfile, identity: Identity): Promise<boolean> {
  const record = readRegistration(await state.device.secrets.getItem(nativeSessionKeys.registration));
  return record?.closedId === closed.id && sameKeys(parseIdentity(record.identity), identity);
}

/** The profile as it was signed out here before another one came: the device still holds its data. */
async function rememberedProfile(state: ProfileState, { publicKey }: Identity): Promise<ClosedProfile | null> {
  const text = await state.device.secrets.getItem(rememberedProfileKey(publicKey));
  return text === null ? null : readClosedProfile(text);
}

function isProfileOf({ publicKey, historyHash: hash, url }: ClosedProfile, { identity, ...signIn }: SignIn): boolean {
  return publicKey === identity.publicKey && hash === historyHash(identity) && url === signIn.url;
}
