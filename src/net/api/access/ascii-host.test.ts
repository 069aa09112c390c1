import { expect, test } from 'vitest';
import { asciiHost } from './ascii-host';

// Node's own `URL` knows it: the phone must name a server in the same way.
test.each([
  'rivu.test',
  'пример.рф',
  'Дом.пример.рф',
  'bücher-2.de',
  'münchen.example',
  '例え.テスト',
  'a.ёлка-и-ёж.рф',
])('the name %s travels as a browser writes it', host => {
  expect(asciiHost(host)).toBe(new URL(`https://${host}`).hostname);
});
