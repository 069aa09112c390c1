import { expect, test } from 'vitest';
import { createSystemShareSnapshot } from './share-snapshot';

const OWNER = 'a'.repeat(64);
const PHOTO = 'data:image/png;base64,AAAA';
const contact = (publicKey: string, more = {}) => ({ publicKey, ...more }) as { publicKey: string };
const group = (id: string, more = {}) => ({
  ...{ id, title: id, revision: 1, state: 'active', members: [{ publicKey: OWNER, epoch: '1'.repeat(32) }] },
  ...more,
});

test('only open groups of the owner are shown, and photos that are ones', () => {
  const groups = [
    group('one', { photo: PHOTO }),
    group('tool', { purpose: 'tool' }),
    group('left', { state: 'closed' }),
    group('others', { members: [] }),
    group('huge', { title: 'ы'.repeat(36_000) }),
    group('two', { photo: 'data:image/gif;base64,AAAA' }),
  ];
  const contacts = [
    contact('b', { profilePhoto: PHOTO }),
    contact('c', { photo: '', profilePhoto: PHOTO }),
    contact('d', { photo: `${PHOTO}\n` }),
  ];
  const { groups: rows, avatars } = createSystemShareSnapshot()(OWNER, contacts, groups);
  expect(rows.map(({ id }) => id)).toEqual(['one', 'two']);
  expect(avatars.map(({ kind, id }) => `${kind} ${id}`)).toEqual(['peer b', 'group one']);
});

test('what is unchanged is the same list, for the same owner', () => {
  const snapshot = createSystemShareSnapshot();
  const groups = [group('one', { photo: PHOTO })];
  const first = snapshot(OWNER, [contact('b', { photo: PHOTO })], groups);
  const second = snapshot(OWNER, [contact('b', { photo: PHOTO })], [...groups]);
  expect([second.groups === first.groups, second.avatars === first.avatars]).toEqual([true, true]);
  const third = snapshot(OWNER, [], groups);
  expect([third.groups === first.groups, third.avatars.length]).toEqual([true, 1]);
  const other = snapshot('f'.repeat(64), [], []);
  expect(other.groups).not.toBe(snapshot(OWNER, [], []).groups);
});
