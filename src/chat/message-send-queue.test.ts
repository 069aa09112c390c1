/*
 * Drives MessageSendQueue with sends that the test ends by hand, to pin down its order, its states
 * and its delays. The work of a send notes its id in `started` and stays pending until `end` is
 * called, while `send` turns the outcome into a string, so that a failure can be compared like a
 * value. Work starts in a later promise step, so the tests await `settled` before they expect it
 * to have begun.
 */
import { expect, test } from 'vitest';
import { MessageSendQueue, type SendLane, type SendWork } from './message-send-queue';

/**
 * Must match the text in the queue, which doesn't export it.
 */
const CLOSED = 'Диалог закрыт.';

/** A queue whose sends end when the test says so. */
function controlledQueue() {
  const queue = new MessageSendQueue();
  const started: string[] = [];
  const sends = new Map<string, { end(failure?: Error): void; publish(): void; signal: AbortSignal }>();
  return {
    queue,
    started,
    send(id: string, lane: SendLane = 'text') {
      const work: SendWork = (signal, publish) =>
        new Promise((resolve, reject) => {
          started.push(id);
          // A repeated send replaces the entry, so `of` reaches the newest attempt of an id.
          sends.set(id, { signal, publish, end: failure => (failure ? reject(failure) : resolve()) });
        });
      const result = queue.run(id, lane, work);
      return result.then(
        () => 'sent',
        (error: Error) => error.message,
      );
    },
    of: (id: string) => sends.get(id)!,
  };
}

const settled = () => new Promise(resolve => setTimeout(resolve));

test('a lane sends in the order of the places, whoever is ready first', async () => {
  const { queue, started, send, of } = controlledQueue();
  // This place stands first in the text lane, so `second` waits although no text is being sent.
  queue.reserve('first', 'text');
  const second = send('second');
  void send('photo', 'media');
  expect(started).toEqual([]);
  await settled();
  expect(started).toEqual(['photo']);

  const first = send('first');
  await settled();
  expect(started).toEqual(['photo', 'first']);
  of('first').end();
  expect(await first).toBe('sent');
  await settled();
  expect(started).toEqual(['photo', 'first', 'second']);
  of('second').end();
  expect(await second).toBe('sent');
  // A sent message is dropped from the queue, so it has no state rather than a final one.
  expect(queue.state('second')).toBeUndefined();
});

test('a message that fails, or can not be prepared, lets the others pass and keeps its place', async () => {
  const { queue, started, send, of } = controlledQueue();
  queue.reserve('unready', 'text');
  const failing = send('failing');
  void send('next');
  void send('last');
  // `unready` becomes `failed`, which frees the lane for `failing`, the next in line.
  expect(queue.deferPending('unready')).toBe(true);
  await settled();
  of('failing').end(new Error('No network'));
  expect(await failing).toBe('No network');
  await settled();
  expect(started).toEqual(['failing', 'next']);

  // It is queued again in its old place, ahead of `last`, but still has to wait until `next` ends.
  void send('failing');
  of('next').end();
  await settled();
  expect(started).toEqual(['failing', 'next', 'failing']);
});

test('a message is sent once at a time', async () => {
  const { started, send, of } = controlledQueue();
  // The second call comes before the work has begun, the third while it runs. Both get the result
  // of the first attempt, and their own work is dropped.
  const results = [send('one'), send('one')];
  await settled();
  results.push(send('one'));
  of('one').end();
  expect(await Promise.all(results)).toEqual(['sent', 'sent', 'sent']);
  expect(started).toEqual(['one']);
});

test('a published file makes way while it uploads, and is repeated beside the others', async () => {
  const { started, send, of } = controlledQueue();
  const film = send('film', 'media');
  void send('photo', 'media');
  await settled();
  of('film').publish();
  // The second call changes nothing: the lane now belongs to `photo`, and only its holder can free
  // it.
  of('film').publish();
  await settled();
  expect(started).toEqual(['film', 'photo']);

  of('film').end(new Error('Upload broke off'));
  expect(await film).toBe('Upload broke off');
  void send('film', 'media');
  await settled();
  expect(started).toEqual(['film', 'photo', 'film']);
});

test('what waits can be taken out, what runs can only be stopped', async () => {
  const { queue, started, send, of } = controlledQueue();
  const running = send('running');
  const waiting = send('waiting');
  const deleted = send('deleted');
  await settled();
  expect(queue.cancelPending('running')).toBe(false);
  expect(queue.cancelPending('waiting')).toBe(true);
  expect(await waiting).toBe('Отправка отменена.');
  // `running` is skipped because it is being sent and `unknown` because it has no job, so only
  // `deleted` goes.
  queue.cancelSettled(new Set(['running', 'deleted', 'unknown']));
  expect(await deleted).toBe('Отправка отменена.');

  expect(queue.abortRunning('running')).toBe(true);
  expect(of('running').signal.aborted).toBe(true);
  // The work ends without an error, yet the attempt fails, because the signal is checked once more
  // afterwards.
  of('running').end();
  expect(await running).toBe(CLOSED);
  void send('after');
  await settled();
  expect(started).toEqual(['running', 'after']);
});

test('a closed queue ends everything and takes nothing more', async () => {
  const { queue, started, send, of } = controlledQueue();
  const running = send('running');
  const waiting = send('waiting');
  queue.reserve('reserved', 'media');
  await settled();
  queue.close();
  expect(await waiting).toBe(CLOSED);
  expect(of('running').signal.aborted).toBe(true);
  // The close doesn't settle a running attempt. That happens when its work ends, here with the
  // work's own error.
  of('running').end(new Error('Request was aborted'));
  expect(await running).toBe('Request was aborted');
  // The close removed `waiting` and `reserved`; `running` went when its work failed, since a
  // failure in a closed queue deletes the job.
  expect(['running', 'waiting', 'reserved'].map(id => queue.state(id))).toEqual([undefined, undefined, undefined]);
  expect(await send('late')).toBe(CLOSED);
  expect(() => queue.reserve('late', 'text')).toThrow(CLOSED);
  expect(started).toEqual(['running']);
});

test('each failure makes the next wait longer, and a refusal waits long at once', async () => {
  const { queue, send, of } = controlledQueue();
  const delays = (random: number) =>
    [undefined, 408, 429, 500].map(status => queue.retryDelay('one', { status }, () => random));
  // No recorded failure counts as one, which gives 2000. Of these statuses only 429 is a refusal
  // and raises the wait to 15 000.
  expect(delays(0)).toEqual([2000, 2000, 15_000, 2000]);
  // The highest random value adds the whole share of 0.2, so 2000 becomes 2400.
  expect(delays(1)).toEqual([2400, 2400, 18_000, 2400]);

  const growth: number[][] = [];
  for (let failure = 1; failure <= 6; failure++) {
    const attempt = send('one');
    await settled();
    of('one').end(new Error('No network'));
    await attempt;
    growth.push(delays(0));
  }
  // The wait doubles from 2000; the fifth would be 32 000 and is cut to 30 000. The count stops at
  // five, so the sixth is the same.
  expect(growth.map(([lost]) => lost)).toEqual([2000, 4000, 8000, 16_000, 30_000, 30_000]);
  // The longer wait wins: 8000 is below the 15 000 of a refusal, 16 000 is above it.
  expect(growth.map(([, , refused]) => refused)).toEqual([15_000, 15_000, 15_000, 16_000, 30_000, 30_000]);
});
