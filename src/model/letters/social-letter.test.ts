/*
 * Holds the rules for a letter at its three stages: content as written, a letter or list as read
 * from storage, and two copies of one letter being merged. Most cases start from the valid fixture
 * letter and change a little, so that the message tells which rule refused it. The store saves
 * through mergeSocialLetter, so the merge cases also decide what a repeated delivery may alter
 * there.
 */
import { expect, test } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { letter } from './letters.fixture';
import {
  mailboxOpened,
  mergeSocialLetter,
  parseSocialContent,
  parseSocialLetter,
  parseSocialLetters,
  SOCIAL_LETTER_LIMIT,
  type SocialLetter,
  socialHomeNotice,
} from './social-letter';

const photo = {
  name: 'sea.jpg',
  mime: 'image/jpeg',
  bytes: 4,
  parts: 1,
  digest: 'a'.repeat(64),
  kind: 'image',
} as const;
const voice = { mime: 'audio/mp4', duration: 900, bytes: 3 } as const;
const [room, device] = ['d'.repeat(64), 'e'.repeat(32)];
const secure = { secureRoom: room, secureSender: device };
/**
 * Agrees with `photo` in bytes, parts and digest, and with `secure` in room and device, so a row
 * can break a single one of these ties.
 */
const media = {
  v: 3,
  id: '1'.repeat(32),
  room,
  senderDevice: device,
  bytes: 4,
  parts: 1,
  digest: photo.digest,
  key: 'f'.repeat(64),
} as const;
const checkpoint = { room, device, epoch: 1, policyDigest: 'b'.repeat(64) };

const WRITTEN = 'В конверте нужны название до 80 символов и текст до 4 000 символов либо вложения.';

test('a letter may be nothing but its title and a photo or a recording', () => {
  // The title is trimmed, a text of spaces becomes empty, and the unknown field `more` is dropped.
  // Without a photo or recording the same content is refused.
  const blank = { title: ' For you ', text: '  ', mode: 'support' };
  expect(parseSocialContent({ ...blank, attachment: photo, more: 1 })).toEqual({
    title: 'For you',
    text: '',
    mode: 'support',
    attachment: photo,
  });
  expect(parseSocialContent({ ...blank, voice: { ...voice, base64: 'AAAA' } }).voice?.base64).toBe('AAAA');
  expect(() => parseSocialContent(blank)).toThrow(WRITTEN);
});

// Every row is laid over a valid letter, except the first, which passes undefined itself. The
// title of 3 spaces and 78 characters shows that the limit of 80 counts the 81 characters before
// trimming. A secure attachment needs an ordinary one beside it, with the same size, and a letter
// with the same source.
test.each([
  [undefined, WRITTEN],
  [{ title: `   ${'a'.repeat(78)}` }, WRITTEN],
  [{ title: '   ' }, WRITTEN],
  [{ mode: 'alone' }, WRITTEN],
  [{ attachment: photo, voice }, WRITTEN],
  [{ attachment: { ...photo, kind: 'file' } }, 'Для набора вложений обновите «RUVI».'],
  [{ attachment: photo, bundle: [] }, 'Повреждённый набор вложений конверта.'],
  [{ secureMedia: media }, 'Повреждённое защищённое вложение.'],
  [{ attachment: photo, secureMedia: { ...media, bytes: 5 } }, 'Повреждённое защищённое вложение.'],
  [{ time: 0 }, 'Повреждённый сохранённый конверт.'],
  [{ time: Number.MAX_SAFE_INTEGER }, 'Повреждённый сохранённый конверт.'],
  [{ openedAt: null }, 'Повреждённый сохранённый конверт.'],
  [{ secureRoom: room }, 'Повреждённый источник защищённого конверта.'],
  [{ ...secure, secureFailure: 'removed', status: 'queued' }, 'Повреждён статус неотправленного конверта.'],
  [{ secureFailure: 'removed' }, 'Повреждён статус неотправленного конверта.'],
  [{ attachment: photo, secureMedia: media }, 'Защищённое вложение относится к другому конверту.'],
  [{ voice: { ...voice, bytes: 0 } }, 'Повреждённое голосовое в конверте.'],
])('a damaged letter is refused (%#)', (change, failure) => {
  expect(() => parseSocialLetter(change && { ...letter('1'), ...change })).toThrow(failure);
});

test('a stored letter keeps what belongs to it', () => {
  // `seenPending: false` is kept as it is, unlike `favorite: false` below, which is dropped.
  const kept = { favorite: true, seenPending: false, voice } as const;
  expect(parseSocialLetter({ ...letter('1', kept), more: 1 })).toEqual(letter('1', kept));
  // `senderCopyHidden` has no meaning on a letter from the peer, so it doesn't survive the
  // reading.
  const received = { ...letter('1', { from: 'peer' }), senderCopyHidden: true, favorite: false };
  expect(parseSocialLetter(received)).toEqual(letter('1', { from: 'peer' }));
});

