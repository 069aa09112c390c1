import { createSerialQueue } from '@/basics/serial-queue';
import type { EnvelopeRef } from '@/net/api/operations/envelopes';

/** "message" is what a chat shows; "signal" belongs to a call. */
export type Lane = 'message' | 'signal';

type Entry = { readonly lane: Lane; readonly work: Promise<void>; isHeld: boolean };
type SignalAck = EnvelopeRef & { readonly entry: Entry; readonly current: () => boolean };
type SendAcks = (items: readonly EnvelopeRef[], current: () => boolean) => Promise<unknown>;

const BATCH = 32;
const BATCHES_AT_ONCE = 4;
const RETRY_MS = 500;

/**
 * Delivers the envelopes of the inbox: those of one sender and lane one after the other, and none twice at a time. The last
 * eighth of its places is for signals. Acknowledgements of signals that can wait are sent many at once.
 */
export class IncomingDeliveryQueue {
  private readonly entries = new Map<string, Entry>();
  private readonly order = createSerialQueue();
  /** By the key of their entry, oldest first. */
  private readonly acks = new Map<string, SignalAck>();
  private readonly mostMessages: number;
  private readonly mostAcks: number;
  private closed = false;
  private drain?: Promise<void> | undefined;
  private failures = 0;
  private retryAt = 0;
  private attemptAt = 0;

  constructor(private readonly limit = 256) {
    this.mostMessages = Math.max(1, limit - Math.ceil(limit / 8));
    this.mostAcks = Math.max(1, Math.floor(limit / 2));
  }

  /** Resolves when the envelope was delivered, or its delivery failed. Nothing when there is no room for it. */
  enqueue(sender: string, id: string, lane: Lane, deliver: () => Promise<void>): Promise<void> | undefined {
    if (this.closed) return undefined;
    const key = `${lane}:${sender}:${id}`;
    const held = this.entries.get(key);
    if (held) return held.work;
    if (this.entries.size >= (lane === 'message' ? this.mostMessages : this.limit)) return undefined;

    const work = this.order
      .run(`${lane}:${sender}`, () => (this.closed ? undefined : deliver()))
      .catch(() => {})
      .then(() => {
        if (!entry.isHeld && this.entries.get(key) === entry) this.entries.delete(key);
      });
    const entry: Entry = { lane, work, isHeld: false };
    this.entries.set(key, entry);
    return work;
  }

  /**
   * Takes over the acknowledgement of a signal that is being delivered, or not: then the caller has to send it. Until it
   * was sent a repeated delivery is recognised. It is dropped once `current` says no.
   */
  deferSignalAck(sender: string, id: string, current: () => boolean): boolean {
    const key = `signal:${sender}:${id}`;
    const entry = this.entries.get(key);
    if (!entry || !this.isWanted(current)) return false;
    if (entry.isHeld) return true;
    if (this.entries.size > this.mostMessages || this.acks.size >= this.mostAcks) return false;
    entry.isHeld = true;
    this.acks.set(key, { sender, id, entry, current });
    return true;
  }

  hasSignalAcks(): boolean {
    this.dropUnwantedAcks();
    return this.acks.size > 0;
  }

  /** Never fails: after a failure the acknowledgements stay, and the next drains wait for a while. */
  drainSignalAcks(send: SendAcks): Promise<void> {
    if (this.drain !== undefined) return this.drain;
    const now = Date.now();
    // The clock was set back.
    if (now < this.attemptAt) this.retryAt = 0;
    if (now < this.retryAt || !this.hasSignalAcks()) return Promise.resolve();
    this.drain = this.sendBatches(send).finally(() => {
      this.drain = undefined;
    });
    return this.drain;
  }

  /** Resolves when all messages that are in the queue now were delivered. */
  async drainMessages(): Promise<void> {
    await Promise.all([...this.entries.values()].filter(({ lane }) => lane === 'message').map(({ work }) => work));
  }

  /** What waits is not delivered, and nothing more is acknowledged: the server offers it again. */
  close(): void {
    this.closed = true;
    this.entries.clear();
    this.acks.clear();
  }

  private async sendBatches(send: SendAcks): Promise<void> {
    for (let sent = 0; sent < BATCHES_AT_ONCE && this.hasSignalAcks(); sent++) {
      const batch = [...this.acks].slice(0, BATCH);
      const isCurrent = () => batch.every(([key, ack]) => this.acks.get(key) === ack && this.isWanted(ack.current));
      this.attemptAt = Date.now();
      try {
        await send(
          batch.map(([, { sender, id }]) => ({ sender, id })),
          isCurrent,
        );
      } catch {
        this.retryAt = Date.now() + RETRY_MS * 2 ** Math.min(this.failures, 2);
        this.failures++;
        return;
      }
      if (!isCurrent()) return;
      for (const [key, ack] of batch) this.forget(key, ack);
      this.failures = 0;
      this.retryAt = 0;
    }
  }

  private dropUnwantedAcks(): void {
    for (const [key, ack] of this.acks) if (!this.isWanted(ack.current)) this.forget(key, ack);
  }

  private forget(key: string, { entry }: SignalAck): void {
    this.acks.delete(key);
    if (this.entries.get(key) === entry) this.entries.delete(key);
  }

  private isWanted(current: () => boolean): boolean {
    try {
      return !this.closed && current();
    } catch {
      return false;
    }
  }
}
