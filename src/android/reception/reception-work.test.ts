import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RECEPTION_PHASES, ReceptionWorkRegistry } from './reception-work';

const never = () => new Promise(() => {});
const fail = () => {
  throw new Error('work failed');
};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('work runs by phases, one at a time, and one that fails asks again', async () => {
  const registry = new ReceptionWorkRegistry();
  const log: string[] = [];
  const note = (name: string) => async () => {
    log.push(`${name} begins`);
    await Promise.resolve();
    log.push(`${name} ends`);
  };
  registry.register(note('message'), 'message');
  registry.register(note('first'));
  registry.register(note('second'));
  expect(await registry.runPhases(RECEPTION_PHASES)).toBe(false);
  expect(log).toEqual(['first', 'second', 'message'].flatMap(name => [`${name} begins`, `${name} ends`]));
  registry.register(fail, 'notification');
  expect(await registry.runPhases(['notification'])).toBe(true);
  expect(await registry.runPhases(['message'])).toBe(false);
});

test.each([
  ['its time is over', 'timeout', () => vi.advanceTimersByTime(8000)],
  ['somebody cancels', 'cancelled', (registry: ReceptionWorkRegistry) => registry.cancel()],
])('a scope ends without waiting for work that hangs when %s', async (_when, status, end) => {
  const registry = new ReceptionWorkRegistry();
  const later = vi.fn();
  registry.register(fail);
  registry.register(never);
  registry.register(later);
  const scope = registry.runPhasesScope(RECEPTION_PHASES);
  await vi.advanceTimersByTimeAsync(10);
  end(registry);
  expect(await scope.done).toEqual({ status, retry: false });
  expect(later).not.toHaveBeenCalled();
  expect(vi.getTimerCount()).toBe(0);
});

test('a cancel right after opening prevents all work', async () => {
  const registry = new ReceptionWorkRegistry();
  const work = vi.fn();
  registry.register(work);
  const scope = registry.runPhasesScope(RECEPTION_PHASES);
  scope.cancel();
  expect((await scope.done).status).toBe('cancelled');
  expect(work).not.toHaveBeenCalled();
});

test('work that is taken out while it runs holds nothing back, and its late wish is not heard', async () => {
  const registry = new ReceptionWorkRegistry();
  let answer = (_: string) => {};
  const takeOut = registry.register(() => new Promise<string>(resolve => (answer = resolve)));
  const next = vi.fn();
  registry.register(next);
  const run = registry.runPhases(['transport']);
  await vi.advanceTimersByTimeAsync(0);
  takeOut();
  answer('retry');
  expect(await run).toBe(false);
  expect(next).toHaveBeenCalledOnce();
});

test('a second run joins the first', async () => {
  const registry = new ReceptionWorkRegistry();
  const work = vi.fn();
  registry.register(work);
  await Promise.all([registry.run(), registry.run()]);
  expect(work).toHaveBeenCalledOnce();
  await registry.run();
  expect(work).toHaveBeenCalledTimes(2);
});
