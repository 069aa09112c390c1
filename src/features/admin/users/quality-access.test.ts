/*
 * Drives the draft of dedicated clients directly, without React, against a fake client. The client
 * notes what it was sent, then throws `failure` if one is set, or else answers with every revision
 * raised by `step`. These variables are shared by all tests and set back before each one, together
 * with a new draft. A test plays another answer of the server by changing them before it saves.
 */
import { beforeEach, expect, test } from 'vitest';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { QualityAccessChange } from '@/net/api/records/quality-access';
import { AdminQualityAccessDraft } from './quality-access';
import type { AdminUser } from './user-list';

const self = 'me';
/**
 * Only the fields that the draft reads; the cast stands in for the rest of an account.
 */
const user = (publicKey: string, revision = 0, isDedicated = false) =>
  ({ publicKey, qualityRevision: revision, dedicatedClient: isDedicated }) as AdminUser;

let sent: readonly QualityAccessChange[];
let failure: Error | undefined;
/** By how much the server's revisions rise. */
let step: number;
/**
 * Made anew for each test, since a draft keeps its choices, its conflict and its lost rights.
 */
let draft: AdminQualityAccessDraft;

const client = {
  async adminSaveQualityAccess(changes: readonly QualityAccessChange[]) {
    sent = changes;
    if (failure) throw failure;
    return { version: 1, items: changes.map(change => ({ ...change, version: 1, revision: change.revision + step })) };
  },
} as unknown as ServerClient;

beforeEach(() => {
  sent = [];
  failure = undefined;
  step = 1;
  draft = new AdminQualityAccessDraft(client, self);
});

/**
 * Has to be called again after each step: the draft replaces its state object and doesn't alter
 * the old one.
 */
const state = () => draft.getSnapshot();

test('choices on several pages are saved at once, in the order in which they were made', async () => {
  draft.updateUsers([user('a'), user('b', 3, true)], true);
  draft.change('b', false);
  draft.change('a', true);
  draft.updateUsers([user('c')], true);
  draft.change('c', true);
  // This is the saved value again, so the choice is dropped. Of three accounts touched, b and a
  // remain, which makes `dirty` 2.
  draft.change('c', false);
  expect(state()).toMatchObject({ dirty: 2, conflict: false });
  expect(await draft.save()).toBe(true);
  expect(sent).toEqual([
    { publicKey: 'b', revision: 3, dedicated: false },
    { publicKey: 'a', revision: 0, dedicated: true },
  ]);
  // A list that was read before the save is older than that.
  draft.updateUsers([user('a'), user('b', 3, true)], true);
  // The save raised a to revision 1 and b to 4. The list still says 0 and 3, so the saved values
  // outlast it.
  expect([draft.value('a'), draft.value('b')]).toEqual([true, false]);
});

test('at most a hundred wait, and a place is free again once a choice was taken back', () => {
  const keys = Array.from({ length: 101 }, (_, index) => `${index}`);
  draft.updateUsers(keys.map(key => user(key)));
  for (const key of keys) draft.change(key, true);
  // The keys run from '0' to '100'. The first hundred are taken, and '100' is refused with the
  // error.
  expect(state()).toMatchObject({ dirty: 100, error: 'Сохраните первые 100 изменений, затем продолжите.' });
  // Back to the saved value: 99 are left, and '100' now fits as the hundredth.
  draft.change('0', false);
  draft.change('100', true);
  expect(state()).toMatchObject({ dirty: 100, error: '' });
});

test.each<[name: string, change: () => unknown]>([
  ['the list shows another revision', () => draft.updateUsers([user('a', 1)], true)],
  ['the server refuses an old revision', () => (failure = new ServerRequestError('changed', 409))],
  ['the server had nothing to change', () => (step = 0)],
])('nobody’s choice is overwritten unseen: %s', async (_name, change) => {
  draft.updateUsers([user('a')], true);
  draft.change('a', true);
  change();
  // In the first case the conflict is known beforehand and nothing is sent. In the other two the
  // request goes out and its outcome sets the conflict.
  expect(await draft.save()).toBe(false);
  expect(state()).toMatchObject({ conflict: true, dirty: 1, busy: false });
  draft.change('a', false);
  expect(state().dirty).toBe(1);

  const list = { self, supportLogin: '', isPaged: true, users: [user('a', 1, true)] };
  // A list read for another administrator is turned down, and the choice outlives the attempt.
  await draft.reload(async () => ({ ...list, self: 'other' }));
  expect(state()).toMatchObject({ conflict: true, dirty: 1 });
  await draft.reload(async () => list);
  expect(state()).toMatchObject({ conflict: false, dirty: 0, error: '' });
  // This comes from the new list, where the account is dedicated at revision 1; the waiting choice
  // itself is gone.
  expect(draft.value('a')).toBe(true);
});

test('without the rights everything is forgotten, and after any other failure nothing', async () => {
  draft.updateUsers([user('a')]);
  draft.change('a', true);
  failure = new DOMException('Connection to Indexed Database server lost.', 'UnknownError');
  await draft.save();
  expect(state()).toMatchObject({ authorized: true, dirty: 1, error: 'Не удалось сохранить список.' });
  failure = new ServerRequestError('no', 403);
  await draft.save();
  expect(state()).toMatchObject({ authorized: false, dirty: 0, error: 'no' });
  // The known accounts went with the choices, and an unknown key counts as not dedicated.
  expect(draft.value('a')).toBe(false);
});
