import { parseJson } from '@/basics/json';
import { createListeners } from '@/basics/listeners';
import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { keyValueStore } from '@/platform/key-value-store';
import { socialLetterStorage } from './serialized-storage';

/** What the device knows of the pairing with one contact, who may have been removed and invited anew. */
export type PairState = {
  /** The server's name of this pairing. */
  epoch: string;
  active: boolean;
  /** What earlier pairings with the same contact left on the device is gone. */
  cleaned: boolean;
  /** The server counts the changes of this state; none counts as 0. */
  revision?: number;
};

const states = new Map<string, PairState>();
const listeners = createListeners();

const pairStatePrefix = (owner: string) => `roda.contact-removal.v1:${owner}:`;

export function pairStateKey(owner: string, peer: string): string {
  return `${pairStatePrefix(owner)}${peer}`;
}

/** From memory only, like the guards below: load it first. */
export function pairState(owner: string, peer: string): PairState | undefined {
  return states.get(pairStateKey(owner, peer));
}

export function pairEpoch(owner: string, peer: string): string | undefined {
  return pairState(owner, peer)?.epoch;
}

export async function loadPairState(owner: string, peer: string): Promise<PairState | undefined> {
  const key = pairStateKey(owner, peer);
  remember(key, await keyValueStore.getItem(key));
  return states.get(key);
}

/** Loads the pairings of `owner` with everybody. */
export async function loadPairStates(owner: string): Promise<void> {
  const keys = await keyValueStore.getKeys(pairStatePrefix(owner));
  for (const [key, text] of await keyValueStore.multiGet(keys)) remember(key, text);
}

function remember(key: string, text: string | null): void {
  const stored = parsePairState(text);
  if (stored) states.set(key, stored);
}

/** Stores the state unless a newer one is stored: that one then holds, in memory too. */
export async function setPairState(owner: string, peer: string, state: PairState): Promise<void> {
  const key = pairStateKey(owner, peer);
  let result = state;
  await socialLetterStorage.change(key, stored => {
    const known = parsePairState(stored);
    if (known && (known.revision ?? 0) > (state.revision ?? 0)) {
      result = known;
      return stored;
    }
    return JSON.stringify(state);
  });
  states.set(key, result);
  listeners.notify();
}

/** A damaged state counts as none: the server tells it again. */
function parsePairState(text: string | null): PairState | undefined {
  const state = parseJson(text);
  return isPairState(state) ? state : undefined;
}

function isPairState(value: unknown): value is PairState {
  if (!isRecord(value)) return false;
  const { epoch, active, cleaned, revision } = value;
  return (
    isHex(epoch, 32) &&
    typeof active === 'boolean' &&
    typeof cleaned === 'boolean' &&
    (revision === undefined || isIntegerWithin(revision, 0))
  );
}

/** Whether two people are contacts who have never been before: nothing that the device holds can be of an earlier pairing. */
export function isFirstPairing({ active, revision }: Pick<PairState, 'active' | 'revision'>): boolean {
  return active && revision === 1;
}

/** Fails when the pairing that a writer started with is no longer the one in force. */
export function assertPairWritable(owner: string, peer: string, epoch: string | undefined): void {
  const state = pairState(owner, peer);
  if (state && !(state.active && state.cleaned && state.epoch === epoch)) {
    throw new Error('Контакт удалён. Обновите список контактов. Для общения нужно новое приглашение.');
  }
  if (!state && epoch !== undefined) throw new Error('Обновите список контактов и повторите действие.');
}

/** Writes under the pairing that is in force now. When it ends during the write, `undo` takes the write back. */
export async function guardPairWrite<Result>(
  owner: string,
  peer: string,
  write: () => Promise<Result>,
  undo: () => Promise<unknown>,
): Promise<Result> {
  const epoch = pairEpoch(owner, peer);
  assertPairWritable(owner, peer, epoch);
  const result = await write();
  try {
    assertPairWritable(owner, peer, epoch);
  } catch (removed) {
    await undo();
    throw removed;
  }
  return result;
}

/** Whose data a key holds, for keys that name a contact right at their start. */
export function pairFromStorageKey(key: string): { owner: string; peer: string } | undefined {
  const match = /^(?:file:|roda\.history\.v1:)?([0-9a-f]{64}):([0-9a-f]{64}):/.exec(key);
  return match ? { owner: match[1]!, peer: match[2]! } : undefined;
}

/** Calls `listener` after every `setPairState`. */
export function watchPairChanges(listener: () => void): () => void {
  return listeners.add(listener);
}
