import { expect, test } from 'vitest';
import { isAbortError } from '@/basics/abort';
import {
  type AvailablePartHandlers,
  readMediaPartGroups,
  readMediaParts,
  receiveAvailableMediaParts,
  uploadMediaParts,
  writeMediaPartBatches,
} from './part-pipelines';

/**
 * Promise callbacks that are already due run before a timer does, so after one turn every step
 * that was free to begin has begun.
 */
const turn = () => new Promise<void>(resolve => setTimeout(resolve, 0));

/** A step that notes how many ran at once. */
function busyStep() {
  // The peak is taken before the step gives way. Steps that overlap are therefore counted
  // together, and steps that follow one another never raise it above 1.
  const seen = { most: 0, running: 0 };
  const step = async () => {
    seen.most = Math.max(seen.most, ++seen.running);
    await turn();
    seen.running--;
  };
  return { seen, step };
}

// The number at once depends on the count, too: two parts are read one by one, and only the third
// brings a second place into use.
test.each([
  [readMediaParts, 2, 1],
  [readMediaParts, 3, 2],
  [uploadMediaParts, 1, 1],
  [uploadMediaParts, 9, 2],
])('%o begins %d parts in order, %d at once', async (run, count, atOnce) => {
  const { seen, step } = busyStep();
  const begun: number[] = [];
  await run(count, undefined, index => {
    begun.push(index);
    return step();
  });
  expect(begun).toEqual([...Array(count).keys()]);
  expect(seen.most).toBe(atOnce);
});

// Part 0 is still waiting when part 1 fails. The run must abort the signal, let part 0 settle and
// begin none of the other seven, and the later 'second' must not replace the error that came
// first.
test('the first failure ends a run, after what was begun has settled', async () => {
  const begun: number[] = [];
  let hasSettled = false;
  const run = readMediaParts(9, undefined, async (index, signal) => {
    begun.push(index);
    if (index === 1) throw new Error('first');
    await turn();
    hasSettled = true;
    if (signal.aborted) throw new Error('second');
  });
  await expect(run).rejects.toThrow('first');
  expect(begun).toEqual([0, 1]);
  expect(hasSettled).toBe(true);
});

test('an abort ends a run that has nothing left to do, too', async () => {
  const control = new AbortController();
  await expect(readMediaParts(1, control.signal, async () => control.abort())).rejects.toSatisfy(isAbortError);
  // The line above has already aborted `control`, so even an upload of no parts must be refused.
  // The order of these two lines matters.
  await expect(uploadMediaParts(0, control.signal, async () => {})).rejects.toThrow('Загрузка отменена.');
  await expect(uploadMediaParts(4097, undefined, async () => {})).rejects.toThrow('Неверное число фрагментов файла.');
  await expect(readMediaPartGroups(401, undefined, async () => {})).rejects.toThrow('Неверное число фрагментов.');
});

test('groups share two places for processing, and an abort empties the line', async () => {
  const { seen, step } = busyStep();
  const groups: number[][] = [];
  // Seven parts make three pairs and a single one. The limit of two holds for `process` across the
  // groups, not within each of them.
  await readMediaPartGroups(7, undefined, async (parts, _, process) => {
    groups.push(parts);
    await Promise.all(parts.map(() => process(step)));
  });
  expect(groups).toEqual([[0, 1], [2, 3], [4, 5], [6]]);
  expect(seen.most).toBe(2);

  const control = new AbortController();
  let ran = 0;
  // Four steps want two places. Both that got one count themselves before the abort; the two still
  // in line must never start, so `ran` stays at 2.
  const stopped = readMediaPartGroups(4, control.signal, async (parts, _, process) => {
    const steps = parts.map(() =>
      process(async () => {
        ran++;
        await turn();
        control.abort();
      }),
    );
    await Promise.all(steps);
  });
  await expect(stopped).rejects.toSatisfy(isAbortError);
  expect(ran).toBe(2);
});

test.each<[2 | 4, string[]]>([
  [2, ['01', '23', '45', '6']],
  [4, ['01', '2345', '6']],
])('batches of %d begin with a pair', async (size, batches) => {
  const sent: string[] = [];
  await writeMediaPartBatches(
    [...'0123456'],
    undefined,
    async item => item,
    async prepared => {
      sent.push(prepared.join(''));
    },
    false,
    size,
  );
  // Sorted, because batches may finish in another order than they began.
  expect(sent.sort()).toEqual(batches);
});

test('a pair meets before it goes on', async () => {
  const steps: string[] = [];
  // Part 1 reads a turn later than part 0. Without the meeting at `join`, 'seal 0' would come
  // before 'read 1'.
  const prepare = async (item: number, _: AbortSignal, join: () => Promise<void>) => {
    if (item % 2) await turn();
    steps.push(`read ${item}`);
    await join();
    steps.push(`seal ${item}`);
  };
  await writeMediaPartBatches([0, 1], undefined, prepare, async () => {});
  expect(steps).toEqual(['read 0', 'read 1', 'seal 0', 'seal 1']);

  // Part 0 already waits at `join` when its partner fails. The run has to end with that failure
  // instead of hanging.
  const failing = writeMediaPartBatches(
    [0, 1, 2],
    undefined,
    async (item, _, join) => {
      // Its partner waits for it in vain.
      if (item === 1) throw new Error('unreadable');
      await join();
    },
    async () => {},
  );
  await expect(failing).rejects.toThrow('unreadable');
  // One item may join only once, even if it has no partner to wait for.
  const twice = writeMediaPartBatches(
    [0],
    undefined,
    async (_, __, join) => {
      await join();
      await join();
    },
    async () => {},
  );
  await expect(twice).rejects.toThrow('MEDIA_PREPARATION_ALREADY_JOINED');
});

