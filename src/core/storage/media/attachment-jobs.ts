import { createListeners } from '@/basics/listeners';
import { isOutage } from '@/basics/outage';
import type { AttachmentKind } from '@/core/formats/attachment-limits';
import type { AttachmentAlbum } from '@/core/formats/image-album';
import { failureText } from '@/core/i18n/failure-text';

export type AttachmentProgress = { phase: string; completedBytes: number; totalBytes: number };

/** Picked media that is to be prepared and sent. */
export type AttachmentTask = {
  /** The conversation or status hub that the job belongs to, compared by identity. */
  scope: object;
  name: string;
  /** Shown in place of the name. */
  caption?: string;
  url: string;
  kind: AttachmentKind;
  album?: AttachmentAlbum | undefined;
  /** The status that the job publishes. Only such jobs show their progress. */
  story?: { id: string; createdAt: number; expiresAt: number };
  /** Gives back what the job holds. Called once, when the job leaves the queue; `isCut`: only because its scope is closed. */
  dispose(isCut?: boolean): void | Promise<void>;
  /** Makes the next run send the media as it was picked. */
  useOriginal?(): void;
  /** After `handOn` the next job runs beside the rest of this one. */
  work(signal: AbortSignal, report: (progress: AttachmentProgress) => void, handOn: () => void): Promise<void>;
};

export type AttachmentJob = AttachmentTask & {
  id: number;
  /** Stops the current run. Each retry has a new one. */
  controller: AbortController;
  running: boolean;
  /** Why the last run failed. The job then waits until it is retried or removed. */
  error?: string;
  /** It failed for want of the server. */
  isCutOff?: boolean;
  progress?: AttachmentProgress;
};

const watchers = createListeners();
let jobs: readonly AttachmentJob[] = [];
let lastId = 0;
let isPumping = false;

/** Sends one job at a time for the whole app, the oldest first. A failed one doesn't hold up those behind it. */
export function enqueueAttachmentJob(task: AttachmentTask): AttachmentJob {
  const job: AttachmentJob = { ...task, id: ++lastId, controller: new AbortController(), running: false };
  jobs = [...jobs, job];
  watchers.notify();
  void pump();
  return job;
}

/** Stops the job and takes it out. The next one starts when its work has wound down. */
export function removeAttachmentJob(job: AttachmentJob, isCut = false): void {
  if (!jobs.includes(job)) return;
  jobs = jobs.filter(each => each !== job);
  job.controller.abort();
  void release(job, isCut);
  watchers.notify();
}

export function cancelAttachmentJobs(scope: object): void {
  for (const job of pendingAttachmentJobs(scope)) removeAttachmentJob(job, true);
}

/** The job keeps its place in the queue. */
export function retryAttachmentJob(job: AttachmentJob): void {
  if (job.running) return;
  job.error = undefined;
  job.progress = undefined;
  job.controller = new AbortController();
  watchers.notify();
  void pump();
}

/** The server can be reached again: what has failed for want of it is tried anew. */
export function retryCutOffJobs(): void {
  for (const job of jobs) if (job.error && job.isCutOff) retryAttachmentJob(job);
}

/** Running, waiting and failed jobs, the oldest first. */
export function pendingAttachmentJobs(scope: object): AttachmentJob[] {
  return jobs.filter(job => job.scope === scope);
}

export function pendingAttachmentJobCount(): number {
  return jobs.length;
}

export function runningAttachmentJobCount(): number {
  return jobs.filter(job => job.running).length;
}

/** Calls `listener` after every change; gives back the function that ends it. */
export function watchAttachmentJobs(listener: () => void): () => void {
  return watchers.add(() => {
    try {
      listener();
    } catch {
      // A screen that fails to draw the queue must not stop it.
    }
  });
}

async function pump(): Promise<void> {
  if (isPumping) return;
  isPumping = true;
  for (let job = nextJob(); job; job = nextJob()) {
    const next = job;
    await new Promise<void>(handOn => void run(next, handOn).then(handOn));
  }
  isPumping = false;
}

async function run(job: AttachmentJob, handOn: () => void): Promise<void> {
  job.running = true;
  watchers.notify();
  try {
    await job.work(job.controller.signal, reporterOf(job), handOn);
    removeAttachmentJob(job);
  } catch (error) {
    if (!jobs.includes(job)) return;
    job.error = failureText(error);
    job.isCutOff = isOutage(error);
    job.running = false;
    watchers.notify();
  }
}

function nextJob(): AttachmentJob | undefined {
  return jobs.find(job => !job.running && job.error === undefined);
}

async function release(job: AttachmentJob, isCut: boolean): Promise<void> {
  try {
    await job.dispose(isCut);
  } catch {
    // A copy that can't be deleted now expires with the other temporary files.
  }
}

function reporterOf(job: AttachmentJob): (progress: AttachmentProgress) => void {
  const { controller } = job;
  return ({ phase, completedBytes, totalBytes }) => {
    const isCurrent = jobs.includes(job) && job.running && job.controller === controller && !controller.signal.aborted;
    const isSound = Number.isFinite(totalBytes) && completedBytes >= 0 && completedBytes <= totalBytes;
    if (!isCurrent || !job.story || !isSound) return;
    const before = job.progress;
    job.progress = { phase, completedBytes, totalBytes };
    const isSeen =
      before?.phase !== phase || before.totalBytes !== totalBytes || percentOf(before) !== percentOf(job.progress);
    if (isSeen) watchers.notify();
  };
}

function percentOf({ completedBytes, totalBytes }: AttachmentProgress): number {
  return Math.floor((100 * completedBytes) / (totalBytes || 1));
}
