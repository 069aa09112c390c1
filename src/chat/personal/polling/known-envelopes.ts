import type { InboxEnvelope } from '../transport/deliver';
import { charactersOf, envelopeKey, type Inbox } from './inbox-read';

/** Where the server tells of news, an envelope that has come before is fetched again after so long, and a character of it. */
const REPEATED_MS = { envelope: 2000, character: 0.1 };

/** What has come from the inbox before. Some of it comes with every reply until it is taken in. */
export class KnownEnvelopes {
  private offers: ReadonlySet<string> = new Set();
  /** From when on an inbox no longer holds the envelopes that were dealt with last. */
  private readonly settled = new Map<string, number>();
  private repeatsPause = 0;

  /** For so long the inbox isn't read again by itself: what can't be taken in would come for nothing. */
  get pause(): number {
    return this.repeatsPause;
  }

  /**
   * What the last reply held, and those before it that had no room for all that waits. The next reply replaces the list:
   * whoever keeps this one over a wait still knows what is new.
   */
  get offered(): ReadonlySet<string> {
    return this.offers;
  }

  /** Gives those of a reply that have come before. */
  noteOffer(envelopes: readonly InboxEnvelope[], isMoreWaiting: boolean): readonly InboxEnvelope[] {
    const { offers } = this;
    const repeated = envelopes.filter(envelope => offers.has(envelopeKey(envelope)));
    this.offers = new Set([...(isMoreWaiting ? offers : []), ...envelopes.map(envelopeKey)]);
    this.repeatsPause = repeated.length * REPEATED_MS.envelope + charactersOf(repeated) * REPEATED_MS.character;
    return repeated;
  }

  /** The envelope was dealt with. The server has heard of that in `wait` milliseconds. */
  settle(envelope: InboxEnvelope, wait = 0): void {
    this.settled.set(envelopeKey(envelope), performance.now() + wait);
  }

  /** An inbox that was asked for before the server heard of a delivery still has the envelope. */
  unsettled({ askedAt, envelopes }: Inbox): readonly InboxEnvelope[] {
    for (const [key, time] of this.settled) if (time <= askedAt) this.settled.delete(key);
    return envelopes.filter(envelope => !this.settled.has(envelopeKey(envelope)));
  }
}
