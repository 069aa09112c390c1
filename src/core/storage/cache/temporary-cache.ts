import { createListeners } from '@/basics/listeners';
import { isIntegerWithin } from '@/basics/record-checks';
import { canonicalAddress } from '@/platform/file-address';
import { type FileEntry, files } from '@/platform/files';
import {
  TemporaryCacheBudget,
  type TemporaryCacheKind,
  type TemporaryCacheRequest,
  type TemporaryCacheReservation,
  type TemporaryCacheSnapshot,
} from './cache-budget';
import { temporaryFileBytes } from './file-size';

/** A timer set further ahead fires at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1;

const DAY = 86_400_000;
const RETRY_MS = 5000;
const UNREADABLE = 'Не удалось проверить временное хранилище.';

/** The folder of sealed statuses. Its files begin with the time at which they end. */
export const STORY_PARTS = 'rivu-story-cipher-v1';
const PICKED = 'rivu-picked';
/** Where a phone's clipboard, camera, recorder and pickers put their files, under names of their own. */
const DEVICE_FOLDERS = new Set(['.clipboard', 'Audio', 'Camera', 'DocumentPicker', 'ImageManipulator', 'ImagePicker']);
const STORY_PART = /^(\d{13})-[0-9a-f]{64}-[0-9a-f]{64}-[0-9a-f]{32}-\d+\.json$/;
const DECODED_STORY = 'rivu-story-';
/**
 * Statuses and letters that were being looked at, photos whose private places were being covered, and backups that were
 * being made: they go with their run.
 */
const OF_ONE_RUN = [DECODED_STORY, 'rivu-envelope-', 'rivu-clean-', 'rivu-backup-'];
const WORKING_FILE =
  /^rivu-(?:message|voice|preview|story|envelope|frame|clean|backup)-(\d{13})-[a-z0-9]+(?:\.[a-z0-9]+)?$/;

export type TemporaryCacheUsage = {
  /** Whether the files of earlier runs are counted already. */
  initialized: boolean;
  bytes: number;
  decodedBytes: number;
  limitBytes: number;
};

/*
 * The one budget for all that the app keeps for a while in the device's cache folder: 1 GiB, 64 MiB of it for decoded
 * stories. Whoever writes there reserves room first and names the file or folder "rivu-<word>-<time>-<random>", so that
 * a later run can count and delete it.
 */
const budget = new TemporaryCacheBudget();
const listeners = createListeners();
let isScanned = false;
let scan: Promise<void> | undefined;
/** What was asked for before the files of earlier runs were known. */
let postponed: (() => void)[] = [];

export function temporaryCacheUsage(): TemporaryCacheUsage {
  return { initialized: isScanned, ...budget.usage() };
}

/** Calls `listener` after the usage has changed, once for many changes; gives back the function that ends it. */
export function watchTemporaryCacheUsage(listener: () => void): () => void {
  return listeners.add(() => {
    try {
      listener();
    } catch {
      // A screen that fails to show the usage must not keep the others from it.
    }
  });
}

export async function temporaryCacheUnusedBytes(kind: TemporaryCacheKind): Promise<number> {
  await scanned();
  return budget.unusedBytes(kind);
}

/** What one writer could get if everything unused were deleted. */
export async function temporaryCacheWritableBytes(kind: TemporaryCacheKind): Promise<number> {
  await scanned();
  return budget.writableBytes(kind);
}

/** Makes room for a file or folder before it is written. Nothing when there is no room to be had. */
export async function reserveTemporaryCache(
  request: TemporaryCacheRequest,
): Promise<TemporaryCacheReservation | undefined> {
  await scanned();
  try {
    const reservation = await budget.reserve({ ...request, key: keyOf(request.key) });
    return reservation && announced(reservation);
  } finally {
    announce();
  }
}

/** Drops the entry of a file that its owner has deleted. */
export function forgetTemporaryCache(key: string): void {
  onceScanned(() => {
    budget.forget(keyOf(key));
    announce();
  });
}

export function touchTemporaryCache(key: string): void {
  onceScanned(() => budget.touch(keyOf(key)));
}

/** Keeps a file from being deleted to make room, until the returned function is called. It still expires. */
export function pinTemporaryCache(key: string): () => void {
  let isWanted = true;
  let unpin = () => {};
  onceScanned(() => {
    if (isWanted) unpin = budget.pin(keyOf(key));
  });
  return () => {
    isWanted = false;
    unpin();
  };
}

/** Deletes what has expired or is too much. Gives back the number of entries that went. */
export async function trimTemporaryCache(): Promise<number> {
  await scanned();
  try {
    return await budget.trim();
  } finally {
    announce();
  }
}

/** How much could go at once, as nothing needs it now, and what deletes just that. */
export async function spareTemporaryCache(): Promise<{ bytes: number; remove(): Promise<void> }> {
  await trimTemporaryCache();
  // What was picked or recorded in an earlier run may still have to be sent.
  const awaited = [PICKED, ...DEVICE_FOLDERS].map(name => `${keyOf(files.cache + name)}/`);
  const { bytes, remove } = budget.spare(key => awaited.some(folder => key.startsWith(folder)));
  return { bytes, remove: () => remove().finally(() => announce()) };
}

/** Deletes everything, what is in use as well: the profile that it came from is gone. */
export async function clearTemporaryCache(): Promise<void> {
  await scanned();
  // Recordings, picked photos and what other apps shared in this run are not counted before the next one.
  await adoptLeftFiles();
  await budget.expire(Number.POSITIVE_INFINITY);
  announce();
}

