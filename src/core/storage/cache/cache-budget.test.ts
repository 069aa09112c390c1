/*
 * Exercises the account of temporary files against a simulated disk: a map of keys to sizes, a
 * clock moved by hand and deletions that end a moment later. The helpers reserve, write and
 * commit, and the tests compare what was deleted, and in which order, with what the budget still
 * counts. Of the 120 bytes, 20 are set aside for decoded stories, so media and cipher files share
 * 100, the number behind most sizes below. Each test makes its own disk, so no state passes
 * between them.
 */
import { expect, test } from 'vitest';
import { TemporaryCacheBudget, type TemporaryCacheKind, type TemporaryCacheRequest } from './cache-budget';

/** A disk whose deletions take a moment, under a budget of 100 bytes and 20 more for decoded stories. */
function createDisk() {
  const clock = { now: 1000 };
  const stuck = new Set<string>();
  // What is on the disk, kept apart from the budget's own account so that the two can be compared.
  const held = new Map<string, number>();
  const deleted: string[] = [];
  const budget = new TemporaryCacheBudget(120, 20, () => clock.now);
  const file = (key: string, bytes: number, changes: Partial<TemporaryCacheRequest> = {}): TemporaryCacheRequest => {
    const remove = async () => {
      // Lets other callers run while a deletion is under way.
      await Promise.resolve();
      if (stuck.has(key)) throw new Error(`${key} is stuck`);
      if (held.delete(key)) deleted.push(key);
    };
    return { key, bytes, kind: 'media', expires: clock.now + 1000, remove, ...changes };
  };
  const write = async (key: string, bytes: number, changes?: Partial<TemporaryCacheRequest>) => {
    const reservation = await budget.reserve(file(key, bytes, changes));
    if (!reservation) return undefined;
    held.set(key, bytes);
    // This ends the writing, not the writer's lease: until the caller releases it, the file can't
    // be deleted to make room.
    reservation.commit(bytes);
    return reservation;
  };
  /** Writes a file and leaves it to the budget. */
  const leave = async (key: string, bytes: number, changes?: Partial<TemporaryCacheRequest>) => {
    (await write(key, bytes, changes))?.release();
  };
  return { clock, stuck, held, deleted, budget, file, write, leave };
}

test('room is made from the least recently used files, and only as much as is needed', async () => {
  const disk = createDisk();
  for (const key of ['a', 'b', 'c', 'd']) await disk.leave(key, 25);
  disk.budget.touch('a');
  const unpin = disk.budget.pin('b');
  // 100 bytes are taken. Without `c` the sum would be 75 + 40 = 115, without `d` as well 90, so
  // deleting stops there.
  await disk.leave('e', 40);
  expect(disk.deleted).toEqual(['c', 'd']);
  unpin();
  // A pin gives its lease back once, however often it is ended.
  unpin();
  // 90 + 35 is 25 too many. `a` was touched before `b` was pinned, so it is the older one and goes
  // alone.
  await disk.leave('f', 35);
  expect(disk.deleted).toEqual(['c', 'd', 'a']);
});

test('a file that is taken into use while another is deleted stays', async () => {
  const disk = createDisk();
  // `b` is pinned only after both were chosen for deletion, so idleness has to be checked again
  // before each one.
  await disk.leave('a', 50, { remove: () => void disk.budget.pin('b') });
  await disk.leave('b', 50);
  expect(await disk.budget.reserve(disk.file('c', 100))).toBeUndefined();
  expect(disk.held.has('b')).toBe(true);
});

test('what would not fit anyway deletes nothing', async () => {
  const disk = createDisk();
  await disk.leave('idle', 30);
  await disk.leave('kept', 30, { preserveUntilExpiry: true });
  const written = await disk.write('written', 30);
  expect(await disk.budget.writableBytes('media')).toBe(40);
  // Only `idle` could go, and 60 + 41 is still one byte too many. So it isn't deleted in vain.
  expect(await disk.budget.reserve(disk.file('new', 41))).toBeUndefined();
  expect(await disk.budget.reserve(disk.file('huge', 101))).toBeUndefined();
  expect(disk.deleted).toEqual([]);
  written!.release();
  // The released file may go too now, which leaves 30 + 41.
  expect(await disk.budget.reserve(disk.file('new', 41))).toBeDefined();
});

test('decoded stories have their own share', async () => {
  const disk = createDisk();
  await disk.leave('media', 100);
  await disk.leave('story', 20, { kind: 'story-decoded' });
  await disk.leave('next', 1, { kind: 'story-decoded' });
  expect(disk.deleted).toEqual(['story']);
  expect(disk.budget.usage()).toEqual({ bytes: 101, decodedBytes: 1, limitBytes: 120 });
});

test('a file is written anew in its own place, unless somebody holds it', async () => {
  const disk = createDisk();
  await disk.leave('a', 60);
  // Only the growth counts: 60 + 40 just fits.
  const again = await disk.write('a', 100);
  expect(disk.deleted).toEqual([]);
  expect(await disk.budget.reserve(disk.file('a', 1))).toBeUndefined();
  again!.release();
  // Nobody holds it now, but a key can't change its kind, not even within the same group.
  expect(await disk.budget.reserve(disk.file('a', 1, { kind: 'story-cipher' }))).toBeUndefined();
  expect(await disk.budget.reserve(disk.file('a', 1, { expires: disk.clock.now }))).toBeUndefined();
});

