import { throwIfAborted } from '@/basics/abort';
import { within } from '@/basics/within';
import type { ChatMessage } from '@/model/messages/message-records';

const LANES = ['text', 'media'] as const;

/** Texts and media of one chat don't wait for each other. */
export type SendLane = (typeof LANES)[number];

export function laneOf({ voice, attachment }: Pick<ChatMessage, 'voice' | 'attachment'>): SendLane {
  return voice || attachment ? 'media' : 'text';
}

/** "reserved": the message is still being prepared. "failed": it waits for another attempt, and others may pass. */
export type SendJobState = 'reserved' | 'queued' | 'running' | 'failed';

/**
 * Sends one message. It stops when `signal` is aborted, and may call `published` once the message is on its way: then the
 * next one of the lane starts while this one still uploads.
 */
export type SendWork = (signal: AbortSignal, published: () => void) => Promise<void>;

type Attempt = {
  readonly work: SendWork;
  readonly controller: AbortController;
  readonly result: Promise<void>;
  resolve(): void;
  reject(error: unknown): void;
};

type SendJob = {
  readonly id: string;
  readonly lane: SendLane;
  state: SendJobState;
  published: boolean;
  failures: number;
  /** There while the job is queued or running. */
  attempt?: Attempt | undefined;
};

const CLOSED = 'Диалог закрыт.';
const CANCELLED = 'Отправка отменена.';
const MOST_FAILURES = 5;
const LONGEST_DELAY_MS = 30_000;
/** A pause may be longer by this share: those who have lost the server together don't all come back at once. */
const SPREAD = 0.2;
/** No failure puts the next attempt off for longer, unless it is for good. */
export const LONGEST_PAUSE_MS = LONGEST_DELAY_MS * (1 + SPREAD);

/**
 * The outgoing messages of one chat. Those of a lane leave one at a time, in the order in which they took their places; one
 * that failed is passed by and keeps its place. What a send does, and when it is repeated, is the owner's affair.
 */
export class MessageSendQueue {
  private readonly jobs = new Map<string, SendJob>();
  /** Who holds the lane: later messages wait for it. */
  private readonly active = new Map<SendLane, SendJob>();
  private closed = false;

  /** Holds a place, if the message has none. Those behind it wait until it is sent, moved aside or removed. */
  reserve(id: string, lane: SendLane): void {
    if (this.closed) throw new Error(CLOSED);
    if (!this.jobs.has(id)) this.jobs.set(id, { id, lane, state: 'reserved', published: false, failures: 0 });
  }

  /** Sends the message when its turn comes. Gives the attempt that waits or runs, if there is one. */
  run(id: string, lane: SendLane, work: SendWork): Promise<void> {
    if (this.closed) return Promise.reject(new Error(CLOSED));
    this.reserve(id, lane);
    const job = this.jobs.get(id)!;
    if (job.attempt) return job.attempt.result;
    const attempt = createAttempt(work);
    job.attempt = attempt;
    job.state = 'queued';
    // A published message has left the lane for good: the rest of its work waits for nobody.
    if (job.published) this.start(job, attempt);
    else this.pump();
    return attempt.result;
  }

  /** Lets others pass a message that can't be prepared now. Whether it still held a place only. */
  deferPending(id: string): boolean {
    const job = this.jobs.get(id);
    if (job?.state !== 'reserved') return false;
    job.state = 'failed';
    this.pump();
    return true;
  }

  /** Takes out a message that isn't being sent. Whether there was one. */
  cancelPending(id: string): boolean {
    const isRemoved = this.removePending(id);
    if (isRemoved) this.pump();
    return isRemoved;
  }

  /** Takes out those of the messages that aren't being sent. */
  cancelSettled(ids: Pick<ReadonlySet<string>, 'has'>): void {
    const removed = [...this.jobs.keys()].filter(id => ids.has(id) && this.removePending(id));
    if (removed.length > 0) this.pump();
  }

  /** Stops a message that is being sent. Its place is free when its work has ended. */
  abortRunning(id: string): boolean {
    const job = this.jobs.get(id);
    if (job?.state !== 'running') return false;
    job.attempt!.controller.abort();
    return true;
  }

  close(): void {
    if (this.closed) return;
    this.closed = true;
    for (const { id, attempt } of [...this.jobs.values()]) {
      attempt?.controller.abort();
      this.removePending(id, CLOSED);
    }
  }

  state(id: string): SendJobState | undefined {
    return this.jobs.get(id)?.state;
  }

  isPublished(id: string): boolean {
    return this.jobs.get(id)?.published ?? false;
  }

  /** How long to wait before the message is sent again by itself. What `random` gives counts as a number from 0 to 1. */
  retryDelay(id: string, error?: unknown, random: () => number = Math.random): number {
    const failures = this.jobs.get(id)?.failures || 1;
    const growth = Math.min(LONGEST_DELAY_MS, 2000 * 2 ** (failures - 1));
    const spread = 1 + SPREAD * within(random() || 0, 0, 1);
    return Math.round(Math.max(growth, isRefusal(error) ? 15_000 : 0) * spread);
  }

  private removePending(id: string, reason = CANCELLED): boolean {
    const job = this.jobs.get(id);
    if (!job || job.state === 'running') return false;
    this.jobs.delete(id);
    job.attempt?.reject(new Error(reason));
    return true;
  }

  /** Starts the first message of each free lane, unless that one is still being prepared. */
  private pump(): void {
    if (this.closed) return;
    for (const lane of LANES) {
      if (this.active.has(lane)) continue;
      const next = this.nextOf(lane);
      if (next?.state !== 'queued') continue;
      this.active.set(lane, next);
      this.start(next, next.attempt!);
    }
  }

  private nextOf(lane: SendLane): SendJob | undefined {
    for (const job of this.jobs.values()) {
      if (job.lane === lane && !job.published && job.state !== 'failed') return job;
    }
    return undefined;
  }

  /** The work never begins inside the caller's step. */
  private start(job: SendJob, attempt: Attempt): void {
    job.state = 'running';
    const { signal } = attempt.controller;
    const checkOpen = () => throwIfAborted(signal, CLOSED);
    Promise.resolve()
      .then(checkOpen)
      .then(() => attempt.work(signal, () => this.publish(job, signal)))
      .then(checkOpen)
      .then(
        () => {
          this.jobs.delete(job.id);
          this.leave(job);
          attempt.resolve();
        },
        error => {
          this.fail(job);
          this.leave(job);
          attempt.reject(error);
        },
      );
  }

  private publish(job: SendJob, signal: AbortSignal): void {
    if (signal.aborted || this.active.get(job.lane) !== job) return;
    job.published = true;
    this.leave(job);
  }

  private fail(job: SendJob): void {
    if (this.closed) this.jobs.delete(job.id);
    job.state = 'failed';
    job.attempt = undefined;
    job.failures = Math.min(MOST_FAILURES, job.failures + 1);
  }

  private leave(job: SendJob): void {
    if (this.active.get(job.lane) === job) this.active.delete(job.lane);
    this.pump();
  }
}

function createAttempt(work: SendWork): Attempt {
  let settle!: Pick<Attempt, 'resolve' | 'reject'>;
  const result = new Promise<void>((resolve, reject) => {
    settle = { resolve, reject };
  });
  return { work, controller: new AbortController(), result, ...settle };
}

/** The server's no to this very message; 408 and 425 are about the moment. */
function isRefusal(error: unknown): boolean {
  const status = (error as { status?: unknown } | undefined)?.status;
  return typeof status === 'number' && status >= 400 && status < 500 && status !== 408 && status !== 425;
}
