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
import { nativeSessionKeys } from './stored-keys';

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
  const returning = closed ? await admitOverClosed(state, closed, signIn, registration) : null;
  if (state.session?.state === 'active' && state.session.url !== url) refuseOtherServer();

  const current = closed ? null : await inspectIdentity(state);
  const continues = current?.publicKey === identity.publicKey && current.historyKey === identity.historyKey;
  const draft = current && !continues ? await refuseOtherProfile(state, current) : null;

  const stored = new Set(await state.device.disk.getAllKeys());
  const holdsData = (key: string) =>
    continues || returning === 'same' || (returning === 'remembered' && namesOwner(key, identity.publicKey));
  const chosen = signIn.values.filter(
    ([key]) => !holdsData(key) || !stored.has(key) || ACCESS_KEYS.some(start => key.startsWith(start)),
  );
  const values = provenValues(state, chosen, identity);

  if (closed && returning !== 'same') {
    await secrets.setItem(rememberedProfileKey(closed.publicKey), JSON.stringify(closed));
  }
  if (current && draft?.archive) await secrets.setItem(draftArchiveKey(current.publicKey), JSON.stringify(current));

  const pending = newPendingImport(state, signIn, registration || continues ? undefined : 'login');
  await whileImporting(state, async () => {
    await writePending(state, pending);
    await carryOutImport(state, { id: pending.id, values }, identity);
  });
}

/**
 * Over a signed-out profile only three may come: that profile, one that was signed out here before it, and the new account
 * whose identity was made for this sign-out.
 */
async function admitOverClosed(
  state: ProfileState,
  closed: ClosedProfile,
  { identity, login, url }: SignIn,
  registration: boolean,
): Promise<'same' | 'remembered' | 'new'> {
  const { secrets } = state.device;
  if (closed.deleted) throw new Error('Аккаунт удалён');
  const hash = historyHash(identity);
  if (closed.publicKey === identity.publicKey && closed.historyHash === hash && closed.url === url) return 'same';

  const text = await secrets.getItem(rememberedProfileKey(identity.publicKey));
  const known = text === null ? null : readClosedProfile(text);
  const remembered =
    known !== null && !known.deleted && known.historyHash === hash && known.url === url && known.login === login;
  const admitted = registration ? await isPreparedIdentity(state, closed, identity) : remembered;
  if (!admitted) throw new Error('Войдите в тот же аккаунт, чтобы открыть сохранённую переписку.');
  return remembered ? 'remembered' : 'new';
}

async function isPreparedIdentity(state: ProfileState, closed: ClosedProfile, identity: Identity): Promise<boolean> {
  const record = readRegistration(await state.device.secrets.getItem(nativeSessionKeys.registration));
  return record?.closedId === closed.id && sameKeys(parseIdentity(record.identity), identity);
}
