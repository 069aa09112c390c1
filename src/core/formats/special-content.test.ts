/*
 * Pins down the limits of statuses and profile covers: which times a parser accepts, how covers
 * are ordered, which packet may carry which special part, and when a status counts as over. The
 * parsers get `now` handed in, while the last test sets both the device's clock and the server's
 * time, as `hasStoryEnded` reads them itself.
 */
import { expect, test, vi } from 'vitest';
import { hearServerTime } from '@/basics/shared-time';
import {
  compareProfileCovers,
  hasStoryEnded,
  parseProfileCover,
  parseStatusStory,
  STATUS_STORY_DURATION_MS,
  validateSpecialContent,
} from './special-content';

const id = 'ab'.repeat(16);
const now = 1_700_000_000_000;

test('a marker may come a little from the future, and from any past', () => {
  const status = (createdAt: number) => ({ id, createdAt, expiresAt: createdAt + 86_400_000 });
  const cover = (updatedAt: number) => ({ revision: id, updatedAt });
  // Both ends of the accepted range: the tolerance of 300,000 ms is still inside, and one
  // millisecond more fails below.
  for (const time of [1, now + 300_000]) {
    expect(parseStatusStory(status(time), now)).toEqual(status(time));
    // `removed: false` is accepted but left out of the result, so a cover that stands has no such
    // member.
    expect(parseProfileCover({ ...cover(time), removed: false }, now)).toEqual(cover(time));
  }
  expect(() => parseStatusStory(status(now + 300_001), now)).toThrow('Неверный статус.');
  expect(() => parseProfileCover(cover(now + 300_001), now)).toThrow('Неверная обложка профиля.');
  // With an endless `now` the same marker passes, as it must when a history is read back.
  expect(parseStatusStory(status(now + 300_001), Number.POSITIVE_INFINITY).createdAt).toBe(now + 300_001);
  expect(() => parseStatusStory({ ...status(now), expiresAt: now + 86_400_001 }, now)).toThrow('Неверный статус.');
  expect(() => parseStatusStory({ ...status(now), preview: '' }, now)).toThrow('Неверный статус.');
});

test('both sides find the same newest cover', () => {
  const cover = (updatedAt: number, digit: string) => ({ updatedAt, revision: digit.repeat(32) });
  // The time outranks the revision: `f` comes first at time 1 and `0` last at time 3. Only the two
  // covers of time 2 are ordered by their revisions.
  const order = [cover(1, 'f'), cover(2, '9'), cover(2, 'a'), cover(3, '0')];
  expect([...order].reverse().sort(compareProfileCovers)).toEqual(order);
  expect(compareProfileCovers(order[0]!, { ...order[0]! })).toBe(0);
});

/**
 * `parseStatusStory` would refuse this lifetime of 1 ms, but `validateSpecialContent` only looks
 * at whether the member is there.
 */
const statusStory = { id, createdAt: 1, expiresAt: 2 };
const profileCover = { revision: id, updatedAt: 1 };
const removal = { ...profileCover, removed: true as const };

// Options, packet type, attachment kind and the expected failure. A status with a location as a
// voice message breaks several rules, and the clash is reported first. An invitation isn't counted
// there, so it may go with a location.
test.each<[object, string, string | undefined, string | undefined]>([
  [{ statusStory }, 'attachment', 'video', undefined],
  [{ statusStory }, 'attachment', 'file', 'В статус можно добавить только фото или видео.'],
  [{ statusStory }, 'voice', undefined, 'В статус можно добавить только фото или видео.'],
  [{ statusStory, location: {} }, 'voice', undefined, 'Несовместимые данные сообщения.'],
  [{ profileCover }, 'attachment', 'image', undefined],
  [{ profileCover }, 'attachment', 'video', 'Для обложки профиля нужна фотография.'],
  [{ profileCover: removal }, 'text', undefined, undefined],
  [{ profileCover: removal }, 'attachment', 'image', 'Для обложки профиля нужна фотография.'],
  [{ togetherInvite: {} }, 'attachment', 'image', 'Неверное приглашение в конверт.'],
  [{ location: {} }, 'attachment', 'image', 'Неверные геоданные.'],
  [{ location: {}, togetherInvite: {} }, 'text', undefined, undefined],
])('%o as %s with %s', (options, type, kind, failure) => {
  const validate = () => validateSpecialContent(options, type, kind ? { kind } : undefined);
  if (failure) expect(validate).toThrow(failure);
  else expect(validate).not.toThrow();
});

test('a server whose clock is wrong ends a status an hour early at most', () => {
  // Only `Date` is faked and it stands still, so the limits below hold to the millisecond.
  vi.useFakeTimers({ now, toFake: ['Date'] });
  hearServerTime(now + 3 * STATUS_STORY_DURATION_MS, now);
  // The server claims three days more, but the smaller of its time and the device's plus 3,600,000
  // ms decides.
  expect(hasStoryEnded({ expiresAt: now + 3_600_001 })).toBe(false);
  expect(hasStoryEnded({ expiresAt: now + 3_600_000 })).toBe(true);
  // A device whose clock runs ahead learns from the server.
  hearServerTime(now - STATUS_STORY_DURATION_MS, now);
  // Now the server's time is the smaller one, a day behind the device, so the status goes on.
  expect(hasStoryEnded({ expiresAt: now })).toBe(false);
  vi.useRealTimers();
});
