/*
 * Checks link previews from the request to what the app reads in the answer. A local HTTP host
 * plays the websites: `pages` says what stands at a path, `names` where a name leads, and `asked`
 * records which requests got through. The server under test reaches it through a `web` with its
 * own `lookup`, so the host has to listen before the server starts. Each test begins with a new
 * Anna, empty records and a clock one day further on, while `pages` and `names` keep their
 * entries.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, LookupFunction } from 'node:net';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { parseLinkPreview } from '@/screens/message/text/link-preview';
import { openWeb } from './ground/web';
import { type RunningServer, startServer } from './start';
import { registeredPerson, type TestPerson } from './testing/test-person';

/** What stands at each path of every host that leads here. */
const pages = new Map<string, (response: ServerResponse, request: IncomingMessage) => void>();
/** Which paths were asked for, and under which address of this machine. */
const asked: string[] = [];
const host = createServer((request, response) => {
  asked.push(`${request.socket.localAddress?.replace('::ffff:', '')}${request.url}`);
  const page = pages.get(request.url ?? '');
  if (page) page(response, request);
  else response.writeHead(404).end('<title>Not found</title>');
});

/** The addresses that a name has, one after the other. `127.0.0.1` stands for the web, everything else here is private. */
const names = new Map<string, string[]>();
const lookup: LookupFunction = (name, _options, give) => {
  const [address = '', ...later] = names.get(name) ?? ['127.0.0.1'];
  // Each lookup uses up one address, but the last one stays. With two addresses, the first lookup
  // gives the first and all further ones the second.
  if (later.length) names.set(name, later);
  give(null, address, 4);
};

let port: number;
let server: RunningServer;
let time = Date.now();
beforeAll(async () => {
  // Port 0 lets the system choose a free port, which is known only once the host listens.
  await new Promise<void>(resolve => host.listen(0, resolve));
  ({ port } = host.address() as AddressInfo);
  const web = openWeb({ lookup, address: '127.0.0.1', port });
  // `logged` is declared further down, which works because hooks run only after the whole module
  // has been evaluated.
  server = await startServer({ development: true, log: line => logged.push(line), now: () => time, web });
});
afterAll(async () => {
  // Some handlers never answer, so their connections are cut instead of waited for.
  host.closeAllConnections();
  host.close();
  await server.close();
});

const logged: string[] = [];
let anna: TestPerson;
beforeEach(async () => {
  anna = await registeredPerson('anna', server);
  // Emptied in place, since the host and the server's `log` hold on to these very arrays. It comes
  // after the registration, so that its lines don't count.
  asked.length = 0;
  logged.length = 0;
  // Nothing is left of earlier tests.
  time += 86_400_000;
});

const at = (path: string, name = 'pages.example') => `http://${name}:${port}${path}`;

/** What the app makes of the answer. */
async function preview(url: string, person = anna) {
  const { status, body } = await person.post('/api/link-preview', { url });
  expect(status).toBe(200);
  // The answer goes through the app's own parser and must come out unchanged, so anything the app
  // would drop or alter fails here. Without a preview the parsed part is empty, and null is
  // returned.
  const { url: _, ...shown } = parseLinkPreview(body.preview, url) ?? {};
  expect(body.preview).toEqual(body.preview && { url, ...shown });
  return body.preview && shown;
}

const html = (text: string | Buffer, type = 'text/html', headers = {}) => {
  return (response: ServerResponse) => void response.writeHead(200, { 'Content-Type': type, ...headers }).end(text);
};

/**
 * Only the start of a PNG: signature, header chunk, width at byte 16 and height at byte 20. The
 * rest is zeros, so width and file size can be chosen independently, for instance 30,000 wide in
 * 1000 bytes.
 */
function png(width: number, bytes: number): Buffer {
  const picture = Buffer.alloc(bytes);
  picture.write('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1');
  picture.writeUInt32BE(width, 16);
  picture.writeUInt32BE(200, 20);
  return picture;
}

const PACKED = { 'Content-Encoding': 'gzip' };
const PICTURE = png(300, 60);
const image = `data:image/png;base64,${PICTURE.toString('base64')}`;
const russian = (text: string) => Buffer.from([...text].map(sign => windows1251.get(sign) ?? sign.charCodeAt(0)));
/**
 * Turns the decoder round, as there is no built-in encoder for this charset: each byte from 128 to
 * 255 is decoded and stored under its sign. `Ч` thus leads to 215, while ASCII signs are missing
 * here and keep their own code.
 */
