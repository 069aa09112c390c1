import { expect, test } from 'vitest';
import { openAlerts } from '@/platform/alert-dialog.memory';
import { openedLinks } from '@/platform/open-link.memory';
import { chooseWebLink } from './open-web-link';
import { safeWebUrl, standaloneWebUrl } from './safe-web-url';
import { compactWebLink, webLinks } from './web-links';

test.each<[string, string?]>([
  ['HTTPS://Rivu.Example', 'https://rivu.example/'],
  ['http://пример.рф/путь', 'http://xn--e1afmkfd.xn--p1ai/%D0%BF%D1%83%D1%82%D1%8C'],
  ['https://a.example:8443/?q=%20', 'https://a.example:8443/?q=%20'],
  ['https://anna@a.example'],
  ['https://a.example:'],
  ['https://a.example:0/'],
  ['https://a.example/%E2%80%AEgpj.exe'],
  ['https://a.example/%zz'],
  ['https://a.example/a b'],
  ['https:///a.example'],
  ['javascript://a.example/%0aalert(1)'],
  [`https://a.example/${'й'.repeat(2000)}`],
])('%s may be opened as %s', (value, url) => {
  expect(safeWebUrl(value)).toBe(url);
});

test.each<[string, string[]]>([
  ['see www.a.example.', ['www.a.example']],
  ['(a.example/x_(y))', ['a.example/x_(y)']],
  ['«a.example», b.example… и пример.рф?', ['a.example', 'b.example', 'пример.рф']],
  ['anna@a.example, ftp://a.example, x/a.example, 3.14, www.-a', []],
  ['xhttps://a.example/b', []],
  ['a.example_b', []],
  [`a.${'b'.repeat(25)}`, []],
  ['a.example '.repeat(150), Array(100).fill('a.example')],
  ['a.example '.repeat(1601), []],
])('%.40s has the links %j', (text, links) => {
  const found = webLinks(text);
  expect(found.map(link => link.text)).toEqual(links);
  for (const { start, end, text: link } of found) expect(text.slice(start, end)).toBe(link);
});

test('a long address keeps its two ends', () => {
  expect(compactWebLink('x'.repeat(74))).toHaveLength(74);
  expect(compactWebLink(`${'x'.repeat(70)}12345`)).toBe(`${'x'.repeat(59)}…${'x'.repeat(7)}12345`);
});

test('only a safe address reaches the browser', async () => {
  chooseWebLink('https://anna@a.example');
  chooseWebLink(standaloneWebUrl(' https://A.example\n'));
  await Promise.resolve();
  expect(openedLinks).toEqual(['https://a.example/']);
  expect(openAlerts).toEqual([]);
});
