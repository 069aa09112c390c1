/*
 * Feeds whole files, built as bytes, to the shortcut reader and compares the address that comes
 * out. The small helpers write the same content as UTF-8, UTF-16 or a property list, and the cases
 * go from well-formed files to refused ones and to large fillings that are hard on a pattern.
 */
import { expect, test } from 'vitest';
import { isWebShortcut, legacyWebShortcut } from './web-shortcut';

const utf8 = (text: string) => new TextEncoder().encode(text);
/**
 * The units lie in the byte order of the machine, and the mark in front tells the reader which
 * that is. Only the first unit of each character is kept, so use none that needs two.
 */
const utf16 = (text: string) => new Uint8Array(Uint16Array.from(`\ufeff${text}`, sign => sign.charCodeAt(0)).buffer);
const plist = (entries: string, head = '') => `${head}<plist version="1.0"><dict>${entries}</dict>\n</plist>`;
const address = (value: string) => `<key>URL</key> <string>${value}</string>`;

const HEAD = `<?xml version="1.0" encoding="UTF-8"?>
<!-- made by hand -->
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
`;

// A row without a fourth value expects `undefined`. In "half a character" the byte 0xff, which
// UTF-8 has no use for, replaces the "p" of "https".
test.each<[string, string, Uint8Array, string?]>([
  [
    'an internet shortcut',
    'Lake.URL',
    utf8('[internetshortcut]\r\n;x\r\nurl = https://a.example/?b\r\n'),
    'https://a.example/?b',
  ],
  ['one in UTF-16', 'Lake.url', utf16('[InternetShortcut]\nURL=https://a.example/é'), 'https://a.example/%C3%A9'],
  ['an address alone', 'Lake.webloc', utf8(' https://a.example \n'), 'https://a.example/'],
  [
    'a property list',
    'Lake.webloc',
    utf8(plist(address('https://a.example/?b&amp;c&#x64;'), HEAD)),
    'https://a.example/?b&cd',
  ],
  ['two addresses', 'Lake.url', utf8('[InternetShortcut]\nURL=https://a.example\nURL=https://a.example')],
  ['another section', 'Lake.url', utf8('[Other]\nURL=https://a.example')],
  ['a login in the address', 'Lake.webloc', utf8(plist(address('https://bank.example@evil.example')))],
  ['another scheme', 'Lake.url', utf8('[InternetShortcut]\nURL=javascript:alert(1)')],
  ['an unknown entity', 'Lake.webloc', utf8(plist(address('https://a.example/&evil;')))],
  [
    'a document type of its own',
    'Lake.webloc',
    utf8(plist(address('https://a.example'), '<!DOCTYPE plist [<!ENTITY a "b">]>')),
  ],
  ['half a character', 'Lake.url', utf8('https://a.example').with(3, 0xff)],
  ['an ordinary file', 'Lake.txt', utf8('https://a.example')],
])('%s', (_, name, content, url) => {
  expect(legacyWebShortcut(content, { name, mime: '' })).toBe(url);
});

test.each([
  ['', '<!--'],
  ['', ' '],
  ['', '<key>'],
  ['', '&'],
  ['', '['],
  ['', '\n'],
  ['', 'URL='],
  ['URL=', '\t', 'a\u2028b'],
])('a file of %j, then full of %j, is read in no time', (start, piece, end = '') => {
  // The 16 bytes left free hold `start` and `end`: the longest case has 4 + 65,520 + 5 = 65,529
  // bytes. So the size limit doesn't turn the file away before the patterns have run on it.
  const content = utf8(start + piece.repeat((65_536 - 16) / piece.length) + end);
  for (const name of ['a.url', 'a.webloc']) expect(legacyWebShortcut(content, { name, mime: '' })).toBeUndefined();
});

test('types count whatever is written around them', () => {
  // Capitals and the parameters after the semicolon don't matter in a type, whereas the bare name
  // counts only as "URL" in capitals.
  expect(isWebShortcut({ name: 'x', mime: 'Text/URI-List; charset=utf-8' })).toBe(true);
  expect(isWebShortcut({ name: 'url', mime: 'application/octet-stream' })).toBe(false);
});
