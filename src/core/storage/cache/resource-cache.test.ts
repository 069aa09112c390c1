/*
 * Checks how `MediaResourceCache` shares, orders, cancels and gives up loads, with promises that
 * the tests settle by hand. `createCache` records a load when the cache really begins it and a
 * value when the cache disposes of it, so order can be read from `loads` and `disposed`. A load
 * begins some microtasks after `acquire`, so a test has to let a turn pass before it ends one.
 */
import { expect, test, vi } from 'vitest';
import { MediaResourceCache, type ResourceCacheOptions } from './resource-cache';

const scope = {};
/**
 * A timer runs after the microtasks that are already queued, and those they queue in turn. That
 * carries a load past `mayLoad` and frees its place for the next.
 */
const turn = () => new Promise(resolve => setTimeout(resolve, 0));

/** A cache whose loads end when the test says so. */
function createCache(options: ResourceCacheOptions<{ name: string; bytes: number }> = {}) {
  const disposed: string[] = [];
  // A name appears here when its load begins, not when it is asked for. A second load of the same
  // name replaces the first.
  const loads = new Map<string, { signal: AbortSignal; end(bytes: number): void; fail(): void }>();
  const cache = new MediaResourceCache<{ name: string; bytes: number }>(({ name }) => disposed.push(name), options);
  const acquire = (name: string) =>
    cache.acquire(
      scope,
      name,
      signal =>
        new Promise((resolve, reject) =>
          loads.set(name, {
            signal,
            end: bytes => resolve({ name, bytes }),
            fail: () => reject(new Error(`${name} failed`)),
          }),
        ),
    );
  const load = async (name: string, bytes = 1) => {
    const held = acquire(name);
    await turn();
    loads.get(name)!.end(bytes);
    await held.promise;
    return held;
  };
  return { cache, disposed, loads, acquire, load };
}

test('all who ask share one load, and the last who asked comes first', async () => {
  const refsChanged = vi.fn();
  const { cache, loads, acquire } = createCache({ concurrency: 1, refsChanged });
  // `a` takes the only place at once. `b` queues, `c` goes ahead of it, and the second `a` joins
  // the running load, which makes two holders.
  const [a, , , sameA] = ['a', 'b', 'c', 'a'].map(acquire);
  await turn();
  expect([[...loads.keys()], cache.peek(scope, 'a'), cache.keys(scope)]).toEqual([['a'], undefined, ['a', 'b', 'c']]);
  loads.get('a')!.end(1);
  expect(await sameA!.promise).toBe(await a!.promise);
  await turn();
  expect([...loads.keys()]).toEqual(['a', 'c']);
  a!.release();
  // A second release by the same holder must not count, or it would take away the hold of `sameA`.
  // The counts are 2 on loading, then 1.
  a!.release();
  expect(refsChanged.mock.calls.map(([, count]) => count)).toEqual([2, 1]);
});

test('what takes long lets others load, and begins with what was asked for last', async () => {
  const { cache } = createCache({ concurrency: 1 });
  const begun: string[] = [];
  const ends: (() => void)[] = [];
  const acquire = (name: string, within = scope) =>
    cache.acquire(within, name, (_signal, atLength) =>
      atLength(() => {
        begun.push(name);
        return new Promise(resolve => ends.push(() => resolve({ name, bytes: 1 })));
      }),
    );
  const first = acquire('first');
  acquire('second');
  acquire('of another chat', {});
  await turn();
  // `atLength` frees the place, so `second` starts too, but its long part waits for `first`, which
  // is in the same scope. The other chat has a scope of its own and needn't wait.
  expect(begun).toEqual(['first', 'of another chat']);
  // The user has scrolled on.
  acquire('third');
  await turn();
  ends[0]!();
  await first.promise;
  await turn();
  expect(begun.slice(2)).toEqual(['third']);
});

test('a load that nobody waits for stops, and a failed one begins anew', async () => {
  const { cache, disposed, loads, acquire } = createCache({ cancelUnused: true });
  const left = acquire('left');
  const failing = acquire('failing');
  await turn();
  left.release();
  await expect(left.promise).rejects.toThrow('Медиа больше недоступно.');
  expect(loads.get('left')!.signal.aborted).toBe(true);
  // The load ignores its signal and delivers after all. Its promise has already been rejected, so
  // the value must be disposed of instead of leaking.
  loads.get('left')!.end(1);
  loads.get('failing')!.fail();
  await expect(failing.promise).rejects.toThrow('failing failed');
  // A failed entry keeps its key until someone asks again; then `acquire` replaces it with a new
  // load.
  expect([disposed, cache.keys(scope)]).toEqual([['left'], ['failing']]);
  const again = acquire('failing');
  await turn();
  loads.get('failing')!.end(1);
  expect(await again.promise).toMatchObject({ name: 'failing' });
});

test('what is given back before loads may begin is never loaded', async () => {
  let begin = () => {};
  // Each call puts a new resolver into `begin`, so `begin` has to be called once for `passing` and
  // again for `stays`, which gets its turn after that.
  const mayLoad = () => new Promise<void>(resolve => (begin = resolve));
  const { loads, acquire } = createCache({ concurrency: 1, cancelUnused: true, mayLoad });
  const [passing, stays] = ['passing', 'stays'].map(acquire);
  passing!.release();
  begin();
  await turn();
  begin();
  await turn();
  expect([...loads.keys()]).toEqual(['stays']);
  stays!.release();
});

test('over its limits the cache gives up what nobody holds, the least recently used first', async () => {
  const { cache, disposed, load } = createCache({ maxBytes: 10, maxEntries: 3 });
  const held = await load('held', 4);
  for (const name of ['a', 'b']) (await load(name, 3)).release();
  cache.peek(scope, 'a');
  // Before `c` the cache is exactly full: 4 + 3 + 3 = 10 bytes in 3 entries. With `c` it has 11
  // bytes in 4. `peek` made `a` more recent than `b`, so `b` goes.
  (await load('c', 1)).release();
  expect(disposed).toEqual(['b']);
  const grown = (await held.promise) as { bytes: number };
  grown.bytes = 11;
  // 11 + 3 + 1 = 15 bytes. Giving up `a` and `c` still leaves 11, over the limit of 10, but `held`
  // stays until its release.
  cache.reweigh();
  expect(disposed).toEqual(['b', 'a', 'c']);
  held.release();
  expect(cache.keys(scope)).toEqual([]);
});

test('what leaves its scope is given up, whoever holds it', async () => {
  const { cache, disposed, load, acquire } = createCache();
  await load('a');
  await load('b');
  const loading = acquire('c');
  cache.retain(scope, new Set(['b']));
  await expect(loading.promise).rejects.toThrow('Медиа больше недоступно.');
  cache.discard(scope, 'b');
  cache.clear(scope);
  // `b` is listed once: after `discard` the scope is empty, and `clear` finds nothing more to
  // dispose of.
  expect(disposed).toEqual(['a', 'b']);
});
