/*
 * Pins down what the phone field shows, what servers are given and whose number can be proved by a
 * call. The formatting tests pass the text before the edit along with the new one, because a
 * deletion can only be told from the two together.
 */
import { expect, test } from 'vitest';
import { formatRegistrationPhone, normalizedRegistrationPhone, usesRegistrationCall } from './phone-number';

/** What the field shows after each key. */
function typed(keys: string): string[] {
  // Each key is added to the text shown last, so the list needs an empty start, which `slice(1)`
  // drops again.
  const shown = [''];
  for (const key of keys) shown.push(formatRegistrationPhone(shown.at(-1)! + key, shown.at(-1)));
  return shown.slice(1);
}

test('a Russian number takes its form while it is typed', () => {
  expect(typed('79991234567')).toEqual([
    '+7',
    '+7 (9',
    '+7 (99',
    '+7 (999)',
    '+7 (999) 1',
    '+7 (999) 12',
    '+7 (999) 123',
    '+7 (999) 123-4',
    '+7 (999) 123-45',
    '+7 (999) 123-45-6',
    '+7 (999) 123-45-67',
  ]);
});

// A row holds its name, the text after the edit, the text before it and the result. In the first
// one both texts have the digits 7999 and the new one is shorter, so the last digit goes too: 799
// is shown as `+7 (99`.
test.each([
  ['a deleted bracket takes its digit along', '+7 (999', '+7 (999)', '+7 (99'],
  ['a deleted digit goes alone', '+7 (999) 1', '+7 (999) 12', '+7 (999) 1'],
  ['an emptied field is empty', '', '+7', ''],
  ['a plus may stand alone', '+', '', '+'],
  ['an 8 alone says nothing yet', '8', '', '+8'],
  ['a Russian number may begin with an 8', '+89', '+8', '+7 (9'],
  ['a Russian number may begin without a country', '9161234567', '', '+7 (916) 123-45-67'],
  ['a pasted number of another country keeps it', '998901234567', '', '+998 90 123 45 67'],
  ['whoever types a plus means a country', '+998', '+99', '+998'],
  ['other countries have their own form', '4915112345678', '', '+49 1511 2345678'],
  ['too long a number loses its end', '1234567890123456789', '', formatRegistrationPhone('123456789012345')],
])('%s', (_, text, previous, shown) => {
  expect(formatRegistrationPhone(text, previous)).toBe(shown);
});

test('servers get a plus and digits, and only possible numbers', () => {
  expect(normalizedRegistrationPhone('+7 (999) 123-45-67')).toBe('+79991234567');
  // In turn: nothing at all, no plus, too few digits, an extension in words and one after a
  // semicolon.
  for (const text of ['', '89991234567', '+7 (999) 123-45', '+7 999 123-45-67 ext. 5', '+7 999 123 45 67;12']) {
    expect(() => normalizedRegistrationPhone(text)).toThrow('Введите международный номер с кодом страны.');
  }
});

// The code +7 is shared: 999 is Russian and 701 Kazakh, so the second number passes only with `KZ`
// in the list. The German number fails even with `DE` listed.
test.each([
  ['+7 (999) 123-45-67', 'ru', ['RU', 'KZ'], true],
  ['+7 (701) 123-45-67', 'ru', ['RU', 'KZ'], true],
  ['+7 (701) 123-45-67', 'ru', ['RU'], false],
  ['+49 1511 2345678', 'ru', ['RU', 'DE'], false],
  ['+7 (999) 123-45-67', 'de', ['RU'], false],
] as const)('%s can call in “%s” where %j may: %s', (phone, language, countries, isCallable) => {
  // The rows are `as const`, so their countries are readonly; the spread makes an ordinary array
  // of them.
  const policy = {
    required: true,
    emailOnlyRecovery: false,
    callVerification: { enabled: true, countries: [...countries] },
  };
  expect(usesRegistrationCall(policy, language, phone)).toBe(isCallable);
});
