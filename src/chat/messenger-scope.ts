/*
 * Reads which profile, server and token hold at the moment, and compares two such readings to tell
 * whether something made for one still fits the other.
 */
import { type NativeBackgroundAccess, nativeBackgroundAccess } from '@/android/reception/background-access';
import type { Identity } from '@/core/crypto/identity';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { loadAccess } from '@/net/api/access/access-client';

/** What decides which hub is the right one: the open profile, its server, and the device's token there. */
export type MessengerScope = {
  readonly identity: Identity;
  readonly credentials: NativeBackgroundAccess | undefined;
  readonly url: string | undefined;
};

export async function readScope(identity: Identity): Promise<MessengerScope> {
  const credentials = await nativeBackgroundAccess();
  // loadAccess is asked only when the credentials give no url; if it has none either, `url` stays
  // undefined.
  return { identity, credentials, url: credentials?.url ?? (await loadAccess())?.url };
}

/**
 * Compares values, as each reading is a new object. Two readings without credentials agree on the
 * token.
 */
export function isSameScope(one: MessengerScope, other: MessengerScope): boolean {
  return (
    one.identity.publicKey === other.identity.publicKey &&
    one.identity.historyKey === other.identity.historyKey &&
    one.url === other.url &&
    one.credentials?.token === other.credentials?.token
  );
}

export const isProfileOpen = () => nativeProfile.ready() && !nativeProfile.isSignedOut();
