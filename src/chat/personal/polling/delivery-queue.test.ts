/*
 * Checks the delivery queue on its own, with deliveries that the test ends by hand and a mocked
 * sender of acknowledgements. The three tests cover the order within a sender and lane, the places
 * kept for signals, and the batches, retry and limit of deferred acknowledgements.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { IncomingDeliveryQueue } from './delivery-queue';

afterEach(() => {
  vi.useRealTimers();
});

/** A delivery that ends when it is told to. */
function delivery() {
  let end = (_failure?: Error) => {};
  const work = vi.fn(
    () =>
      new Promise<void>((resolve, reject) => {
        // Set when the work starts, so ending a delivery that still waits in the queue does
        // nothing.
        end = failure => (failure ? reject(failure) : resolve());
      }),
  );
  return { work, end: (failure?: Error) => end(failure) };
}

/**
 * A timer fires after the promise callbacks that are already due, so the queue has moved on as far
 * as it can.
 */
const nextTurn = () => new Promise(resolve => setTimeout(resolve));

test('envelopes of one sender and lane go one after the other, each once, whatever becomes of the others', async () => {
  const queue = new IncomingDeliveryQueue();
  const [first, second, signal, other] = [delivery(), delivery(), delivery(), delivery()];
  const delivered = queue.enqueue('anna', '1', 'message', first.work);
  expect(queue.enqueue('anna', '1', 'message', first.work)).toBe(delivered);
  void queue.enqueue('anna', '2', 'message', second.work);
  void queue.enqueue('anna', '1', 'signal', signal.work);
  void queue.enqueue('boris', '1', 'message', other.work);
  await nextTurn();
  // Only the second waits: it shares sender and lane with the first, while the signal and the
  // other sender have an order of their own.
  expect([first, second, signal, other].map(({ work }) => work.mock.calls.length)).toEqual([1, 0, 1, 1]);

  first.end(new Error('Unreadable'));
  await delivered;
  await nextTurn();
  expect(second.work).toHaveBeenCalledOnce();
  // It waits behind the second, so closing the queue must keep it from running: the count of calls
  // below stays at one.
  void queue.enqueue('anna', '3', 'message', first.work);
  queue.close();
  second.end();
  await nextTurn();
  expect(first.work).toHaveBeenCalledOnce();
  expect(queue.enqueue('anna', '4', 'message', first.work)).toBeUndefined();
});

// 256 less an eighth, 32, gives 224. With one place the eighth rounds up to 1 and would leave 0,
// but messages get at least one, so none remains for signals.
test.each([
  [256, 224],
  [1, 1],
])('of %s places %s are for messages, the others for signals alone', (limit, messages) => {
  const queue = new IncomingDeliveryQueue(limit);
  const take = (lane: 'message' | 'signal') => {
    let taken = 0;
    // The count is the id as well: a repeated id would get the promise already held, and the loop
    // would not end.
    while (queue.enqueue('anna', String(taken), lane, delivery().work) !== undefined) taken++;
    return taken;
  };
  expect([take('message'), take('signal')]).toEqual([messages, limit - messages]);
});

test('acknowledgements that can wait are sent many at once, and again after a while when that fails', async () => {
  vi.useFakeTimers();
  const queue = new IncomingDeliveryQueue();
  const sent: number[] = [];
  const send = vi.fn(async (items: readonly unknown[]) => void sent.push(items.length));
  const wanted = new Set<string>();
  const defer = async (id: string) => {
    wanted.add(id);
    let isDeferred = false;
    await queue.enqueue('anna', id, 'signal', async () => {
      // Has to be asked while the work runs: the entry of a signal that isn't held goes when its
      // delivery ends.
      isDeferred = queue.deferSignalAck('anna', id, () => wanted.has(id));
    });
    return isDeferred;
  };
  for (let id = 0; id < 71; id++) expect(await defer(String(id))).toBe(true);
  // It was delivered, and is known until the server has heard of it.
  const again = delivery();
  await queue.enqueue('anna', '1', 'signal', again.work);
  expect(again.work).not.toHaveBeenCalled();
  wanted.delete('70');

  send.mockRejectedValueOnce(new Error('No network'));
  // The first drain fails and sets a pause of 500 ms. The clock stands still, so the second
  // returns without sending.
  await queue.drainSignalAcks(send);
  await queue.drainSignalAcks(send);
  expect(send).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(500);
  // Both calls share one run. Of 71 one is no longer wanted, and 70 go as 32, 32 and 6.
  await Promise.all([queue.drainSignalAcks(send), queue.drainSignalAcks(send)]);
  expect(sent).toEqual([32, 32, 6]);
  expect(queue.hasSignalAcks()).toBe(false);

  // Half of the 256 places may hold acknowledgements, so the 129th is refused though the queue
  // still has room.
  for (let id = 0; id < 128; id++) await defer(`more ${id}`);
  expect(await defer('too many')).toBe(false);
  queue.close();
  expect(queue.hasSignalAcks()).toBe(false);
});
