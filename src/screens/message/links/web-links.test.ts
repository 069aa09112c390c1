/*
 * Checks the way of a web address from message text to the browser: which addresses may be opened,
 * which stretches of a text count as links, how a long one is shortened, and what a tap opens. The
 * last test reads the records of the in-memory platform modules in place of a real browser and
 * dialog.
 */
import { expect, test } from 'vitest';
import { openAlerts } from '@/platform/alert-dialog.memory';
import { openedLinks } from '@/platform/open-link.memory';
import { chooseWebLink } from './open-web-link';
import { safeWebUrl, standaloneWebUrl } from './safe-web-url';
import { compactWebLink, webLinks } from './web-links';

// A row without a second value expects `undefined`. The row of 2000 "й" is short enough as typed,
// but each letter becomes the six characters %D0%B9, so the written address passes 8192.
test.each<[string, string?]>([
  ['HTTPS://Rivu.Example', 'https://rivu.example/'],
  ['http://пример.рф/путь', 'http://xn--e1afmkfd.xn--p1ai/%D0%BF%D1%83%D1%82%D1%8C'],
  ['https://a.example:8443/?q=%20', 'https://a.example:8443/?q=%20'],
  ['https://anna@a.example'],
  ['https://a.example:'],
  ['https://a.example:0/'],
  ['https://a.example/%E2%80%AEgpj.exe'],
  ['https://a.example/%FF%E2%80%AEgpj.exe'],
  ['https://a.example/?discount=50%', 'https://a.example/?discount=50%'],
  ['https://a.example/?q=%EF%F0%E8', 'https://a.example/?q=%EF%F0%E8'],
  ['https://a.example/a b'],
  ['https:///a.example'],
  ['javascript://a.example/%0aalert(1)'],
  [`https://a.example/${'й'.repeat(2000)}`],
])('%s may be opened as %s', (value, url) => {
  expect(safeWebUrl(value)).toBe(url);
});

// The last two rows meet the limits: 150 addresses give the first 100, and 2667 times six
// characters is 16,002, over the 16,000 that are searched at all.
test.each<[string, string[]]>([
  ['see WWW.a.example.', ['WWW.a.example']],
  ['(a.com/x_(y))', ['a.com/x_(y)']],
  ['«a.com», b.co.uk… и пример.рф?', ['a.com', 'b.co.uk', 'пример.рф']],
  ['a-b.com, a-.com, t.me/anna', ['a-b.com', 't.me/anna']],
  ['rivu.online, план.docx; b.cafe:8080/путь?а=б', ['rivu.online', 'план.docx', 'b.cafe:8080/путь?а=б']],
  ['Была у врача.беременность подтвердилась, т.к.он сказал. Call Anna.It is urgent. rivu.ru.Там всё', ['rivu.ru']],
  ['1.milk 2.bread. Bis 24.dezember! Am 24.12.abends, 163.com, 1.a.com', ['163.com', '1.a.com']],
  ['anna@a.com, ftp://a.com, x/a.com, 3.14, т.д., www.-a', []],
  ['xhttps://a.example/b, см.https://a.example/b', []],
  ['Адрес:https://a.example/b', ['https://a.example/b']],
  ['a.com_b, a.b.com1', []],
  ['a.com '.repeat(150), Array(100).fill('a.com')],
  ['a.com '.repeat(2667), []],
])('%.40s has the links %j', (text, links) => {
  const found = webLinks(text);
  expect(found.map(link => link.text)).toEqual(links);
  for (const { start, end, text: link } of found) expect(text.slice(start, end)).toBe(link);
});

test('a long address keeps its two ends', () => {
  expect(compactWebLink('x'.repeat(74))).toHaveLength(74);
  // 75 characters are one too many: the first 59 and the last 12 stay, with the ellipsis between
  // them.
  expect(compactWebLink(`${'x'.repeat(70)}12345`)).toBe(`${'x'.repeat(59)}…${'x'.repeat(7)}12345`);
});

test('only a safe address reaches the browser', async () => {
  chooseWebLink('https://anna@a.example');
  chooseWebLink(standaloneWebUrl(' https://A.example\n'));
  // Lets waiting promise callbacks run, so an alert from a failed opening would be there to be
  // seen.
  await Promise.resolve();
  expect(openedLinks).toEqual(['https://a.example/']);
  expect(openAlerts).toEqual([]);
});
