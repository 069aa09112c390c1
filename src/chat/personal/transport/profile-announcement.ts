import { hex } from '@/core/crypto/codecs';
import type { ContactProfile } from '@/model/contacts/published-profile';
import { randomBytes } from '@/platform/random';
import type { ChatCore } from '../conversation/chat-core';

const PAUSE_MS = 30_000;

/** Sends the own name and photo to the peer: a new state at once, the same one again when the peer comes back. */
export function profileAnnouncer(chat: ChatCore): (profile: ContactProfile, isPeerOnline: boolean) => Promise<void> {
  /** What the peer was last told. `isPeerOnline`: they have been online ever since. */
  let sent: { readonly revision: number; readonly time: number; readonly isPeerOnline: boolean } | undefined;
  let isSending = false;

  return async (profile, isPeerOnline) => {
    if (chat.closed || !chat.server || isSending) return;
    const { revision } = profile;
    if (sent?.revision === revision) {
      if (!isPeerOnline) sent = { ...sent, isPeerOnline };
      const age = Date.now() - sent.time;
      if (!isPeerOnline || sent.isPeerOnline || (age >= 0 && age < PAUSE_MS)) return;
    }
    const id = hex(randomBytes(16));
    isSending = true;
    try {
      await chat.transmit(chat.packet('receipt', { messageId: id, contactProfile: profile }, id));
      sent = { revision, time: Date.now(), isPeerOnline };
    } finally {
      isSending = false;
    }
  };
}
