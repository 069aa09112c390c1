/*
 * Pins what stored contacts, birthdays and phone entries may hold. A broken stored list has to
 * fail with the right one of three messages. Birthdays are judged against a faked clock, which is
 * put back after each test, and are written out in two languages.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { checkContacts, formatBirthday, validBirthday, validContactPhone } from './contact-record';
import { person } from './contacts.fixture';

/**
 * `length` is that of the whole data URL, prefix included, so the row with 90_000 is one character
 * longer than the one that passes.
 */
const picture = (type: string, length: number) => `data:image/${type};base64,`.padEnd(length, 'A');
const KEY = 'Ключ собеседника должен содержать 64 шестнадцатеричных символа.';
const CONTACTS = 'Не удалось прочитать контакты. Они не были изменены.';
const DETAILS = 'Не удалось прочитать оформление контактов. Данные сохранены.';

afterEach(() => {
  vi.useRealTimers();
});

test.each([
  [{ mode: 'p2p-offline', name: 'а'.repeat(40), photo: picture('webp', 89_999), birthday: '', made: 'later' }, null],
  [{ name: 'а'.repeat(41) }, CONTACTS],
  [{ name: '  ' }, CONTACTS],
  [{ mode: 'relay' }, CONTACTS],
  [{ publicKey: 'A'.repeat(64) }, CONTACTS],
  [{ publicKey: '0'.repeat(64) }, KEY],
  [{ photo: picture('png', 90_000) }, DETAILS],
  [{ photo: picture('gif', 100) }, DETAILS],
  [{ photo: `${picture('png', 100)}"` }, DETAILS],
  [{ note: 'а'.repeat(81) }, DETAILS],
  [{ testSlot: 12 }, DETAILS],
  [{ favorite: null }, DETAILS],
])('a stored contact with %o', (change, failure) => {
  // A good entry stands in front of the changed one, since a single bad entry must fail the whole
  // list. Unknown members such as `made` pass through, while `mode` is rewritten.
  const stored = [person('a'), { ...person('b'), ...change }];
  if (failure) expect(() => checkContacts(stored)).toThrow(failure);
  else expect(checkContacts(stored)).toEqual([person('a'), { ...person('b'), ...change, mode: 'vps-relay' }]);
});

test('a birthday is a day up to today, and a stored one stays readable when the clock goes back', () => {
  // Noon local time on 1 March, as months count from zero; the limit is today by the device's
  // calendar.
  vi.useFakeTimers({ now: new Date(2024, 2, 1, 12), toFake: ['Date'] });
  const days = { '': true, '2024-02-29': true, '2024-03-01': true, '1900-01-01': true };
  const others = {
    '2024-03-02': false,
    '2023-02-29': false,
    '2023-13-01': false,
    '1899-12-31': false,
    '2024-3-1': false,
  };
  for (const [day, isValid] of Object.entries({ ...days, ...others }))
    expect([day, validBirthday(day)]).toEqual([day, isValid]);

  const newborn = [person('a', { birthday: '2024-03-01' })];
  // Back to 28 February: the day can't be typed any more, yet the stored one must still load.
  vi.setSystemTime(new Date(2024, 1, 28));
  expect(validBirthday('2024-03-01')).toBe(false);
  expect(checkContacts(newborn)).toEqual(newborn);
});

test('a birthday reads like a date in the language of the interface', () => {
  applyLanguage('de');
  expect(formatBirthday('1980-05-01')).toBe('1. Mai 1980');
  applyLanguage('en');
  expect([formatBirthday('1980-05-01'), formatBirthday(''), formatBirthday('1980-05-32')]).toEqual([
    '1 May 1980',
    '',
    '',
  ]);
});

test.each([
  ['+7 (900) 123-45-67', true],
  ['', true],
  ['()-', false],
  ['900 доб. 5', false],
  ['1'.repeat(41), false],
])('the phone entry %j is valid: %s', (phone, isValid) => {
  expect(validContactPhone(phone)).toBe(isValid);
});
