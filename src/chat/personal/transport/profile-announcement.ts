import { hex } from '@/core/crypto/codecs';
import type { ContactProfile } from '@/model/contacts/published-profile';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';

/** What the peer was last told of the own profile. */
export type SentProfile = {
  readonly revision: number;
  readonly time: number;
  /** The peer has been online ever since. */
  readonly isPeerOnline: boolean;
};

const PAUSE_MS = 30_000;

export const profileAnnouncementOperations = {
  /** Sends the own name and photo to the peer: a new state at once, the same one again when the peer comes back. */
  async announceProfile(this: Conversation, profile: ContactProfile, isPeerOnline: boolean): Promise<void> {
    if (this.closed || !this.server || this.profileWire) return;
    const { revision } = profile;
    const sent = this.profileSent;
    if (sent?.revision === revision) {
      if (!isPeerOnline) this.profileSent = { ...sent, isPeerOnline };
      const age = Date.now() - sent.time;
      if (!isPeerOnline || sent.isPeerOnline || (age >= 0 && age < PAUSE_MS)) return;
    }
    const id = hex(randomBytes(16));
    this.profileWire = this.transmit(this.packet('receipt', { messageId: id, contactProfile: profile }, id));
    try {
      await this.profileWire;
      this.profileSent = { revision, time: Date.now(), isPeerOnline };
    } finally {
      this.profileWire = undefined;
    }
  },
};