const windows1251 = new Map(
  Array.from({ length: 128 }, (_, index) => [
    new TextDecoder('windows-1251').decode(Buffer.from([index + 128])),
    index + 128,
  ]),
);

// Each row has a name, the handler for `/page` and the expected preview, where null means none. In
// the first row `og:title` wins over `twitter:title` and `<title>`, and a description in the body
// doesn't replace the one in the head. The long title keeps 89 signs plus the ellipsis, and no
// emoji is cut in half although each takes two UTF-16 units.
it.each([
  [
    'the words that are meant for links come first',
    html(`<title>Shop - Tea</title><meta name=description content="Buy">
      <meta name="twitter:title" content="Tea!"><meta property="og:title" content="Tea &amp;\n  cake &#x1F375;">
      <meta property="og:image" content="/a/picture"><body><meta property="og:description" content="Too late">`),
    { title: 'Tea & cake 🍵', description: 'Buy', image },
  ],
  [
    'an old Russian page',
    html(russian('<title>Чай</title><meta http-equiv=Content-Type content="text/html; charset=windows-1251">')),
    { title: 'Чай', description: '' },
  ],
  ['a Russian page that says nothing of it', html(russian('<title>Чай</title>')), { title: 'Чай', description: '' }],
  [
    'a head with long scripts, packed',
    html(
      gzipSync(`<script>${'"<title>";'.repeat(80_000)}</script><title>Tea</title>`),
      'text/html; charset=utf-8',
      PACKED,
    ),
    { title: 'Tea', description: '' },
  ],
  [
    'a page that tells of itself at its end',
    html('<body><svg><title>Menu</title></svg><title>Tea</title><meta name="og:image" content="/gif">'),
    { title: 'Tea', description: '' },
  ],
  [
    'a page that is nothing but titles',
    html(gzipSync(`<title>${' '.repeat(500_000)}Tea</title>${'<title></title>'.repeat(36_000)}`), 'text/html', PACKED),
    { title: 'Tea', description: '' },
  ],
  [
    'a long title, and a picture that is too large',
    html(`<title>${'🍵'.repeat(100)}</title><meta property="og:image" content="/large">`),
    { title: `${'🍵'.repeat(89)}…`, description: '' },
  ],
  [
    'a picture in several sizes, the first of which is too large',
    html(`<meta property="og:image" content="/large"><meta name="image" property="og:image" content="/a/picture">`),
    { title: '', description: '', image },
  ],
  [
    'a page with a long policy',
    html('<title>Tea</title>', 'text/html', { 'Content-Security-Policy': 'a'.repeat(30_000) }),
    { title: 'Tea', description: '' },
  ],
  [
    'a picture that would fill the memory',
    html('<title>Tea</title><meta property="og:image" content="/wide">'),
    { title: 'Tea', description: '' },
  ],
  ['a picture', html(PICTURE, 'image/png'), { title: '', description: '', image }],
  ['a page that has moved', moved('/чай'), { title: 'Moved', description: '' }],
  ['a page that moves for ever', moved('/page'), null],
  ['a document', html('<title>Tea</title>', 'application/pdf'), null],
  ['a page without a word', html('<p>Tea'), null],
])('%s', async (_, page, shown) => {
  pages.set('/page', page);
  // Sent as plain text and still shown as a PNG: the bytes decide, not the declared type. `/gif`
  // is the reverse, declared as PNG but with other bytes, and gives no picture.
  pages.set('/a/picture', html(PICTURE, 'text/plain'));
  pages.set('/large', html(png(300, 525_000), 'image/png'));
  pages.set('/wide', html(png(30_000, 1000), 'image/png'));
  pages.set('/gif', html(Buffer.from('GIF89a'.padEnd(100, '\x01')), 'image/png'));
  // A request carries its path percent-encoded, so the key has to be encoded as well.
  pages.set(encodeURI('/чай'), html('<title>Moved</title>'));
  expect(await preview(at('/page#top'))).toEqual(shown);
});

/**
 * Node writes header values as Latin-1. Reading the UTF-8 bytes as Latin-1 first makes them go out
 * unchanged, so the redirect names its path in raw UTF-8, without percent signs.
 */
