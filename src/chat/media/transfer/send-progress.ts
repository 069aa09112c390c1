import { quietly } from '@/basics/quietly';
import { isIntegerWithin } from '@/basics/record-checks';
import type { ChatMessage } from '@/model/messages/message-records';

/** How far the sending of one message has come, whatever it carries. */
export type ReelSendProgress = {
  readonly phase: 'preparing' | 'uploading' | 'publishing' | 'complete' | 'failed';
  /** Bytes that the server has confirmed. */
  readonly acknowledged: number;
  /** 0 when the size isn't known. */
  readonly total: number;
  /** Whole, and 100 only when the phase is "complete". */
  readonly percent: number;
};

/** What a sender reports. After `finish` or `fail` nothing has an effect any more. */
export type ReelSendHandle = {
  /** All the bytes that are confirmed by now. */
  update(acknowledged: number): void;
  publishing(): void;
  finish(): void;
  fail(): void;
};

type Run = { readonly sequence: number; value: ReelSendProgress };
type Follower = { run?: Run | undefined; snapshot?(value: ReelSendProgress): void; changed?(): void };
type Board = { runs: Map<string, Run>; followers: Map<string, Set<Follower>>; lastSequence: number };

const MOST_RUNS = 32;
/** By chat. */
const boards = new WeakMap<object, Board>();

/** Starts anew for the message: an earlier handle of it can no longer change what is shown. */
export function beginReelSendProgress(owner: object, key: string, totalBytes: number): ReelSendHandle {
  const board = boardOf(owner);
  const { runs, followers } = board;
  const total = isIntegerWithin(totalBytes, 1) ? totalBytes : 0;
  const run: Run = {
    sequence: ++board.lastSequence,
    value: { phase: 'preparing', acknowledged: 0, total, percent: 0 },
  };
  runs.delete(key);
  runs.set(key, run);
  for (const follower of followers.get(key) ?? []) follower.run = run;
  dropOldest(board);

  let hasEnded = false;
  const publish = (change: Partial<ReelSendProgress>) => {
    const current = runs.get(key);
    if (current && current !== run) return;
    run.value = { ...run.value, ...change };
    const following = [...(followers.get(key) ?? [])].filter(follower => follower.run === run);
    for (const follower of following) void quietly(() => follower.snapshot?.(run.value));
    for (const follower of following) void quietly(() => follower.changed?.());
  };
  const end = (change: Partial<ReelSendProgress>) => {
    if (hasEnded) return;
    hasEnded = true;
    publish(change);
  };
  publish({});
  return {
    update(acknowledged) {
      if (hasEnded || !total || !isIntegerWithin(acknowledged, run.value.acknowledged, total)) return;
      publish({ phase: 'uploading', acknowledged, percent: Math.min(99, Math.floor((acknowledged * 100) / total)) });
    },
    publishing() {
      if (!hasEnded) publish({ phase: 'publishing' });
    },
    finish: () => end({ phase: 'complete', acknowledged: total, percent: 100 }),
    fail: () => end({ phase: 'failed' }),
  };
}

export function readReelSendProgress(owner: object | undefined, key: string): ReelSendProgress | undefined {
  return owner && boards.get(owner)?.runs.get(key)?.value;
}

/** Hands over each new value, and the one that is there already. Gives back the function that ends it. */
export function observeReelSendProgress(
  owner: object | undefined,
  key: string,
  snapshot: (value: ReelSendProgress) => void,
): () => void {
  return follow(owner, key, { snapshot });
}

/** Tells of each change, for those who then read the value. */
export function watchReelSendProgress(owner: object | undefined, key: string, changed: () => void): () => void {
  return follow(owner, key, { changed });
}

function boardOf(owner: object): Board {
  const held = boards.get(owner) ?? { runs: new Map(), followers: new Map(), lastSequence: 0 };
  boards.set(owner, held);
  return held;
}

/** A follower stays with its message: a retry goes on where the last attempt was shown. */
function follow(owner: object | undefined, key: string, follower: Follower): () => void {
  if (!owner) return () => {};
  const { runs, followers } = boardOf(owner);
  const others = followers.get(key) ?? new Set();
  followers.set(key, others);
  // A run that was dropped from the list may still be followed by those who came before.
  const known = [runs.get(key), ...[...others].map(({ run }) => run)].filter(run => run !== undefined);
  const newest = known.sort((one, other) => other.sequence - one.sequence)[0];
  follower.run = newest;
  others.add(follower);
  if (newest) void quietly(() => follower.snapshot?.(newest.value));
  return () => {
    follower.run = undefined;
    others.delete(follower);
    if (others.size === 0 && followers.get(key) === others) followers.delete(key);
  };
}

function dropOldest({ runs, followers }: Board): void {
  for (const oldest of runs.keys()) {
    if (runs.size <= MOST_RUNS) return;
    runs.delete(oldest);
    for (const follower of followers.get(oldest) ?? []) void quietly(() => follower.changed?.());
  }
}

/** Photos, videos and what is forwarded show how far they are. */
export function beginProgress(
  chat: object,
  message: Pick<ChatMessage, 'id' | 'forwarded' | 'attachment' | 'voice' | 'statusStory' | 'profileCover'>,
): ReelSendHandle | undefined {
  const { id, forwarded, attachment, voice, statusStory, profileCover } = message;
  const isShown = forwarded || attachment?.kind === 'image' || attachment?.kind === 'video';
  if (!isShown || statusStory || profileCover) return undefined;
  return beginReelSendProgress(chat, id, (attachment ?? voice)?.bytes ?? 0);
}
