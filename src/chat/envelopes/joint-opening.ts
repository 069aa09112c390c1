import type { SocialLetter } from '@/model/envelopes/social-letter';
import { appState } from '@/platform/app-state';
import type { Messenger } from '../personal/messenger/messenger';
import { supportRef } from './letter-refs';
import { applySocialState } from './social-runtime';

/** The server forgets somebody who says nothing for five seconds. */
const REPEAT_MS = 1200;

/**
 * This side is ready to open a letter together, until the function is called that it gives back. When both sides are, the
 * server fixes the moment, and the letter is open on both. `failed` hears when this side doesn't count as ready any more.
 */
export function waitAtLetter(hub: Messenger, letter: SocialLetter, failed: (failure: Error) => void): () => void {
  const { owner, id } = supportRef(letter, hub.publicKey!);
  let hasLeft = false;
  let isTelling = false;
  let last = Promise.resolve();

  /** One after the other: no earlier word may overtake that somebody has left. */
  function tell(isReady: boolean): Promise<void> {
    last = last.catch(() => {}).then(async () => applySocialState(hub, await hub.api!.socialReady(owner, id, isReady)));
    return last;
  }

  async function repeat(): Promise<void> {
    if (isTelling || appState.current !== 'active') return;
    isTelling = true;
    await tell(true).catch(failure => {
      if (hasLeft) return;
      leave();
      failed(failure);
    });
    isTelling = false;
  }

  function leave(): void {
    if (hasLeft) return;
    hasLeft = true;
    clearInterval(timer);
    tell(false).catch(() => {});
  }

  const timer = setInterval(() => void repeat(), REPEAT_MS);
  void repeat();
  return leave;
}
