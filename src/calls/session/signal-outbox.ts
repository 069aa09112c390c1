import type { IceSignal } from '@/model/calls/ice-signal';

const MOST_SIGNALS = 160;
const MOST_AT_ONCE = 2;
const WAITS = [250, 500] as const;
const LONGEST_WAIT = 1000;

type Options = {
  /** Fails when the signal could not be sent. */
  send(signal: IceSignal): Promise<void>;
  /** Whether a signal is worth more than three attempts: a call that was heard may only have lost its network for a while. */
  insists(): boolean;
  /** A signal could not be sent, or too many are waiting. */
  failed(): void;
};

/** Sends the signals of a call in their order. Candidates travel two at a time, everything else alone. */
export class SignalOutbox {
  private readonly waiting: IceSignal[] = [];
  private sending = 0;
  /** What is being sent now must arrive before anything behind it. */
  private isBarred = false;
  private isClosed = false;

  constructor(private readonly options: Options) {}

  add(signal: IceSignal): void {
    if (this.isClosed) return;
    this.waiting.push(signal);
    if (this.waiting.length + this.sending > MOST_SIGNALS) this.options.failed();
    else this.dispatch();
  }

  /** What waits is dropped. */
  close(): void {
    this.isClosed = true;
    this.waiting.length = 0;
  }

  private dispatch(): void {
    while (!this.isBarred && this.sending < MOST_AT_ONCE) {
      const [next] = this.waiting;
      if (!next || (next.kind !== 'candidate' && this.sending > 0)) return;
      this.waiting.shift();
      this.sending++;
      this.isBarred = next.kind !== 'candidate';
      void this.deliver(next).then(isSent => {
        this.sending--;
        this.isBarred = false;
        if (isSent) this.dispatch();
        else if (!this.isClosed) this.options.failed();
      });
    }
  }

  private async deliver(signal: IceSignal): Promise<boolean> {
    for (let attempt = 0; !this.isClosed; attempt++) {
      try {
        await this.options.send(signal);
        return true;
      } catch {
        const wait = WAITS[attempt] ?? (this.options.insists() ? LONGEST_WAIT : undefined);
        if (wait === undefined) return false;
        await new Promise(resolve => setTimeout(resolve, wait));
      }
    }
    return false;
  }
}
