import { afterEach, expect, test, vi } from 'vitest';
import { outage } from '@/basics/outage';
import {
  type AttachmentProgress,
  type AttachmentTask,
  cancelAttachmentJobs,
  enqueueAttachmentJob,
  pendingAttachmentJobCount,
  pendingAttachmentJobs,
  removeAttachmentJob,
  retryAttachmentJob,
  retryCutOffJobs,
  runningAttachmentJobCount,
  watchAttachmentJobs,
} from './attachment-jobs';

const scope = {};
const turn = () => new Promise(resolve => setTimeout(resolve, 0));

/** A job whose runs end when the test says so. */
function enqueue(name: string, changes: Partial<AttachmentTask> = {}) {
  const runs: { signal: AbortSignal; report: (progress: AttachmentProgress) => void; end: (error?: Error) => void }[] =
    [];
  const dispose = vi.fn();
  const work: AttachmentTask['work'] = (signal, report) =>
    new Promise((resolve, reject) => runs.push({ signal, report, end: error => (error ? reject(error) : resolve()) }));
  const job = enqueueAttachmentJob({ scope, name, url: '', kind: 'file', dispose, work, ...changes });
  return { job, runs, dispose };
}

afterEach(() => cancelAttachmentJobs(scope));

test('one after the other; a failed job waits for its retry without holding up the rest', async () => {
  const [a, b, c] = [enqueue('a'), enqueue('b'), enqueue('c')];
  expect([a.runs.length, b.runs.length]).toEqual([1, 0]);
  a.runs[0]!.end(new Error('no network'));
  await turn();
  expect(b.runs.length).toBe(1);
  expect(pendingAttachmentJobs(scope).map(({ name, error, running }) => [name, error, running])).toEqual([
    ['a', 'no network', false],
    ['b', undefined, true],
    ['c', undefined, false],
  ]);
  expect([pendingAttachmentJobCount(), runningAttachmentJobCount()]).toEqual([3, 1]);
  retryAttachmentJob(a.job);
  retryAttachmentJob(b.job);
  expect(b.runs[0]!.signal.aborted).toBe(false);
  b.runs[0]!.end();
  await turn();
  expect([a.runs.length, b.dispose.mock.calls.length, c.runs.length]).toEqual([2, 1, 0]);
  a.runs[1]!.end();
  await turn();
  c.runs[0]!.end();
  await turn();
  expect(pendingAttachmentJobCount()).toBe(0);
});

test('a job that has handed on its turn goes on beside the next one', async () => {
  let end = () => {};
  const work: AttachmentTask['work'] = (_signal, _report, handOn) => {
    handOn();
    return new Promise(resolve => {
      end = resolve;
    });
  };
  enqueue('a', { work });
  const { runs } = enqueue('b');
  await turn();
  expect([runs.length, runningAttachmentJobCount()]).toEqual([1, 2]);
  end();
  await turn();
  expect(pendingAttachmentJobs(scope).map(({ name }) => name)).toEqual(['b']);
  runs[0]!.end();
  await turn();
});

test('with the network comes the next try of what failed without it', async () => {
  const [a, b] = [enqueue('a'), enqueue('b')];
  a.runs[0]!.end(outage(new Error('Сервер не ответил вовремя.')));
  await turn();
  b.runs[0]!.end(new Error('Файл повреждён.'));
  await turn();
  retryCutOffJobs();
  await turn();
  expect([a.runs.length, b.runs.length]).toEqual([2, 1]);
  a.runs[1]!.end();
});

test('a removed job is stopped and given back once, and the next one waits until it has wound down', async () => {
  const [a, b] = [enqueue('a'), enqueue('b')];
  removeAttachmentJob(a.job);
  removeAttachmentJob(a.job);
  await turn();
  expect([a.runs[0]!.signal.aborted, a.dispose.mock.calls.length, b.runs.length]).toEqual([true, 1, 0]);
  a.runs[0]!.end(new Error('stopped'));
  await turn();
  expect([b.runs.length, a.job.error]).toEqual([1, undefined]);
  b.runs[0]!.end();
  await turn();
});

test('neither a broken screen nor a file that cannot be deleted stops the queue', async () => {
  const stop = watchAttachmentJobs(() => {
    throw new Error('broken screen');
  });
  const dispose = () => {
    throw new Error('locked');
  };
  enqueue('a', { dispose, work: async () => {} });
  const last = enqueue('b', { dispose: () => Promise.reject(new Error('locked')), work: async () => {} });
  await turn();
  expect(pendingAttachmentJobs(scope)).not.toContain(last.job);
  expect(pendingAttachmentJobCount()).toBe(0);
  stop();
});

test('progress is told by whole percents, and only by the current run of a status', async () => {
  const story = { id: 's', createdAt: 1, expiresAt: 2 };
  const { job, runs } = enqueue('a', { story });
  const watcher = vi.fn();
  const stop = watchAttachmentJobs(watcher);
  const report = (completedBytes: number, totalBytes = 100) =>
    runs[0]!.report({ phase: 'upload', completedBytes, totalBytes });
  report(50);
  report(50.5);
  expect([watcher.mock.calls.length, job.progress?.completedBytes]).toEqual([1, 50.5]);
  report(101);
  report(Number.NaN);
  expect(job.progress?.completedBytes).toBe(50.5);
  runs[0]!.end(new Error('failed'));
  await turn();
  retryAttachmentJob(job);
  report(60);
  expect(job.progress).toBeUndefined();
  runs[1]!.end();
  await turn();
  const plain = enqueue('b');
  plain.runs[0]!.report({ phase: 'upload', completedBytes: 1, totalBytes: 2 });
  expect(plain.job.progress).toBeUndefined();
  plain.runs[0]!.end();
  await turn();
  stop();
});
