import { beforeEach, expect, test } from 'vitest';
import { keyValueStore } from '@/platform/key-value-store.memory';
import {
  assertPairWritable,
  guardPairWrite,
  loadPairState,
  type PairState,
  pairEpoch,
  pairFromStorageKey,
  pairState,
  pairStateKey,
  setPairState,
  watchPairChanges,
} from './pair-state';

const owner = 'a'.repeat(64);
const epoch = 'e'.repeat(32);
const inForce: PairState = { epoch, active: true, cleaned: true };
const REMOVED = 'Контакт удалён. Обновите список контактов. Для общения нужно новое приглашение.';

let count = 0;
let peer = '';
// Pairs stay in memory for good, so each test has a contact of its own.
beforeEach(() => {
  peer = (++count).toString(16).padStart(64, 'b');
});

test('a pair is writable only for those who know the pairing in force', async () => {
  assertPairWritable(owner, peer, undefined);
  expect(() => assertPairWritable(owner, peer, epoch)).toThrow('Обновите список контактов и повторите действие.');
  await setPairState(owner, peer, inForce);
  assertPairWritable(owner, peer, epoch);
  expect(() => assertPairWritable(owner, peer, undefined)).toThrow(REMOVED);
  expect(() => assertPairWritable(owner, peer, 'f'.repeat(32))).toThrow(REMOVED);
  for (const state of [
    { ...inForce, active: false },
    { ...inForce, cleaned: false },
  ]) {
    await setPairState(owner, peer, state);
    expect(() => assertPairWritable(owner, peer, epoch)).toThrow(REMOVED);
  }
});

test('the newest state of the server wins, whatever comes first', async () => {
  let calls = 0;
  const stop = watchPairChanges(() => calls++);
  await setPairState(owner, peer, { ...inForce, revision: 7 });
  await setPairState(owner, peer, { ...inForce, active: false, revision: 5 });
  expect(pairState(owner, peer)).toEqual({ ...inForce, revision: 7 });
  await setPairState(owner, peer, { ...inForce, active: false, revision: 7 });
  expect(pairState(owner, peer)?.active).toBe(false);
  expect(calls).toBe(3);
  stop();
});

test('a stored state counts once it is loaded', async () => {
  expect(await loadPairState(owner, peer)).toBeUndefined();
  keyValueStore.entries.set(pairStateKey(owner, peer), JSON.stringify(inForce));
  expect(pairEpoch(owner, peer)).toBeUndefined();
  expect(await loadPairState(owner, peer)).toEqual(inForce);
  expect(pairEpoch(owner, peer)).toBe(epoch);
});

test.each(['torn', 'null', '{"epoch":"e"}'])(
  'a damaged state (%s) counts as none until the server tells the present one',
  async text => {
    keyValueStore.entries.set(pairStateKey(owner, peer), text);
    expect(await loadPairState(owner, peer)).toBeUndefined();
    expect(() => assertPairWritable(owner, peer, epoch)).toThrow('Обновите список контактов и повторите действие.');
    await setPairState(owner, peer, inForce);
    expect(JSON.parse(keyValueStore.entries.get(pairStateKey(owner, peer))!)).toEqual(inForce);
  },
);

test('a write that a removal overtook is taken back', async () => {
  await setPairState(owner, peer, inForce);
  const done: string[] = [];
  const undo = async () => done.push('undone');
  expect(await guardPairWrite(owner, peer, async () => 'written', undo)).toBe('written');
  const overtaken = guardPairWrite(owner, peer, () => setPairState(owner, peer, { ...inForce, active: false }), undo);
  await expect(overtaken).rejects.toThrow(REMOVED);
  await expect(guardPairWrite(owner, peer, async () => done.push('written'), undo)).rejects.toThrow(REMOVED);
  expect(done).toEqual(['undone']);
});

test('keys tell whose data they hold', () => {
  const pair = { owner, peer };
  expect(pairFromStorageKey(`file:${owner}:${peer}:1:0`)).toEqual(pair);
  expect(pairFromStorageKey(`${owner}:${peer}:voice`)).toEqual(pair);
  expect(pairFromStorageKey(`roda.history.v1:${owner}:${peer}:vps-relay:outbox:1`)).toEqual(pair);
  expect(pairFromStorageKey(`group-file:${owner}:${peer}:1`)).toBeUndefined();
  expect(pairFromStorageKey(`file:${owner.toUpperCase()}:${peer}:1`)).toBeUndefined();
});
