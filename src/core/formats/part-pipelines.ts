import { followSignals, raceAbort, throwIfAborted } from '@/basics/abort';
import { isIntegerWithin } from '@/basics/record-checks';
import { createSlots } from '@/basics/slots';

const CANCELLED = 'Загрузка отменена.';
/** Steps that a gate lets run at once, and uploads of one file in flight. */
const AT_ONCE = 2;

/** Keeps the first failure of a run and stops the run: no new part is begun, and those under way see its signal. */
export type FailRun = (error: unknown) => void;
/** Runs a step when one of the few places for such steps is free. */
export type ProcessStep = <Result>(step: () => Promise<Result>) => Promise<Result>;

/**
 * Works through the indexes 0 to `count` - 1 in order, a few at once, and one by one up to `threshold` of them.
 * It fails with the first failure, or with an abort when `signal` fired, and always after all that was begun has settled.
 */
export async function runMediaParts(
  count: number,
  signal: AbortSignal | undefined,
  task: (index: number, runSignal: AbortSignal, fail: FailRun) => Promise<void>,
  threshold: number,
  maxWorkers = 2,
): Promise<void> {
  const { controller: run, close } = followSignals(signal);

  let failure: { error: unknown } | undefined;
  const fail: FailRun = error => {
    failure ??= { error };
    run.abort();
  };
  let next = 0;
  const work = async () => {
    while (next < count && !run.signal.aborted) {
      try {
        await task(next++, run.signal, fail);
      } catch (error) {
        fail(error);
      }
    }
  };
  await Promise.all(Array.from({ length: count <= threshold ? 1 : Math.min(count, maxWorkers) }, work));
  close();
  if (failure) throw failure.error;
  throwIfAborted(signal, CANCELLED);
}

export function readMediaParts(
  count: number,
  signal: AbortSignal | undefined,
  task: (index: number, runSignal: AbortSignal, fail: FailRun) => Promise<void>,
): Promise<void> {
  return runMediaParts(count, signal, task, 2);
}

export async function uploadMediaParts(
  count: number,
  signal: AbortSignal | undefined,
  task: (index: number, runSignal: AbortSignal, fail: FailRun) => Promise<void>,
): Promise<void> {
  if (!isIntegerWithin(count, 0, 4096)) throw new Error('Неверное число фрагментов файла.');
  await runMediaParts(count, signal, task, 1);
}

/** Reads parts two by two. What a group does through `process` shares two places with all groups of this call. */
export async function readMediaPartGroups(
  count: number,
  signal: AbortSignal | undefined,
  groupTask: (parts: number[], runSignal: AbortSignal, process: ProcessStep, fail: FailRun) => Promise<void>,
): Promise<void> {
  if (!isIntegerWithin(count, 1, 400)) throw new Error('Неверное число фрагментов.');
  let gate: ProcessStep | undefined;
  const readGroup = (group: number, runSignal: AbortSignal, fail: FailRun) => {
    gate ??= createGate(runSignal, fail);
    const first = 2 * group;
    return groupTask(first + 1 < count ? [first, first + 1] : [first], runSignal, gate, fail);
  };
  await runMediaParts(Math.ceil(count / 2), signal, readGroup, 1);
}

/**
 * Prepares the items and uploads them in batches: two items first, so that the upload begins early, then `batchSize` each.
 * `join` lets the preparations of a pair wait for each other. It may be called once, and by either both or none.
 * `fast` prepares one batch ahead while two are on their way.
 */
export async function writeMediaPartBatches<Item, Prepared>(
  items: readonly Item[],
  signal: AbortSignal | undefined,
  prepare: (item: Item, runSignal: AbortSignal, join: () => Promise<void>) => Promise<Prepared>,
  upload: (prepared: Prepared[], runSignal: AbortSignal) => Promise<void>,
  fast = false,
  batchSize: 2 | 4 = 2,
): Promise<void> {
  const uploads = new Set<Promise<void>>();
  let gate: ProcessStep | undefined;

  const writeBatch = async (batch: number, runSignal: AbortSignal, fail: FailRun) => {
    gate ??= createGate(runSignal, fail);
    const inBatch = items.slice(batch === 0 ? 0 : 2 + (batch - 1) * batchSize, 2 + batch * batchSize);
    const prepared: Prepared[] = [];
    for (let at = 0; at < inBatch.length; at += 2) {
      prepared.push(...(await preparePair(inBatch.slice(at, at + 2), runSignal, gate, prepare)));
    }
    throwIfAborted(runSignal, CANCELLED);
    while (uploads.size >= AT_ONCE) await Promise.race(uploads);
    throwIfAborted(runSignal, CANCELLED);
    const sent = upload(prepared, runSignal);
    const settled = sent.catch(fail);
    uploads.add(settled);
    await settled;
    uploads.delete(settled);
  };
  const batches = items.length === 0 ? 0 : 1 + Math.ceil(Math.max(0, items.length - 2) / batchSize);
  await runMediaParts(batches, signal, writeBatch, 1, fast ? 3 : 2);
}