test('fast: a third batch is prepared while two are on their way, and waits for one of them', async () => {
  const prepared: number[] = [];
  const uploads: (() => void)[] = [];
  const written = writeMediaPartBatches(
    [0, 1, 2, 3, 4, 5],
    undefined,
    async item => prepared.push(item),
    () => new Promise<void>(resolve => uploads.push(resolve)),
    true,
  );
  await turn();
  expect([prepared.length, uploads.length]).toEqual([6, 2]);
  // The second upload ends first, which shows that the third batch takes whichever place gets free
  // and doesn't wait for the oldest.
  uploads[1]!();
  await turn();
  expect(uploads.length).toBe(3);
  // This resolves `uploads[1]` once more, which has no effect on a settled promise.
  for (const end of uploads) end();
  await written;
});

type Handlers = AvailablePartHandlers<string, string>;

/**
 * Runs one reception and gives its outcome as a text: the accepted parts, sorted as they may come
 * in any order, or the message of the error. `changes` come last and so override the handlers
 * above them.
 */
async function receive(parts: number[], changes: Partial<Handlers>) {
  const calls: string[] = [];
  const accepted: string[] = [];
  const failures: unknown[] = [];
  let isBatching = true;
  const handlers: Handlers = {
    signal: new AbortController().signal,
    current: async () => {},
    fail: error => failures.push(error),
    process: step => step(),
    pending: error => (error as Error).message === '425',
    unsupported: error => (error as Error).message === '406',
    many: async wanted => {
      calls.push(`many ${wanted}`);
      return wanted.map(part => ({ part, value: `sealed ${part}` }));
    },
    one: async part => {
      calls.push(`one ${part}`);
      return `sealed ${part}`;
    },
    enabled: () => isBatching,
    disable: () => {
      isBatching = false;
    },
    // The changed word proves that a part went through `open` before it was accepted.
    open: async (_, value) => value.replace('sealed', 'clear'),
    accept: async (part, opened) => {
      accepted.push(`${part}: ${opened}`);
    },
    ...changes,
  };
  const outcome = await receiveAvailableMediaParts(parts, handlers).then(
    () => accepted.sort().join(),
    (error: Error) => error.message,
  );
  return { outcome, calls, isBatching, isReported: failures.length > 0 };
}

const BOTH = '0: clear 0,1: clear 1';

test('both parts come in one request, and singly where the server refuses that', async () => {
  expect(await receive([0, 1], {})).toMatchObject({ outcome: BOTH, calls: ['many 0,1'] });
  const many = async () => {
    throw new Error('406');
  };
  expect(await receive([0, 1], { many })).toMatchObject({
    outcome: BOTH,
    calls: ['one 0', 'one 1'],
    isBatching: false,
  });
});

test('a part that is there is fetched while the other is waited for', async () => {
  let upload = () => {};
  const uploaded = new Promise<void>(resolve => {
    upload = resolve;
  });
  // Part 0 becomes available only once part 1 has been accepted. A receiver that waited for both
  // before fetching either would never end.
  const available = async (parts: readonly number[]) => {
    if (parts.includes(1)) return [1];
    await uploaded;
    return parts;
  };
  const accept = async (part: number) => {
    if (part === 1) upload();
  };
  expect((await receive([0, 1], { available, accept })).calls).toEqual(['one 1', 'one 0']);
});

test('a part that turns out to be missing is asked for again after a refresh', async () => {
  // Every refresh takes one off, so part 5 can be had only after two of them. Without a `refresh`
  // handler the '425' itself ends the run.
  let missing = 2;
  const refresh = async () => {
    missing--;
  };
  const one = async (part: number) => {
    if (missing > 0) throw new Error('425');
    return `sealed ${part}`;
  };
  expect((await receive([5], { refresh, one })).outcome).toBe('5: clear 5');
  missing = 1;
  expect((await receive([5], { one })).outcome).toBe('425');
});

test.each<[string, number[], Partial<Handlers>]>([
  ['Неверные фрагменты файла.', [0, 0], {}],
  ['Неверные фрагменты файла.', [400], {}],
  ['Неверные доступные фрагменты.', [0, 1], { available: async () => [2] }],
  ['Неверные доступные фрагменты.', [0, 1], { available: async () => [] }],
  [
    'Фрагменты относятся к другому файлу.',
    [0, 1],
    { many: async parts => [...parts].reverse().map(part => ({ part, value: '' })) },
  ],
  ['Загрузка отменена.', [0], { signal: AbortSignal.abort() }],
  ['closed', [0], { current: () => Promise.reject(new Error('closed')) }],
])('%s', async (failure, parts, changes) => {
  const received = await receive(parts, changes);
  // Part numbers that are wrong from the start are refused without a call to `fail`; the failures
  // of the other rows must reach it.
  expect(received).toMatchObject({ outcome: failure, isReported: failure !== 'Неверные фрагменты файла.' });
});
