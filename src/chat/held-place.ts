import { abortError } from '@/basics/abort';
import type { Departures } from './departures';
import type { SendLane } from './message-send-queue';
import type { OutgoingIntent } from './outgoing-intent';

/** The place of one new message, from the moment in which the user begins it until the history has it. */
export class HeldPlace {
  /** What whoever writes the message has of its place. */
  readonly intent: OutgoingIntent;
  private phase: 'begun' | 'saving' | 'stored' = 'begun';
  private cancelled = false;

  constructor(
    { id, time }: Pick<OutgoingIntent, 'id' | 'time'>,
    lane: SendLane,
    private readonly departures: Pick<Departures, 'cleared' | 'queue'>,
    private readonly outbox: { flushOutbox(): void },
  ) {
    const cancel = () => this.cancel();
    const deferPreparationFailure = () => {
      if (this.isFree && departures.queue.deferPending(id)) outbox.flushOutbox();
    };
    this.intent = Object.freeze({ id, time, cancel, deferPreparationFailure });
    departures.queue.reserve(id, lane);
  }

  /** Its message can be stored. */
  get isFree(): boolean {
    return this.phase === 'begun' && !this.cancelled;
  }

  get isStored(): boolean {
    return this.phase === 'stored';
  }

  get isCancelled(): boolean {
    return this.cancelled;
  }

  /**
   * Runs `save`, which puts the message into the history. It calls `check` before each step: that fails once the user doesn't
   * want the message any more. It may call `stored` as soon as it is there. After a failure the place is held for another try,
   * unless `cancelOnFailure` gives it up.
   */
  async store<Result>(
    save: (check: () => void, stored: () => void) => Promise<Result>,
    cancelOnFailure: boolean,
  ): Promise<Result> {
    const { cleared } = this.departures;
    const check = () => {
      if (cleared.aborted || this.cancelled) throw abortError('Отправка отменена.');
    };
    const stored = () => {
      this.phase = 'stored';
    };
    this.phase = 'saving';
    try {
      const result = await save(check, stored);
      stored();
      return result;
    } catch (failure) {
      if (cancelOnFailure) this.cancelled = true;
      throw failure;
    } finally {
      if (!this.isStored) {
        this.phase = 'begun';
        if (this.cancelled) this.leave();
      }
    }
  }

  private cancel(): void {
    if (this.isStored || this.cancelled) return;
    this.cancelled = true;
    // Whoever is saving the message gives its place up in the end.
    if (this.phase === 'begun') this.leave();
  }

  private leave(): void {
    this.departures.queue.cancelPending(this.intent.id);
    this.outbox.flushOutbox();
  }
}
