import { sharedTime } from '@/basics/shared-time';
import { leaseProfile, type ProfileLease } from '@/core/crypto/profile/profile-lease';
import { failureText } from '@/core/i18n/failure-text';
import { listSocialLettersFor } from '@/model/letters/letter-store';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { isRefusal } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { ServerEvent } from '@/net/events/server-events';
import { appState } from '@/platform/app-state';
import type { Messenger } from '../personal/messenger/messenger';
import { supportRef } from './letter-refs';
import { isLetterCancelled } from './letter-retries';
import { reconcileSupport } from './reconcile';
import { applySocialState, changeSocial, socialRuntime } from './social-runtime';
import { flushEnvelopeWithdrawals } from './withdrawals';

const SOON_MS = 150;
/** While the window of the letters is open. */
const OPEN_MS = 1800;
const USUAL_MS = 30_000;
/** So well this device knows the server's clock, on a good day. */
const CLOCK_MS = 20;
const MOST_REPORTS = 5;

/**
 * Asks the server again and again what has become of the letters, at once when it tells of a change and when one is to be
 * opened, and tells it in turn what was seen and taken back here. Gives back the function that ends it.
 */
export function pollLetters(hub: Messenger, api: ServerClient): () => void {
  /** Seen letters of which the server has heard, or wants to hear nothing. */
  const reported = new Set<string>();
  let isAsking = false;
  let isAskedAgain = false;
  let hasEnded = false;
  let isOpen = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let eventTimer: ReturnType<typeof setTimeout> | undefined;
  const isCurrent = () => !hasEnded && !hub.closed;

  async function ask(): Promise<void> {
    clearTimeout(timer);
    isAskedAgain = isAsking;
    if (isAsking) return;
    isAsking = true;
    if (appState.current === 'active') {
      await synchronize().catch(failure => {
        if (isCurrent()) changeSocial({ online: false, error: failureText(failure) });
      });
    }
    isAsking = false;
    const pause = isAskedAgain ? SOON_MS : isOpen ? OPEN_MS : USUAL_MS;
    if (isCurrent()) timer = setTimeout(ask, appState.current === 'active' ? Math.min(pause, untilOpening()) : pause);
  }

  async function synchronize(): Promise<void> {
    const profile = leaseProfile();
    const identity = await profile.identity();
    await applySocialState(hub, await profile.wait(api.socialState()));
    flushEnvelopeWithdrawals(identity, api, isCurrent).catch(failure => {
      if (isCurrent()) changeSocial({ error: failureText(failure) });
    });
    const letters = (await profile.wait(listSocialLettersFor(identity))).filter(({ peer }) => !hub.blocked.has(peer));
    await reportSeen(profile, letters);
    const supportive = letters.filter(({ mode }) => mode === 'support');
    const refs = supportive.map(letter => supportRef(letter, identity.publicKey));
    await reconcileSupport(identity, await profile.wait(api.supportSync(refs)));
  }

  async function reportSeen(profile: ProfileLease, letters: readonly SocialLetter[]): Promise<void> {
    let reports = 0;
    for (const letter of letters) {
      const ref = socialLetterRef(letter);
      if (!letter.seenPending || letter.recipientSeenAt !== undefined || reported.has(ref)) continue;
      if (reports === MOST_REPORTS) return;
      if (!(await profile.wait(isLetterCancelled(hub, letter, 'seen')))) {
        reports++;
        try {
          await applySocialState(hub, await profile.wait(api.socialSeen(letter.peer, letter.id)));
        } catch (failure) {
          if (!isRefusal(failure)) throw failure;
        }
      }
      reported.add(ref);
    }
  }

  function hear(event: ServerEvent): void {
    if (event.type !== 'ready' && !(event.type === 'changed' && event.topic === 'social')) return;
    eventTimer ??= setTimeout(() => {
      eventTimer = undefined;
      void ask();
    }, SOON_MS);
  }

  function tellForeground(isInFront = appState.current === 'active'): void {
    api.socialForeground(hub.instance, isInFront).catch(() => {});
  }

  const ends = [
    api.watchEvents(hear),
    appState.watch(() => {
      tellForeground();
      void ask();
    }),
    socialRuntime.watch(() => {
      const { visible } = socialRuntime.current();
      if (visible === isOpen) return;
      isOpen = visible;
      if (visible) void ask();
    }),
  ];
  tellForeground();
  void ask();
  return () => {
    hasEnded = true;
    clearTimeout(timer);
    clearTimeout(eventTimer);
    for (const end of ends) end();
    if (!hub.closed) tellForeground(false);
  };
}

/** How long it is until the next letter is opened on both sides. The moment may have passed while the server was being asked. */
function untilOpening(): number {
  const { online, state } = socialRuntime.current();
  const now = sharedTime();
  const openings = state.sessions
    .filter(({ openAt = 0 }) => openAt > (online ? state.serverTime : now))
    .map(({ openAt = 0 }) => Math.max(CLOCK_MS, openAt + CLOCK_MS - now));
  return Math.min(...openings);
}