function moved(path: string) {
  return (response: ServerResponse) =>
    void response.writeHead(302, { Location: Buffer.from(path).toString('latin1') }).end();
}

it('nothing but the web is reached, and nobody reads in a log who wanted to', async () => {
  const secret = html('<title>Router</title><meta property="og:image" content="/picture">');
  pages.set('/', secret);
  pages.set('/picture', html(PICTURE, 'image/png'));
  names.set('router.example', ['127.0.0.2']);
  // The first lookup leads to the web and the next to a private address. The page is therefore
  // read, but its picture, which needs another lookup, is not.
  names.set('turncoat.example', ['127.0.0.1', '127.0.0.2']);
  pages.set('/inside', response => void response.writeHead(302, { Location: at('/', '127.0.0.2') }).end());
  const inside = [
    '127.0.0.2',
    '0.0.0.0',
    '[::1]',
    '[::ffff:127.0.0.2]',
    '2130706434',
    'router.example',
    ':guess@pages.example',
  ];
  for (const name of inside) expect(await preview(at('/', name))).toBeNull();
  expect(await preview(server.url)).toBeNull();
  expect(await preview('file:///etc/passwd')).toBeNull();
  const home = openWeb({ address: '::1', port });
  await expect(home.open(at('/', '[::1]'), '*/*', AbortSignal.timeout(5000))).rejects.toThrow();
  // The host would have noted any request on its port, so the empty list shows that these were
  // refused before a request went out, not just answered with null.
  expect(asked).toEqual([]);

  expect(await preview(at('/inside'))).toBeNull();
  expect(await preview(at('/', 'turncoat.example'))).toEqual({ title: 'Router', description: '' });
  expect(asked).toEqual(['127.0.0.1/inside', '127.0.0.1/']);
  // Lines with registration codes are expected; anything else could tell which address somebody
  // wanted to see.
  expect(logged.filter(line => !line.startsWith('Code for'))).toEqual([]);
});

it('a page learns nothing of who asks', async () => {
  let headers = {};
  pages.set('/page', (response, request) => {
    headers = request.headers;
    html('<title>Tea</title>', 'text/html', { 'Set-Cookie': 'who=anna' })(response);
  });
  // Two different queries make two fetches, the second after a cookie has been set. `headers`
  // keeps those of the last request, so a returned cookie would show up in the exact list below.
  for (const query of ['?1', '?2']) {
    pages.set(`/page${query}`, pages.get('/page')!);
    await preview(at(`/page${query}`));
  }
  expect(Object.keys(headers).sort()).toEqual(['accept', 'accept-encoding', 'connection', 'host', 'user-agent']);
  expect(JSON.stringify(headers)).not.toMatch(/rivu|roda/i);
});

it('pages are shown that want to know a bot, and the type of what it reads', async () => {
  pages.set('/page', (response, { headers }) => {
    const isKnown = /bot/i.test(headers['user-agent'] ?? '') && /html/.test(headers.accept ?? '');
    html(isKnown ? '<meta property="og:image" content="/photo">' : '<title>Sign in</title>')(response);
  });
  // The photo comes only if HTML isn't among the accepted types, while the page demands that it
  // is. Both succeed only when the two requests send different `Accept` headers.
  pages.set('/photo', (response, { headers }) => {
    html(/html/.test(headers.accept ?? '') ? '<title>A page around the photo</title>' : PICTURE)(response);
  });
  expect(await preview(at('/page'))).toEqual({ title: '', description: '', image });
});

// All of these hold a title or open a connection, and still must end in null. The packed page is
// small on its way but unfolds to 2 MiB of blanks before its title.
it.each([
  ['is nothing but open tags', html(`${'<b>'.repeat(600)}<title>Tea</title>`)],
  ['grows without end', html(gzipSync(`${' '.repeat(2 ** 21)}<title>Tea</title>`), 'text/html', PACKED)],
  [
    'would rather speak another protocol',
    ({ socket }: ServerResponse) =>
      void socket!.write('HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: h2c\r\n\r\n'),
  ],
  ['isn’t packed as it says', html('<title>Tea</title>', 'text/html', PACKED)],
  [
    'breaks off',
    (response: ServerResponse) => {
      response.writeHead(200, { 'Content-Type': 'text/html', 'Content-Length': 99 });
      // Only 18 of the 99 promised bytes are sent, and the connection is cut once they are
      // written. The title is complete, but the page isn't.
      response.write('<title>Tea</title>', () => response.destroy());
    },
  ],
])('a page that %s has no preview', async (_, page) => {
  pages.set('/page', page);
  expect(await preview(at('/page'))).toBeNull();
});

