import { failureText } from '@/core/i18n/failure-text';
import { listSocialLettersFor, watchSocialLetters } from '@/model/letters/letter-store';
import { type SocialLetter, socialHomeNotice, socialLetterRef } from '@/model/letters/social-letter';
import { sameRecord } from '@/model/messages/history-lists';
import type { Messenger } from '../personal/messenger/messenger';
import { pollLetters } from './letter-poll';
import { isUnsent, retryLetters } from './letter-retries';
import { changeSocial } from './social-runtime';

/**
 * Keeps the letters of the hub's profile in line with the server, and shows them to all screens. `update` is to be called
 * after every change of the hub.
 */
export function keepLetters(hub: Messenger): { update(): void; close(): void } {
  const identity = hub.identity!;
  const retries = retryLetters(hub);
  let stored: readonly SocialLetter[] | undefined;
  let unsent: readonly SocialLetter[] = [];
  let { blocked } = hub;
  let endPoll: (() => void) | undefined;
  /** Only what was read last is shown. */
  let reads = 0;

  async function read(): Promise<void> {
    const own = ++reads;
    try {
      const letters = await listSocialLettersFor(identity);
      if (own !== reads) return;
      stored = keepUnchanged(stored, letters);
      show();
    } catch (failure) {
      if (own === reads) changeSocial({ error: failureText(failure) });
    }
  }

  function show(): void {
    ({ blocked } = hub);
    if (!stored) return;
    const letters = stored.filter(({ senderCopyHidden, peer }) => !senderCopyHidden && !blocked.has(peer));
    const envelopeCounts = new Map<string, number>();
    for (const { peer } of letters.filter(socialHomeNotice)) {
      envelopeCounts.set(peer, (envelopeCounts.get(peer) ?? 0) + 1);
    }
    changeSocial({ letters, envelopeCounts, letterOwner: identity.publicKey });
    unsent = letters.filter(isUnsent);
    retries.update(unsent);
  }

  function update(): void {
    if (hub.api) endPoll ??= pollLetters(hub, hub.api);
    if (hub.blocked !== blocked) show();
    else retries.update(unsent);
  }

  const endWatch = watchSocialLetters(() => void read());
  void read();
  update();
  return {
    update,
    close() {
      reads++;
      endWatch();
      endPoll?.();
      retries.close();
      changeSocial();
    },
  };
}

/** A letter in which nothing has changed stays the same record: who shows it is not drawn again. */
function keepUnchanged(known: readonly SocialLetter[] = [], letters: readonly SocialLetter[]): SocialLetter[] {
  const before = new Map(known.map(letter => [socialLetterRef(letter), letter]));
  return letters.map(letter => {
    const last = before.get(socialLetterRef(letter));
    return last && sameRecord(last, letter) ? last : letter;
  });
}
