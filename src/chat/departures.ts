import { endPauses, pauseLeft } from '@/basics/pause';
import { cancelAttachmentJobs, pendingAttachmentJobs, removeAttachmentJob } from '@/core/storage/media/attachment-jobs';
import { PendingComposerText } from '@/model/messages/unsent/pending-messages';
import { LONGEST_PAUSE_MS, MessageSendQueue } from './message-send-queue';

type Row = { id: string; from: 'me' | 'peer' };

/** A chat of which something leaves. How it is sent, and when, is the chat's affair. */
type Sender<Message> = {
  /** The order of the chat. */
  compare(one: Message, other: Message): number;
  /** Whether an own message of the history waits to be sent. */
  isWaiting(id: string): boolean;
  /** What people read of why one waits, if that isn't always `failure`, which its last attempt has told. */
  reasonOf?(id: string, failure: string | undefined): string | undefined;
  /** Another message waits, another one is being sent, or something has failed. */
  changed(): void;
  /** Begins what is due. */
  flush(): void;
};

/**
 * All that waits to leave a chat, from the moment in which people have sent it: texts and picked files that the history doesn't
 * hold yet, and its messages that the server doesn't have.
 */
export class Departures<Message extends Row = Row> {
  /** Texts that the history doesn't hold yet. */
  readonly texts: PendingComposerText<Message>;
  /** The places of all others, from the first. */
  readonly queue = new MessageSendQueue();
  /** The sends that are running, by message. */
  readonly attempts = new Map<string, Promise<void>>();
  /** Why messages didn't leave, in Russian. */
  readonly errors = new Map<string, string>();
  /** When a message may be sent again by itself; never for an infinite time. */
  readonly pauses = new Map<string, number>();
  private clearing = new AbortController();

  /** `scope` is the chat, as the app's queue of picked files knows it. */
  constructor(
    private readonly scope: object,
    private readonly sender: Sender<Message>,
  ) {
    this.texts = new PendingComposerText(() => sender.changed(), sender.compare);
  }

  /** Fires when the user wants nothing any more of what they have sent up to now. Whoever stores it looks before each step. */
  get cleared(): AbortSignal {
    return this.clearing.signal;
  }

  /** Joins the attempt that is running for a message, or begins one. */
  attempt(id: string, send: () => Promise<void>): Promise<void> {
    const running = this.texts.retry(id) ?? this.attempts.get(id);
    if (running) return running;
    this.errors.delete(id);
    this.pauses.delete(id);
    const attempt = send().finally(() => {
      this.attempts.delete(id);
      if (!this.sender.isWaiting(id)) this.errors.delete(id);
      this.sender.changed();
      this.sender.flush();
    });
    this.attempts.set(id, attempt);
    this.sender.changed();
    return attempt;
  }

  /** Whether a message that waits may be sent by itself now. */
  isDue(id: string): boolean {
    return !this.attempts.has(id) && pauseLeft(this.pauses.get(id) ?? 0, LONGEST_PAUSE_MS) <= 0;
  }

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOn(): void {
    endPauses(this.pauses);
    this.sender.flush();
  }

  /** Takes back all that the history doesn't hold yet. */
  clear(): void {
    this.clearing.abort();
    this.clearing = new AbortController();
    for (const job of pendingAttachmentJobs(this.scope)) removeAttachmentJob(job);
    this.texts.clear();
  }

  /**
   * Takes back those of the messages that the history doesn't hold yet, and gives the others. `forget` removes what would bring
   * a text back after a restart.
   */
  async discard<Ref extends Row>(refs: readonly Ref[], forget: (id: string) => Promise<void>): Promise<Ref[]> {
    const stored: Ref[] = [];
    for (const ref of refs) {
      const { from, id } = ref;
      if (from === 'me' && this.isStaged(id)) {
        await forget(id);
        await this.texts.cancel(id);
        if (!this.sender.isWaiting(id)) continue;
      }
      stored.push(ref);
    }
    return stored;
  }

  /** Ends all that runs. What is stored, or noted to be sent, leaves another time. */
  close(): void {
    cancelAttachmentJobs(this.scope);
    this.texts.clear();
    this.queue.close();
    this.pauses.clear();
    this.errors.clear();
  }

  /** Whether a text isn't in the history yet. */
  isStaged(id: string): boolean {
    return this.texts.has(id);
  }

  /** Whether a message is being saved or sent at this moment. */
  isSending(id: string): boolean {
    return this.attempts.has(id) || this.texts.sending(id);
  }

  /** Why a message didn't leave; nothing while it is being sent. */
  errorOf(id: string): string | undefined {
    const staged = this.texts.error(id);
    if (staged !== undefined || this.isSending(id)) return staged;
    if (!this.sender.isWaiting(id)) return undefined;
    const failure = this.errors.get(id);
    return this.sender.reasonOf ? this.sender.reasonOf(id, failure) : failure;
  }
}
