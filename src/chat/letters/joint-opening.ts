import type { SocialLetter } from '@/model/letters/social-letter';
import { watchLeaving } from '@/platform/app-leaving';
import { appState } from '@/platform/app-state';
import type { Messenger } from '../personal/messenger/messenger';
import { supportRef } from './letter-refs';
import { applySocialState } from './social-runtime';

/** The server forgets somebody who says nothing for five seconds. */
const REPEAT_MS = 1200;

/**
 * This side is ready to open a letter together, until the function is called that it gives back. When both sides are, the
 * server fixes the moment, and the letter is open on both. `ended` hears when this side doesn't count as ready any more: for
 * a failure, or as the app was left.
 */
export function waitAtLetter(hub: Messenger, letter: SocialLetter, ended: (failure?: Error) => void): () => void {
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
    if (isTelling) return;
    isTelling = true;
    await tell(true).catch(end);
    isTelling = false;
  }

  function leave(): void {
    if (hasLeft) return;
    hasLeft = true;
    clearInterval(timer);
    unwatchState();
    void tell(false)
      .catch(() => {})
      .then(unwatchLeaving);
  }

  function end(failure?: Error): void {
    if (hasLeft) return;
    leave();
    ended(failure);
  }

  const timer = setInterval(() => void repeat(), REPEAT_MS);
  const unwatchState = appState.watch(state => state !== 'active' && end());
  const unwatchLeaving = watchLeaving(() => {
    // There is no time left to wait for an answer, nor for that to an earlier word.
    hub.api!.socialReady(owner, id, false).catch(() => {});
    end();
  });
  void repeat();
  return leave;
}
