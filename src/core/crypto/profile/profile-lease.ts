import { type Identity, sameKeys } from '../identity';
import { nativeProfile } from './native-profile';

/**
 * The profile that was open when some work began. It is asked after every wait: once another profile has been open, or
 * nobody signed in, the lease has ended for good, also when the same profile comes back.
 */
export type ProfileLease = {
  /** Fires when the lease ends. */
  readonly signal: AbortSignal;
  /** Fails once the lease has ended. */
  check(): void;
  /** Gives what was waited for, and fails when the lease ended meanwhile. */
  wait<Result>(work: Promise<Result>): Promise<Result>;
  identity(): Promise<Identity>;
};

let session = new AbortController();
nativeProfile.watch(() => {
  session.abort();
  session = new AbortController();
});

/** `changed` is what the user reads when the lease has ended. */
export function leaseProfile(changed = 'Профиль изменился. Откройте его снова.'): ProfileLease {
  const { signal } = session;
  let own: Identity | undefined;

  function check(): void {
    nativeProfile.requireOpen();
    const now = nativeProfile.loadedIdentity();
    // A sign-in replaces the identity before it tells of the change.
    if (signal.aborted || (own && !(now && sameKeys(now, own)))) throw new Error(changed);
  }
  async function wait<Result>(work: Promise<Result>): Promise<Result> {
    const result = await work;
    check();
    return result;
  }
  return {
    signal,
    check,
    wait,
    async identity() {
      check();
      const identity = await nativeProfile.getIdentity();
      own ??= { ...identity };
      check();
      return identity;
    },
  };
}