export async function temporaryCacheSnapshot(): Promise<TemporaryCacheSnapshot> {
  await scanned();
  return budget.snapshot();
}

/** All files under a folder; 0 when there is none. A file counts as itself. */
export async function temporaryDirectoryBytes(folder: string): Promise<number> {
  const item = await files.info(folder);
  if (!item) return 0;
  if (item.kind === 'file') return temporaryFileBytes(folder);
  const seen = new Set<string>();
  const bytesIn = async (uri: string): Promise<number> => {
    if (seen.has(uri)) throw new Error(UNREADABLE);
    seen.add(uri);
    let sum = 0;
    for (const inside of await files.list(uri)) {
      sum += inside.kind === 'folder' ? await bytesIn(inside.uri) : inside.size;
    }
    return sum;
  };
  const total = await bytesIn(item.uri);
  if (!isIntegerWithin(total, 0)) throw new Error('Не удалось определить размер временных файлов.');
  return total;
}

/** One text for one place: listings write folders with a "/" at their end, most callers without. */
function keyOf(address: string): string {
  return canonicalAddress(address).replace(/\/$/, '');
}

function announced(reservation: TemporaryCacheReservation): TemporaryCacheReservation {
  return {
    ...reservation,
    commit(bytes, key) {
      reservation.commit(bytes, key === undefined ? undefined : keyOf(key));
      announce();
    },
    async remove() {
      try {
        await reservation.remove();
      } finally {
        announce();
      }
    },
  };
}

let isAnnouncing = false;

/** Sets the expiry timer anew and tells the listeners, on the next turn: a burst of changes counts as one. */
function announce(): void {
  if (isAnnouncing) return;
  isAnnouncing = true;
  setTimeout(() => {
    isAnnouncing = false;
    arm();
    listeners.notify();
  }, 0);
}

let timer: ReturnType<typeof setTimeout> | undefined;
let armedFor = Number.POSITIVE_INFINITY;

function arm(): void {
  const deadline = budget.deadline();
  if (timer !== undefined && deadline === armedFor) return;
  clearTimeout(timer);
  timer = undefined;
  armedFor = deadline;
  if (deadline === Number.POSITIVE_INFINITY) return;
  const left = deadline - Date.now();
  // What should be gone by now couldn't be deleted: it is tried again, but not at once.
  timer = setTimeout(expire, left > 0 ? Math.min(left, LONGEST_TIMER_MS) : RETRY_MS);
}

async function expire(): Promise<void> {
  timer = undefined;
  await budget.expire();
  announce();
}

/** Counts what earlier runs left, once. After a failure the next caller tries again. */
function scanned(): Promise<void> {
  scan ??= adoptLeftFiles().then(
    async () => {
      isScanned = true;
      const tasks = postponed;
      postponed = [];
      for (const task of tasks) task();
      await budget.trim();
      announce();
    },
    () => {
      scan = undefined;
      throw new Error(UNREADABLE);
    },
  );
  return scan;
}

function onceScanned(task: () => void): void {
  if (isScanned) {
    task();
    return;
  }
  postponed.push(task);
  scanned().catch(() => {
    // The task waits for the scan that succeeds.
  });
}

async function adoptLeftFiles(): Promise<void> {
  const now = Date.now();
  const left: TemporaryCacheRequest[] = [];
  const note = ({ uri }: FileEntry, bytes: number, adopted: Adopted) =>
    left.push({ key: keyOf(uri), bytes, remove: () => files.remove(uri), ...adopted });

  for (const item of await files.list(files.cache)) {
    if (
      item.kind === 'folder' &&
      (item.name === STORY_PARTS || item.name === PICKED || DEVICE_FOLDERS.has(item.name))
    ) {
      for (const inside of await files.list(item.uri)) {
        if (inside.kind === 'folder') continue;
        if (item.name === STORY_PARTS) note(inside, inside.size, storyPart(inside.name, now));
        else if (item.name === PICKED) note(inside, inside.size, { kind: 'media', expires: now + DAY });
        else note(inside, inside.size, { kind: 'media', expires: believable(inside.modified + DAY, now) });
      }
      continue;
    }
    const created = WORKING_FILE.exec(item.name)?.[1];
    if (created === undefined) continue;
    note(item, item.kind === 'folder' ? await temporaryDirectoryBytes(item.uri) : item.size, {
      kind: item.name.startsWith(DECODED_STORY) ? 'story-decoded' : 'media',
      expires: OF_ONE_RUN.some(start => item.name.startsWith(start)) ? 0 : believable(Number(created) + DAY, now),
      preserveUntilExpiry: /-share[a-z0-9]+(?:\.[a-z0-9]+)?$/.test(item.name),
    });
  }
  // Room is made from the first on. The newest may be what somebody has just recorded in this run.
  for (const request of left.sort((one, other) => one.expires - other.expires)) budget.adopt(request);
}

type Adopted = Pick<TemporaryCacheRequest, 'kind' | 'expires' | 'preserveUntilExpiry'>;

function storyPart(name: string, now: number): Adopted {
  const expires = STORY_PART.exec(name)?.[1];
  if (expires === undefined) return { kind: 'story-cipher', expires: 0 };
  return { kind: 'story-cipher', expires: believable(Number(expires), now), preserveUntilExpiry: true };
}

/** Nothing is kept longer than a day. A later time comes from a clock that ran ahead, and would hold its room for years. */
function believable(expires: number, now: number): number {
  return expires > now + 2 * DAY ? 0 : expires;
}
