import { webLinks } from '@/screens/message/links/web-links';
import { legacyWebShortcut, WEB_SHORTCUT_MAX_BYTES } from '@/screens/message/links/web-shortcut';
import { isEmojiOnlyMessage } from '@/screens/message/text/emoji-only';
import { judge } from './compare';

// Anybody may send a text or a small file that is made to keep its reader busy: they are read while their message is drawn.

const ROUNDS = 9;
const LONGEST_HOLD = 50;
const LONGEST_TEXT = 16_000;

const words = [
  'a.',
  'a-.',
  'ä',
  'a.com.',
  'www.',
  'http://a:',
  'http://((',
  'https://a.com/%41 ',
  'a@a.com ',
  '👩\u200d',
];
const starts = ['', '[InternetShortcut]\nURL=https://', '<?xml ', '<!DOCTYPE plist PUBLIC ', '<plist><dict>'];
const pieces = ['\n', '#\n', 'a\n', '[a]\n', 'URL=', '<!--', '<!---->', '<key>', '<key>a</key><string>&#x', '&;'];

const full = (piece: string, length: number, start = '') =>
  start + piece.repeat(length).slice(0, length - start.length);

/** How long the slowest of them holds the page, in each round. */
function judgeHolds<Item>(what: string, items: readonly Item[], read: (item: Item) => void): void {
  const hold = (item: Item) => {
    const start = performance.now();
    read(item);
    return performance.now() - start;
  };
  const rounds = Array.from({ length: ROUNDS }, () => [LONGEST_HOLD, Math.max(...items.map(hold))] as const);
  judge(`${what} made to hang its reader: the longest hold, against 50 ms`, 1, rounds);
}

judgeHolds(
  'a text',
  words.map(word => full(word, LONGEST_TEXT)),
  text => {
    webLinks(text);
    isEmojiOnlyMessage(text);
  },
);
judgeHolds(
  'a shortcut',
  starts.flatMap(start => pieces.map(piece => new TextEncoder().encode(full(piece, WEB_SHORTCUT_MAX_BYTES, start)))),
  file => {
    for (const name of ['a.url', 'a.webloc']) legacyWebShortcut(file, { name, mime: '' });
    legacyWebShortcut(file, { name: '', mime: 'text/uri-list' });
  },
);
