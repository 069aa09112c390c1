import { expect, test, vi } from 'vitest';
import { isAbortError, raceAbort } from './abort';
import { createGrownList } from './grown-list';
import { createListeners } from './listeners';
import { codePointLength, isExactRecord, isHex, isIdentifier, isIntegerWithin } from './record-checks';
import { createSerialQueue } from './serial-queue';
import { createSingleFlight } from './single-flight';

test('hostile records are told from sound ones', () => {
  const planted = JSON.parse('{"a":1,"__proto__":{"b":2}}');
  expect(isExactRecord(planted, ['a', 'b'])).toBe(false);
  expect(isExactRecord(planted, ['a'], ['b'])).toBe(false);
  expect(isExactRecord({ a: 1 }, ['a', 'toString'])).toBe(false);
  expect(isExactRecord({ a: 1, b: 2 }, ['a'], ['b', 'c'])).toBe(true);
  expect(isExactRecord([1], ['0'])).toBe(false);
  expect(isHex('ab\n', 3)).toBe(false);
  expect(isHex('AB', 2)).toBe(false);
  expect(isIdentifier('0'.repeat(32), 32)).toBe(false);
  expect(isIntegerWithin(2 ** 53, 0)).toBe(false);
  expect(isIntegerWithin('1', 0)).toBe(false);
  expect(codePointLength('👩a')).toBe(2);
});

test('a queue keeps the order of one key through failures, and lets other keys pass', async () => {
  const queue = createSerialQueue();
  const order: string[] = [];
  let release = () => {};
  const gate = new Promise<void>(resolve => {
    release = resolve;
  });
  const first = queue.run('a', async () => {
    await gate;
    order.push('a1');
    throw new Error('a1 failed');
  });
  const second = queue.run('a', () => order.push('a2'));
  await queue.run('b', () => order.push('b'));
  release();
  await expect(first).rejects.toThrow('a1 failed');
  await second;
  expect(order).toEqual(['b', 'a1', 'a2']);
});

test('a second caller shares the run under way, the next one starts anew', async () => {
  const flight = createSingleFlight<number>();
  let runs = 0;
  const start = async () => ++runs;
  expect(await Promise.all([flight('a', start), flight('a', start)])).toEqual([1, 1]);
  expect(await flight('a', start)).toBe(2);
});

test('a listener that fails spoils neither the change nor the others', () => {
  const report = vi.spyOn(Promise, 'reject').mockImplementation(() => Promise.resolve() as Promise<never>);
  const listeners = createListeners<[number]>();
  const heard: number[] = [];
  const failure = new Error('broken screen');
  listeners.add(() => {
    throw failure;
  });
  listeners.add(value => void heard.push(value));
  listeners.notify(1);
  expect(heard).toEqual([1]);
  expect(report).toHaveBeenCalledWith(failure);
  report.mockRestore();
});

test('an abort ends the wait at once and swallows the late failure', async () => {
  const control = new AbortController();
  let fail = (_: Error) => {};
  const work = new Promise<void>((_, reject) => {
    fail = reject;
  });
  const waiting = raceAbort(work, control.signal, 'stopped');
  control.abort();
  await expect(waiting).rejects.toSatisfy(isAbortError);
  fail(new Error('late'));
});

test('of a list that has grown only what is new is made, and the same stays the same', () => {
  const half = vi.fn((number: number) => (number % 2 ? undefined : number / 2));
  const grow = createGrownList(half);
  const first = grow([2, 3, 4, 6]);
  expect([first, half.mock.calls.length]).toEqual([[1, 2, 3], 4]);
  expect(grow([2, 3, 4, 6, 7])).toBe(first);
  expect(half).toHaveBeenCalledTimes(5);
  expect([grow([2, 3, 8]), grow([3]), grow([])]).toEqual([[1, 4], [], []]);

  const look = vi.fn(Reflect.get);
  const list = new Proxy<readonly number[]>([2, 4], { get: look });
  expect(grow(list)).toEqual([1, 2]);
  look.mockClear();
  expect(grow(list)).toEqual([1, 2]);
  expect(look).not.toHaveBeenCalled();
});
