import { type Identity, makeIdentity } from '../identity';
import type { ProfileState } from './profile-state';
import {
  parseIdentity,
  type RegistrationIdentityRecord,
  readIdentity,
  readRegistration,
  SIGN_IN_FIRST,
} from './session-records';
import { nativeSessionKeys } from './stored-keys';

/** The active profile's identity, or the one that the device uses before any profile; null when there is none yet. */
export async function inspectIdentity(state: ProfileState): Promise<Identity | null> {
  state.requireOpen();
  const known = loadedIdentity(state);
  if (known) return known;
  const text = await state.device.secrets.getItem(nativeSessionKeys.legacy);
  // A profile may have become active during the wait, or an identity been made: what was read before that is old.
  const now = loadedIdentity(state);
  if (now) return now;
  state.legacy = text === null ? null : readIdentity(text);
  return state.legacy;
}

export async function getIdentity(state: ProfileState): Promise<Identity> {
  const known = await inspectIdentity(state);
  if (known) return known;
  const made = makeIdentity(state.device.random);
  await state.device.secrets.setItem(nativeSessionKeys.legacy, JSON.stringify(made));
  state.requireOpen();
  state.legacy = made;
  return made;
}

export function loadedIdentity(state: ProfileState): Identity | null {
  state.requireOpen();
  return state.session?.state === 'active' ? state.session.identity : state.legacy;
}

/** The identity for a new account after a sign-out. It stays the same until the next sign-out, so a registration can be repeated. */
export async function identityAfterSignOut(state: ProfileState): Promise<Identity> {
  const { secrets, random } = state.device;
  const closed = state.session?.state === 'closed' ? state.session.profile : null;
  if (!state.ready || !closed || closed.deleted) throw new Error(SIGN_IN_FIRST);
  const stored = readRegistration(await secrets.getItem(nativeSessionKeys.registration));
  if (stored?.closedId === closed.id) return parseIdentity(stored.identity);
  const record: RegistrationIdentityRecord = { closedId: closed.id, identity: makeIdentity(random) };
  await secrets.setItem(nativeSessionKeys.registration, JSON.stringify(record));
  return record.identity;
}
