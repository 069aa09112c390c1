/*
 * Checks what parseGroup accepts, changes and refuses in a group record. One valid group with a
 * single member is the base, and the cases spread their own parts over it, so a result can be
 * traced to those parts. The tests go from a record that comes back equal, through pictures and
 * names that are altered, to a table of damaged records with their errors.
 */
import { expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import { type Group, parseGroup } from './group-record';

const member = { publicKey: keyOf(1), name: '', role: 'admin', epoch: idOf(0), colorIndex: 0, joinedAt: 1 };
const notice = { id: idOf(1), kind: 'left', name: 'Анна', time: 0 };
const group = {
  id: idOf(1),
  title: 'Семья',
  description: '',
  revision: 1,
  createdAt: 1,
  updatedAt: 1,
  state: 'active',
  members: [member],
};
/**
 * The start of a picture that passes the checks. More base64 letters after it bring the data URL
 * to whatever length a case needs.
 */
const jpeg = 'data:image/jpeg;base64,/9j/wAALCAAQABAB';
const pngOf16 = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAABAAAAAQ';
const pngOf22000 = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAVfAAAFXw';

test('a group comes back as it was, with what this device adds', () => {
  const whole = {
    ...group,
    muted: true,
    photo: jpeg + 'A'.repeat(89_999 - jpeg.length),
    members: [{ ...member, photo: pngOf16, cover: { revision: idOf(1), updatedAt: Date.now() * 2 } }],
    pendingMembers: [{ publicKey: keyOf(2), name: 'Иван', invitedAt: 1 }],
    membershipNotices: [notice],
    secureLifecycle: { room: keyOf(3), state: 'active' },
  };
  // The group photo has 89,999 characters, the longest that passes, as 90,000 is refused below.
  // The cover dated in the future is kept too.
  expect(parseGroup(JSON.parse(JSON.stringify(whole)))).toEqual(whole);
  const huge = { ...group, members: [{ ...member, photo: pngOf22000 }] };
  // The data URL is well formed, but isModestPicture turns it down: the member stays with an empty
  // photo, where a malformed one would throw.
  expect(parseGroup(huge).members).toEqual([{ ...member, photo: '' }]);
  // A photo of the record before was checked then.
  expect(parseGroup(structuredClone(huge), huge as Group).members).toEqual(huge.members);
});

test('the names that others choose stand in one line, and read as they are written', () => {
  // A direction override and a line break, both of which shownName removes.
  const name = '\u202eareV\n';
  const pendingMembers = [{ publicKey: keyOf(2), name, invitedAt: 1 }];
  const membershipNotices = [{ ...notice, name }];
  const named = { ...group, title: name, members: [{ ...member, name }], pendingMembers, membershipNotices };
  const shown = [{ name: 'areV' }];
  expect(parseGroup(named)).toMatchObject({
    ...{ title: 'areV', members: shown, pendingMembers: shown, membershipNotices: shown },
  });
  // Without a title no later start could read it.
  expect(parseGroup(parseGroup({ ...group, title: '\u202e' })).title).toBe('…');
});

// The first check that fails decides the error. Less plain cases: two members share colorIndex 0,
// a pending person has a member's key, a group that was left still has somebody pending, and 33
// notices stand where 32 are allowed.
test.each<[string, object]>([
  ['Неверные данные общего чата.', { title: ' ' }],
  ['Неверные данные общего чата.', { description: undefined }],
  ['Неверные данные общего чата.', { createdAt: 1e308 }],
  [
    'Неверное назначение общего чата.',
    { purpose: { kind: 'together', tool: 'gift', cardId: idOf(1), creator: keyOf(1) } },
  ],
  ['Неверное фото чата.', { photo: jpeg + 'A'.repeat(90_000 - jpeg.length) }],
  ['Неверное фото чата.', { photo: 'data:image/png;base64,AA==' }],
  ['Invalid chat wallpaper.', { wallpaperRevision: -1 }],
  ['Неверная обложка профиля.', { hasCover: 1 }],
  ['Неверные участники общего чата.', { members: [member, { ...member, publicKey: keyOf(2) }] }],
  ['Неверное фото участника.', { members: [{ ...member, photo: 'data:image/gif;base64,AA==' }] }],
  ['Неверные участники общего чата.', { pendingMembers: [{ publicKey: keyOf(1), name: '', invitedAt: 1 }] }],
  [
    'Неверные участники общего чата.',
    { state: 'left', pendingMembers: [{ publicKey: keyOf(2), name: '', invitedAt: 1 }] },
  ],
  ['Неверные данные общего чата.', { membershipNotices: [notice, notice] }],
  [
    'Неверные данные общего чата.',
    { membershipNotices: Array.from({ length: 33 }, (_, at) => ({ ...notice, id: idOf(at) })) },
  ],
  ['Неверное состояние защиты общего чата.', { secureLifecycle: { room: keyOf(3), state: 'active', extra: 1 } }],
])('damaged groups are refused: %s', (failure, parts) => {
  expect(() => parseGroup({ ...group, ...parts })).toThrow(failure);
});
