import { timePassed } from '@/basics/time-passed';
import { lettersKey } from '@/core/crypto/profile/stored-keys';
import { type LetterRef, type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { watchServerReturn } from '@/net/route/server-return';
import { appState } from '@/platform/app-state';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { Messenger } from '../personal/messenger/messenger';

const PASS_MS = 5000;
const PAUSE_MS = 30_000;
const MOST_AT_ONCE = 2;

/** Whether a letter has yet to leave this device. */
export function isUnsent({ from, status, declinedAt, secureFailure }: SocialLetter): boolean {
  return from === 'me' && status === 'pending' && declinedAt === undefined && !secureFailure;
}

/**
 * Sends unsent letters again, each every half a minute at most. `update` is to be called with them after every change of the
 * letters or of the hub.
 */
export function retryLetters(hub: Messenger): { update(unsent: readonly SocialLetter[]): void; close(): void } {
  const triedAt = new Map<string, number>();
  let waiting = new Map<string, SocialLetter>();
  let signature = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  function pass(): void {
    clearTimeout(timer);
    const now = Date.now();
    const sinceTry = (ref: string) => timePassed(triedAt.get(ref) ?? 0, now);
    const due = [...waiting.keys()].filter(
      ref => sinceTry(ref) >= PAUSE_MS && hub.dialogs.get(waiting.get(ref)!.peer)?.initialized,
    );
    due.sort((one, other) => sinceTry(other) - sinceTry(one));
    for (const ref of appState.current === 'active' ? due.slice(0, MOST_AT_ONCE) : []) {
      triedAt.set(ref, now);
      // The chat remembers why a letter didn't leave.
      resendLetter(hub, waiting.get(ref)!).catch(() => {});
    }
    timer = setTimeout(pass, PASS_MS);
  }

  const endWatch = watchServerReturn(() => {
    // Nothing that the outage cut off waits for its next turn.
    triedAt.clear();
    if (signature) pass();
  });

  return {
    update(unsent) {
      waiting = new Map(unsent.map(letter => [socialLetterRef(letter), letter]));
      const next = hub.server === 'online' ? [...waiting.keys()].join() : '';
      if (next === signature) return;
      signature = next;
      clearTimeout(timer);
      for (const ref of triedAt.keys()) if (!waiting.has(ref)) triedAt.delete(ref);
      if (signature) pass();
    },
    close() {
      endWatch();
      clearTimeout(timer);
    },
  };
}

/** Sends an own letter again that has not left. */
export async function resendLetter(hub: Messenger, letter: LetterRef): Promise<void> {
  const { peer, id } = letter;
  const dialog = await hub.readyDialog(peer);
  if (await isLetterCancelled(hub, letter, 'send')) throw new Error('Отправка отменена.');
  if (hub.closed || hub.dialogs.get(peer) !== dialog) throw new Error('Контакт недоступен.');
  await dialog.conversation.letters.retrySocial(id);
}

/** Whether what had to be told of a letter was given up when the profile's old chats were recovered. */
export function isLetterCancelled({ publicKey }: Messenger, { peer, id }: LetterRef, what: 'send' | 'seen') {
  return isLegacyRecoveryCancelled(publicKey!, `${lettersKey(publicKey!)}:${what}:${peer}:${id}`);
}