function preparePair<Item, Prepared>(
  pair: readonly Item[],
  runSignal: AbortSignal,
  gate: ProcessStep,
  prepare: (item: Item, runSignal: AbortSignal, join: () => Promise<void>) => Promise<Prepared>,
): Promise<Prepared[]> {
  let missing = pair.length;
  let meet = () => {};
  const met = new Promise<void>(resolve => {
    meet = resolve;
  });
  return allSettledOrFirstFailure(
    pair.map(item => {
      let hasJoined = false;
      const join = async () => {
        if (hasJoined) throw new Error('MEDIA_PREPARATION_ALREADY_JOINED');
        hasJoined = true;
        missing--;
        if (missing === 0) meet();
        await raceAbort(met, runSignal, CANCELLED);
      };
      return gate(() => prepare(item, runSignal, join));
    }),
  );
}

/** Lets two steps run at once; the others wait in the order in which they came, or until the run stops. */
function createGate(runSignal: AbortSignal, fail: FailRun): ProcessStep {
  const takeSlot = createSlots(AT_ONCE);
  return async step => {
    const leave = await takeSlot(runSignal, CANCELLED);
    try {
      throwIfAborted(runSignal, CANCELLED);
      return await step();
    } catch (error) {
      fail(error);
      throw error;
    } finally {
      leave();
    }
  };
}

/** Waits for all, and fails with the first failure in their order. */
export async function allSettledOrFirstFailure<Result>(work: readonly Promise<Result>[]): Promise<Result[]> {
  const ended = await Promise.allSettled(work);
  return ended.map(end => {
    if (end.status === 'rejected') throw end.reason;
    return end.value;
  });
}

/** How parts are got whose sender may still be uploading them. */
export type AvailablePartHandlers<Value, Opened> = {
  signal: AbortSignal;
  /** Fails when the receive may not go on: the chat was closed, the message deleted. */
  current(): Promise<void>;
  fail: FailRun;
  process: ProcessStep;
  /** Waits until some of the parts can be fetched, and names those. Without it all can be. */
  available?(parts: readonly number[]): Promise<readonly number[]>;
  /** Learns anew what is there, after a part turned out to be missing. */
  refresh?(): Promise<void>;
  /** Whether the failure says: not uploaded yet. */
  pending(error: unknown): boolean;
  many(parts: readonly number[]): Promise<readonly { part: number; value: Value }[]>;
  one(part: number): Promise<Value>;
  /** Whether several parts may be fetched in one request. `disable` ends that for the rest of the file. */
  enabled(): boolean;
  disable(): void;
  /** Whether the failure says that the server doesn't fetch several parts in one request. */
  unsupported(error: unknown): boolean;
  open(part: number, value: Value): Promise<Opened>;
  accept(part: number, opened: Opened): Promise<void>;
};

/** Receives one or two parts of a file, each as soon as it is there. It gives up only on a failure or an abort. */
export async function receiveAvailableMediaParts<Value, Opened>(
  parts: readonly number[],
  handlers: AvailablePartHandlers<Value, Opened>,
): Promise<void> {
  if (
    !Array.isArray(parts) ||
    parts.length < 1 ||
    parts.length > 2 ||
    new Set(parts).size < parts.length ||
    !parts.every(part => isIntegerWithin(part, 0, 399))
  ) {
    throw new Error('Неверные фрагменты файла.');
  }

  const check = async () => {
    throwIfAborted(handlers.signal, CANCELLED);
    await handlers.current();
    throwIfAborted(handlers.signal, CANCELLED);
  };
  const branch = async (work: () => Promise<void>) => {
    try {
      await work();
    } catch (error) {
      handlers.fail(error);
      throw error;
    }
  };
  const together = (work: (() => Promise<void>)[]) => allSettledOrFirstFailure(work.map(branch));

  const receive = async (wanted: readonly number[]): Promise<void> => {
    await check();
    const there = handlers.available ? await handlers.available(wanted) : wanted;
    await check();
    const isSound =
      there.length > 0 && new Set(there).size === there.length && there.every(part => wanted.includes(part));
    if (!isSound) throw new Error('Неверные доступные фрагменты.');
    const rest = wanted.filter(part => !there.includes(part));
    const work = [() => fetch(wanted.filter(part => there.includes(part)))];
    if (rest.length > 0) work.push(() => receive(rest));
    await together(work);
  };

  const fetch = async (wanted: readonly number[]): Promise<void> => {
    await check();
    if (wanted.length > 1 && handlers.enabled()) {
      let got: readonly { part: number; value: Value }[];
      try {
        got = await handlers.many(wanted);
      } catch (error) {
        if (handlers.unsupported(error)) {
          handlers.disable();
          return fetch(wanted);
        }
        if (!handlers.refresh || !handlers.pending(error)) throw error;
        await handlers.refresh();
        return receive(wanted);
      }
      await check();
      if (got.length !== wanted.length || got.some(({ part }, at) => part !== wanted[at])) {
        throw new Error('Фрагменты относятся к другому файлу.');
      }
      await together(
        got.map(
          ({ part, value }) =>
            () =>
              deliver(part, value),
        ),
      );
      return;
    }
    await together(wanted.map(part => async () => deliver(part, await fetchOne(part))));
  };

  const fetchOne = async (part: number): Promise<Value> => {
    for (;;) {
      await check();
      await handlers.available?.([part]);
      await check();
      try {
        return await handlers.one(part);
      } catch (error) {
        if (!handlers.refresh || !handlers.pending(error)) throw error;
        await handlers.refresh();
      }
    }
  };

  const deliver = async (part: number, value: Value) => {
    await check();
    const opened = await handlers.process(async () => {
      await check();
      const clear = await handlers.open(part, value);
      await check();
      return clear;
    });
    await check();
    await handlers.accept(part, opened);
  };

  await branch(() => receive(parts));
}