it('a silent page is given up before the app does that, and for a silent picture no title', async () => {
  pages.set('/page', html('<title>Tea</title><meta property="og:image" content="/silent">'));
  pages.set('/silent', () => {});
  pages.set('/other', html('<title>Tea</title><meta property="og:image" content="/half">'));
  pages.set('/half', response => {
    // With neither chunks nor a length, the body ends only when the connection closes. All bytes
    // of the picture arrive, yet the server can't know that it is whole.
    response.useChunkedEncodingByDefault = false;
    response.write(PICTURE);
  });
  // The numbers are totals, as `asked` isn't emptied between rounds: one request for the silent
  // page, then two each for page and picture, thus 1, 3 and 5.
  for (const [path, requests, shown] of [
    ['/silent', 1, null],
    ['/page', 3, { title: 'Tea', description: '' }],
    ['/other', 5, { title: 'Tea', description: '' }],
  ] as const) {
    const time = new AbortController();
    // Puts the time limit into the test's hands: it runs out at `abort`, after the last request
    // has arrived. The limit that the server asked for is checked separately.
    const limit = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(time.signal);
    const answer = preview(at(path));
    await expect.poll(() => asked.length).toBe(requests);
    time.abort();
    expect(await answer).toEqual(shown);
    expect(limit.mock.lastCall![0]).toBeLessThan(8500);
    limit.mockRestore();
  }
});

it('a page is fetched once for everybody, and a few at a time for each', async () => {
  const boris = await registeredPerson('boris', server);
  const waiting: ServerResponse[] = [];
  for (let page = 0; page < 5; page++) pages.set(`/${page}`, response => void waiting.push(response));
  const first = [0, 1, 2, 3].map(page => preview(at(`/${page}`)));
  await expect.poll(() => waiting.length).toBe(4);
  expect((await anna.post('/api/link-preview', { url: at('/4') })).status).toBe(429);
  // Boris joins the fetch of `/0` that is already under way, so only `/4` brings a new request and
  // the count goes from 4 to 5. Anna's fifth page was refused because her four were still open.
  const same = preview(at('/0'), boris);
  const other = preview(at('/4'), boris);
  await expect.poll(() => waiting.length).toBe(5);
  for (const response of waiting) html('<title>Tea</title>')(response);
  for (const shown of await Promise.all([...first, same, other]))
    expect(shown).toEqual({ title: 'Tea', description: '' });
  // The part after `#` makes no other page, so this is answered from memory and `asked` stays at
  // 5. An hour later the page is fetched anew.
  await preview(at('/0#top'));
  expect(asked).toHaveLength(5);
  time += 3_600_000;
  pages.set('/0', html('<title>Cake</title>'));
  expect(await preview(at('/0'))).toMatchObject({ title: 'Cake' });
});

it('however many people ask for slow pages, the server keeps its memory', async () => {
  const waiting: ServerResponse[] = [];
  // A signal that never fires keeps slow pages from being given up, so each holds its place until
  // it is answered.
  const limit = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal);
  const people = await Promise.all(Array.from({ length: 26 }, (_, number) => registeredPerson(`p${number}`, server)));
  const answers = people.flatMap((person, number) =>
    [0, 1, 2, 3].map(page => {
      pages.set(`/slow-${number}-${page}`, response => void waiting.push(response));
      return person.post('/api/link-preview', { url: at(`/slow-${number}-${page}`) });
    }),
  );
  // 26 people with four pages each make 104 requests. Nobody exceeds their own four, so the four
  // refusals come from a limit of 100 for all together. Answering has to wait until all 100 are
  // there, or places would become free and fewer be refused.
  await expect.poll(() => waiting.length).toBe(100);
  for (const response of waiting) html('<title>Tea</title>')(response);
  expect((await Promise.all(answers)).filter(({ status }) => status === 429)).toHaveLength(4);
  limit.mockRestore();
});
