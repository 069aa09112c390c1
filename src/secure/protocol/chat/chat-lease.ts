import type { Identity } from '@/core/crypto/identity';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { chatFailure } from './target';

/** The right to work for the secure chats of an open profile. It ends when they are closed, or another profile is open. */
export type ChatLease = {
  /** Fires when the lease ends. */
  readonly signal: AbortSignal;
  check(): void;
  /** Gives what was waited for, and fails when the lease ended meanwhile. */
  wait<Result>(work: Promise<Result>): Promise<Result>;
  identity(): Promise<Identity>;
};

const PROFILE_CHANGED = 'Профиль изменился. Откройте чат снова.';

const openings = new Map<string, AbortController>();

export function leaseChats(owner: string): ChatLease {
  const profile = leaseProfile(PROFILE_CHANGED);
  const { signal } = openings.get(owner) ?? openAnew(owner, profile.signal);
  const check = () => {
    profile.check();
    if (signal.aborted) throw new Error('SECURE_CLOSED');
  };
  return {
    signal,
    check,
    async wait(work) {
      const result = await work;
      check();
      return result;
    },
    async identity() {
      const identity = await profile.identity();
      check();
      if (identity.publicKey !== owner) throw new Error(PROFILE_CHANGED);
      return identity;
    },
  };
}

function openAnew(owner: string, profile: AbortSignal): AbortController {
  const opening = new AbortController();
  openings.set(owner, opening);
  profile.addEventListener('abort', () => {
    if (openings.get(owner) === opening) endChatLeases(owner);
  });
  return opening;
}

/** Ends all leases of the owner's chats. */
export function endChatLeases(owner: string): void {
  openings.get(owner)?.abort();
  openings.delete(owner);
}

/** The open profile, which must be the owner's. */
export async function identityOf(owner: string): Promise<Identity> {
  const identity = await leaseProfile(PROFILE_CHANGED).identity();
  if (identity.publicKey !== owner) throw chatFailure();
  return identity;
}
