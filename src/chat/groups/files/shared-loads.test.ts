import { expect, test } from 'vitest';
import { CancellableMediaLoads } from './shared-loads';

test('readers share a load, which ends when the last of them gives up', async () => {
  const loads = new CancellableMediaLoads();
  const begun: { signal: AbortSignal; finish: (bytes: string) => void }[] = [];
  const load = (signal: AbortSignal) => new Promise<string>(finish => begun.push({ signal, finish }));
  const read = async (readers: readonly AbortController[]) => {
    const results = readers.map(({ signal }) => loads.run('a', load, signal));
    // What some of them wait for must not fail unheard.
    for (const result of results) result.catch(() => {});
    await Promise.resolve();
    return results;
  };
  const readers = [new AbortController(), new AbortController()];
  const [leaving, staying] = await read(readers);
  readers[0]!.abort();
  await expect(leaving).rejects.toMatchObject({ name: 'AbortError' });
  begun[0]!.finish('bytes');
  expect(await staying).toBe('bytes');

  const impatient = [new AbortController(), new AbortController()];
  const given = await read(impatient);
  for (const reader of impatient) reader.abort();
  await Promise.allSettled(given);
  expect(begun.map(({ signal }) => signal.aborted)).toEqual([true, true]);
  await read([new AbortController()]);
  expect(begun).toHaveLength(3);
});