test('a list with a letter twice, or with too many, is refused', () => {
  // The same identifier from both sides makes two letters; only the same side twice is a
  // repetition.
  expect(parseSocialLetters([letter('1'), letter('1', { from: 'peer' })])).toHaveLength(2);
  expect(() => parseSocialLetters([letter('1'), letter('1')])).toThrow('Повторяющиеся сохранённые конверты.');
  // These 501 are also repetitions, yet the message is that of a damaged store: the length is
  // checked first.
  expect(() => parseSocialLetters(Array(501).fill(letter('1')))).toThrow('Повреждённое хранилище конвертов.');
});

// Each row gives the stored marks, those of the copy, and the result. Favourites and the like are
// not taken from a copy, which is why setMailboxFavorites and recordSocialVisible put them on the
// letter directly instead of merging.
test.each<[string, Partial<SocialLetter>, Partial<SocialLetter>, Partial<SocialLetter>]>([
  ['the status rises', { status: 'pending' }, { status: 'delivered' }, { status: 'delivered' }],
  ['and never falls', { status: 'delivered' }, { status: 'queued' }, { status: 'delivered' }],
  ['the earlier opening counts', { openedAt: 9 }, { openedAt: 5 }, { openedAt: 5 }],
  [
    'the first report of the recipient stays',
    { recipientOpenedAt: 9 },
    { recipientOpenedAt: 5 },
    { recipientOpenedAt: 9 },
  ],
  ['a dismissed notice stays dismissed', { homeNoticeSeen: true }, { homeNoticeSeen: false }, { homeNoticeSeen: true }],
  ['own marks are not taken from a copy', {}, { favorite: true, senderCopyHidden: true, seenPending: true }, {}],
  [
    'an audience is added',
    secure,
    { ...secure, secureCheckpoint: checkpoint },
    { ...secure, secureCheckpoint: checkpoint },
  ],
  ['a failure is added', secure, { ...secure, secureFailure: 'closed' }, { ...secure, secureFailure: 'closed' }],
])('of two copies %s', (_, stored, copy, merged) => {
  // The letter is merged between two others, to show that it keeps its place and isn't moved to
  // the end.
  const others = [letter('2'), letter('3')] as const;
  const letters = [others[0], letter('1', stored), others[1]];
  expect(mergeSocialLetter(letters, letter('1', copy))).toEqual([others[0], letter('1', merged), others[1]]);
});

// A plain letter can't become secure afterwards, and a checkpoint can't be exchanged for another.
// Having left and having failed exclude each other in both orders, whichever was stored first.
test.each<[Partial<SocialLetter>, Partial<SocialLetter>, string]>([
  [{}, { title: 'Another' }, 'Повторный конверт содержит другие данные.'],
  [{}, secure, 'Повторный конверт содержит другие данные.'],
  [
    { ...secure, secureCheckpoint: checkpoint },
    { ...secure, secureCheckpoint: { ...checkpoint, epoch: 2 } },
    'Повторный конверт содержит другой источник защиты.',
  ],
  [
    { ...secure, status: 'queued' },
    { ...secure, secureFailure: 'closed' },
    'Доставленный конверт нельзя пометить неотправленным.',
  ],
  [
    { ...secure, secureFailure: 'closed' },
    { ...secure, status: 'queued' },
    'Доставленный конверт нельзя пометить неотправленным.',
  ],
  [
    { ...secure, secureFailure: 'closed' },
    { ...secure, secureFailure: 'removed' },
    'Статус неотправленного конверта изменился.',
  ],
])('a copy that contradicts the stored letter is refused (%#)', (stored, copy, failure) => {
  expect(() => mergeSocialLetter([letter('1', stored)], letter('1', copy))).toThrow(failure);
});

test('a full mailbox takes no new letter, but what is known of its own', () => {
  // Each letter needs an identifier of its own, or the list would hold repetitions rather than 500
  // letters.
  const full = Array.from({ length: SOCIAL_LETTER_LIMIT }, (_, index) => letter('1', { id: idOf(index) }));
  expect(() => mergeSocialLetter(full, letter('f'))).toThrow('Достигнут лимит: 500 конвертов.');
  // The limit stops only additions: a letter that is in the list already can still change its
  // status.
  expect(mergeSocialLetter(full, { ...full[7]!, status: 'queued' })[7]!.status).toBe('queued');
});

// The two booleans are whether it counts as opened and whether home tells of it. For an own
// support letter the recipient's opening counts, not `openedAt`; for one from the peer it is
// `openedAt`. A letter of mode `together` is told of here once the recipient has seen it, even
// though it was opened.
test.each<[Partial<SocialLetter>, boolean, boolean]>([
  [{ openedAt: 1 }, false, false],
  [{ recipientOpenedAt: 1 }, true, false],
  [{ from: 'peer' }, false, true],
  [{ from: 'peer', openedAt: 1, homeNoticeSeen: true }, true, false],
  [{ mode: 'together' }, false, false],
  [{ mode: 'together', openedAt: 1, recipientSeenAt: 1 }, true, true],
])('whether a letter was opened, and whether home tells of it (%#)', (state, isOpened, isTold) => {
  expect([mailboxOpened(letter('1', state)), socialHomeNotice(letter('1', state))]).toEqual([isOpened, isTold]);
});
