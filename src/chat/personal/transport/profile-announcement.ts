import { hex } from '@/core/crypto/codecs';
import type { ContactProfile } from '@/model/contacts/published-profile';
import { isRefusal } from '@/net/api/client/request-errors';
import { randomBytes } from '@/platform/random';
import type { ChatCore } from '../conversation/chat-core';

const PAUSE_MS = 30_000;

/** What the peer was last told. */
type Announcement = {
  readonly revision: number;
  readonly time: number;
  /** They have been online ever since. */
  readonly isPeerOnline: boolean;
  /** The server kept it from them. */
  readonly isRefused: boolean;
};

/** Sends the own name and photo to the peer: a new state at once, the same one again when the peer comes back. */
export function profileAnnouncer(chat: ChatCore): (profile: ContactProfile, isPeerOnline: boolean) => Promise<void> {
  let profileSent: Announcement | undefined;
  /** What they are being told now. */
  let profileWire: Promise<void> | undefined;

  return async (profile, isPeerOnline) => {
    if (chat.closed || !chat.server || profileWire !== undefined) return;
    const { photo, ...words } = profile;
    const { revision } = words;
    const known = profileSent?.revision === revision ? profileSent : undefined;
    if (known) {
      if (!isPeerOnline) profileSent = { ...known, isPeerOnline };
      const age = Date.now() - known.time;
      if (!isPeerOnline || known.isPeerOnline || (age >= 0 && age < PAUSE_MS)) return;
    }
    const id = hex(randomBytes(16));
    // The photo has come with the first one, or waits for them. It is large, and they come back many times a day.
    const contactProfile = known && !known.isRefused ? words : profile;
    profileWire = chat.transmit(chat.packet('receipt', { messageId: id, contactProfile }, id));
    const noteAsSent = (isRefused = false) => {
      profileSent = { revision, time: Date.now(), isPeerOnline, isRefused };
    };
    try {
      await profileWire;
      noteAsSent();
    } catch (failure) {
      // Who is no contact of the peer is refused each time. The own photo must not leave again and again for nothing.
      if (isRefusal(failure)) noteAsSent(true);
      throw failure;
    } finally {
      profileWire = undefined;
    }
  };
}
