import type { InboxEnvelope } from '../reception/inbox';
import { envelopeKey, type Inbox } from './inbox-read';

/** Where the server tells of news, an envelope that has come before is fetched again after so long, and a character of it. */
const REPEATED_MS = { envelope: 2000, character: 0.1 };

const pauseOf = ({ ciphertext }: InboxEnvelope) => REPEATED_MS.envelope + ciphertext.length * REPEATED_MS.character;

/** What has come from the inbox before. Some of it comes with every reply until it is taken in. */
export class KnownEnvelopes {
  private offers: ReadonlySet<string> = new Set();
  /** From when on an inbox no longer holds the envelopes that were dealt with last. */
  private readonly settled = new Map<string, number>();
  /** What has come again and is still to be dealt with, and for how long each puts off the next reading. */
  private repeats = new Map<string, number>();

  /** For so long the inbox isn't read again by itself: what can't be taken in would come for nothing. */
  get pause(): number {
    return [...this.repeats.values()].reduce((sum, pause) => sum + pause, 0);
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
    this.repeats = new Map(
      repeated
        .map(envelope => [envelopeKey(envelope), pauseOf(envelope)] as const)
        .filter(([key]) => !this.settled.has(key)),
    );
    return repeated;
  }

  /** The envelope was dealt with. The server has heard of that in `wait` milliseconds. */
  settle(envelope: Pick<InboxEnvelope, 'sender' | 'id'>, wait = 0): void {
    const key = envelopeKey(envelope);
    // Whoever says so again knows nothing of the wait.
    this.settled.set(key, Math.max(this.settled.get(key) ?? 0, performance.now() + wait));
    this.repeats.delete(key);
  }

  /** An inbox that was asked for before the server heard of a delivery still has the envelope. */
  unsettled({ askedAt, envelopes }: Inbox): readonly InboxEnvelope[] {
    for (const [key, time] of this.settled) if (time <= askedAt) this.settled.delete(key);
    return envelopes.filter(envelope => !this.settled.has(envelopeKey(envelope)));
  }
}
