import { decodeHTML } from 'entities';
import { Parser } from 'htmlparser2';

/** Some pages have all their scripts before what they say of themselves. */
const LONGEST_HEAD = 2 ** 20;
/** The parser would take minutes for a page that is nothing but open tags. */
const DEEPEST = 500;
/** Some pages name one picture in several sizes, and others thousands. */
const MOST_IMAGES = 3;

/** What a page says of itself to those who link to it; the empty text where it says nothing. */
export type PageHead = {
  readonly title: string;
  readonly description: string;
  /** The addresses of its first pictures, as they are written there. */
  readonly images: readonly string[];
};

/** Reads no more of a page than it has to. `type` is its Content-Type. */
export async function readPageHead(body: AsyncIterable<Buffer>, type: string): Promise<PageHead> {
  const said = new Map<string, string[]>();
  const note = (name = '', text = '') => {
    if (text.trim() === '') return;
    const texts = said.get(name) ?? [];
    texts.push(text);
    said.set(name, texts);
  };
  const open: string[] = [];
  let title = '';
  let charset = charsetIn(type);
  let isOver = false;
  const parser = new Parser(
    {
      onopentag(tag, { property, name, content, charset: written }) {
        open.push(tag);
        if (open.length > DEEPEST) throw new Error('Nobody could read this page.');
        isOver ||= tag === 'body' && said.has('<title>');
        if (tag !== 'meta' || isOver) return;
        charset ??= written ?? charsetIn(content);
        // One tag may say both: <meta name="image" property="og:image">.
        note(property?.toLowerCase(), content);
        note(name?.toLowerCase(), content);
      },
      ontext(text) {
        // Drawings have titles, too.
        if (open.at(-1) === 'title' && !open.includes('svg')) title += text;
      },
      onclosetag(tag) {
        open.pop();
        if (tag !== 'title') return;
        note('<title>', title);
        title = '';
      },
    },
    { decodeEntities: false },
  );
  let length = 0;
  for await (const chunk of body) {
    // Tags are the same bytes in all character sets, and which one it is may stand behind the title.
    parser.write(chunk.toString('latin1'));
    length += chunk.length;
    if (isOver || length > LONGEST_HEAD) break;
  }
  const all = (...names: string[]) => names.flatMap(name => said.get(name) ?? []);
  const read = (letters = '') => decodeHTML(decode(letters, charset));
  const images = all('og:image', 'og:image:url', 'og:image:secure_url', 'twitter:image', 'twitter:image:src');
  return {
    title: read(all('og:title', 'twitter:title', '<title>')[0]),
    description: read(all('og:description', 'twitter:description', 'description')[0]),
    images: [...new Set(images)].slice(0, MOST_IMAGES).map(read),
  };
}

const charsetIn = (type = '') => /charset=["']?([\w-]+)/i.exec(type)?.[1];

/** What reads as UTF-8 is in it, whatever the page says. One that names no character set that is known is an old Russian one. */
function decode(letters: string, charset = ''): string {
  const bytes = Buffer.from(letters, 'latin1');
  const readAs = (label: string, fatal = false) => {
    try {
      return new TextDecoder(label, { fatal }).decode(bytes);
    } catch {
      return undefined;
    }
  };
  return readAs('utf-8', true) ?? readAs(charset) ?? readAs('windows-1251') ?? '';
}