test('nothing is written where an old file is still being deleted', async () => {
  const disk = createDisk();
  const old = await disk.write('a', 10);
  // Not awaited: the removal is registered before the first pause, so the reservation is dead at
  // once.
  const removal = old!.remove();
  expect(old!.alive()).toBe(false);
  expect(() => old!.commit(1)).toThrow('Временный файл больше недоступен.');
  // Waits for that removal first; otherwise the old deletion would take the new file with it.
  await disk.write('a', 20);
  await removal;
  expect(disk.held.get('a')).toBe(20);
  // The key belongs to a newer entry now, so the old handle may touch neither its file nor its
  // lease.
  await old!.remove();
  old!.release();
  expect(disk.budget.snapshot()).toMatchObject({ bytes: 20, entries: [{ key: 'a', leases: 1 }] });
});

test('a reservation is committed within its size and time, and may find its address late', async () => {
  const disk = createDisk();
  await disk.leave('taken', 1);
  const reservation = (await disk.budget.reserve(disk.file('pending', 50)))!;
  // A refused commit changes nothing, which is why the one with 30 bytes still succeeds.
  expect(() => reservation.commit(51)).toThrow('Временный файл превысил зарезервированный размер.');
  expect(() => reservation.commit(0.5)).toThrow('Invalid temporary cache size');
  expect(() => reservation.commit(50, 'taken')).toThrow('Temporary cache path already owned');
  reservation.commit(30, 'found');
  expect(disk.budget.snapshot().entries.map(({ key, bytes }) => [key, bytes])).toEqual([
    ['taken', 1],
    ['found', 30],
  ]);
  // The expiry itself is already too late: 2000 is not after 2000.
  disk.clock.now += 1000;
  expect(() => reservation.commit(30)).toThrow('Временный файл больше недоступен.');
});

test('whoever uses a file, it expires; while it is written, it does not', async () => {
  const disk = createDisk();
  await disk.leave('pinned', 10);
  disk.budget.pin('pinned');
  await disk.leave('kept', 10, { preserveUntilExpiry: true, expires: 1500 });
  await disk.budget.reserve(disk.file('writing', 10));
  // `preserveUntilExpiry` protects from making room, not from expiring. The entry being written
  // isn't counted here.
  expect(disk.budget.deadline()).toBe(1500);
  disk.clock.now = 1500;
  await disk.budget.expire();
  expect([disk.deleted, disk.budget.deadline()]).toEqual([['kept'], 2000]);
  // The clock is set back, and ahead again.
  disk.clock.now = 0;
  // The next expiry is still 2000, so nothing is due at 0, and nothing is forgotten either.
  await disk.budget.expire();
  disk.clock.now = 5000;
  await disk.budget.expire();
  expect([disk.deleted, disk.budget.deadline()]).toEqual([['kept', 'pinned'], Number.POSITIVE_INFINITY]);
});

test('a file that cannot be deleted keeps its room, and nobody else from theirs', async () => {
  const disk = createDisk();
  await disk.leave('stuck', 50);
  await disk.leave('loose', 50);
  disk.stuck.add('stuck');
  // The older file is tried first and fails. The search goes on, and `loose` gives the 50 bytes.
  expect(await disk.write('new', 50)).toBeDefined();
  expect(disk.deleted).toEqual(['loose']);
  expect(await disk.budget.reserve(disk.file('more', 1))).toBeUndefined();
  disk.clock.now = 2000;
  // `new` expires at 2000 although its lease was never released. That makes the room, while
  // `stuck` fails again and stays counted.
  expect(await disk.write('newest', 50)).toBeDefined();
  expect(disk.budget.usage().bytes).toBe(100);
  disk.stuck.clear();
  disk.clock.now = 3000;
  expect(await disk.budget.trim()).toBe(2);
  expect(disk.budget.usage().bytes).toBe(0);
});

test('many writers at once never take more than there is', async () => {
  const disk = createDisk();
  let seed = 7;
  const random = (below: number) => {
    // A fixed seed gives the same numbers in each run. The product stays below 2 ** 53 and is
    // therefore exact.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const kinds: TemporaryCacheKind[] = ['media', 'story-cipher', 'story-decoded'];
  let granted = 0;
  const write = async (index: number) => {
    for (let round = 0; round < 40; round++) {
      const kind = kinds[random(3)]!;
      // The kind is part of the key, so no request is refused for a change of kind.
      const key = `${kind} ${random(12)}`;
      const reservation = await disk.budget.reserve(
        disk.file(key, 1 + random(kind === 'story-decoded' ? 20 : 60), { kind }),
      );
      if (reservation) {
        granted++;
        const { entries } = disk.budget.snapshot();
        // Fills the whole reservation before any pause, the most that this writer may put on the
        // disk.
        disk.held.set(key, entries.find(entry => entry.key === key)!.bytes);
        const onDisk = [...disk.held].reduce((sum, [, bytes]) => sum + bytes, 0);
        expect(onDisk).toBeLessThanOrEqual(120);
        await Promise.resolve();
        try {
          reservation.commit(disk.held.get(key)!);
          if (random(4) === 0) throw new Error('not needed any more');
        } catch {
          // Or the clock has jumped past the expiry.
          await reservation.remove();
        }
        reservation.release();
      }
      if (random(10) === 0) disk.clock.now += 400;
      if (random(10) === 0) await disk.budget.trim();
      // Writers pause for different lengths, so that their steps interleave.
      for (let pause = index % 5; pause > 0; pause--) await Promise.resolve();
    }
  };
  await Promise.all(Array.from({ length: 20 }, (_, index) => write(index)));
  const { bytes, entries } = disk.budget.snapshot();
  // Without enough successful writers the checks above would prove little.
  expect(granted).toBeGreaterThan(100);
  expect(new Map(entries.map(entry => [entry.key, entry.bytes]))).toEqual(disk.held);
  // One sum is kept up with each change, the other is added up from the entries. They part if a
  // change is missed or counted twice.
  expect(disk.budget.usage().bytes).toBe(bytes);
  expect(entries.every(({ leases, writing }) => leases === 0 && !writing)).toBe(true);
});
