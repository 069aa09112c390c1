import { pictureHeaderOf } from '@/basics/picture-header';
import { isOneOf } from '@/basics/record-checks';
import { createSingleFlight } from '@/basics/single-flight';
import { shownName } from '@/core/formats/plain-name';
import { isModestPicture } from '@/core/formats/profile-fields';
import { readText } from '../ground/fields';
import { readPageHead } from '../ground/page-head';
import { Refusal, TOO_MANY } from '../ground/refusal';
import { type Area, forPeople, requireCaller } from '../ground/server';
import type { Web } from '../ground/web';

const LONGEST_ADDRESS = 8192;
/** Clients give up after 8.5 seconds. */
const LONGEST_FETCH_MS = 7000;
const MINUTE_MS = 60_000;
/** A page that had nothing to show may only have been busy. */
const KEPT_MS = { found: 60 * MINUTE_MS, nothing: MINUTE_MS };
const MOST_KEPT = 100;
/** Pages that are fetched at a time: each may take a megabyte of memory for seconds. */
const MOST_AT_ONCE = 100;
/** For one person at a time, and within a minute. */
const MOST_FOR_ONE = 4;
const MOST_IN_A_MINUTE = 60;
/** With it, a data URL has the 700,000 characters that clients take. */
const LONGEST_PICTURE = 524_900;
const PICTURES = ['image/jpeg', 'image/png', 'image/webp'];
/** As browsers ask: some sites have no page for whoever doesn't name its type, and a page around each picture for whoever does. */
const WANTED = { page: 'text/html, */*;q=0.8', picture: 'image/webp, */*;q=0.8' };

type Preview = {
  readonly title: string;
  readonly description: string;
  /** A data URL. */
  readonly image?: string;
};

/** What stands behind the links in chats. The server looks there for everybody: no page learns who has got a link to it. */
export const linkPreviews: Area = {
  open(server) {
    const kept = new Map<string, { preview: Preview | null; until: number }>();
    const fetchOnce = createSingleFlight<void>();
    /** For whom pages are being fetched. */
    const waiting: string[] = [];

    const keep = (address: string, preview: Preview | null) => {
      kept.delete(address);
      kept.set(address, { preview, until: server.now() + (preview ? KEPT_MS.found : KEPT_MS.nothing) });
      for (const oldest of kept.keys()) if (kept.size > MOST_KEPT) kept.delete(oldest);
    };

    return {
      routes: {
        'POST /api/link-preview': forPeople(
          ({ body }) => {
            const preview = kept.get(pageOf(body.url))?.preview;
            return { preview: preview ? { url: body.url, ...preview } : null };
          },
          {
            async before({ body }, caller) {
              const address = pageOf(body.url);
              if ((kept.get(address)?.until ?? 0) > server.now()) return;
              await fetchOnce(address, async () => {
                const { key } = requireCaller(caller);
                const own = waiting.filter(person => person === key);
                if (own.length >= MOST_FOR_ONE || waiting.length >= MOST_AT_ONCE) throw new Refusal(429, TOO_MANY);
                server.tries.spend(`pages for ${key}`, MOST_IN_A_MINUTE, MINUTE_MS);
                waiting.push(key);
                // Whatever went wrong, there is nothing to show; and nobody is to read the address in a log.
                const preview = await previewOf(server.web, address).catch(() => null);
                waiting.splice(waiting.indexOf(key), 1);
                keep(address, preview);
              });
            },
          },
        ),
      },
      upkeep() {
        for (const [address, { until }] of kept) if (until <= server.now()) kept.delete(address);
      },
    };
  },
};

/** The address without the place on the page. */
const pageOf = (url: unknown) => readText(url, 1, LONGEST_ADDRESS).replace(/#.*/s, '');

async function previewOf(web: Web, url: string): Promise<Preview | null> {
  const signal = AbortSignal.timeout(LONGEST_FETCH_MS);
  const { address, type, body } = await web.open(url, WANTED.page, signal);
  if (/^image\//i.test(type)) {
    const image = await readPicture(body);
    return image === undefined ? null : { title: '', description: '', image };
  }
  if (!/^(?:text\/html|application\/xhtml\+xml)\b/i.test(type)) {
    body.destroy();
    return null;
  }
  const head = await readPageHead(body, type);
  const title = shortened(head.title, 180);
  const description = shortened(head.description, 360);
  let image: string | undefined;
  // The first that is small enough.
  for (const written of head.images) image ??= await pictureAt(web, written, address, signal);
  if (title === '' && description === '' && image === undefined) return null;
  return { title, description, ...(image !== undefined && { image }) };
}

/** In one line, as names of others are shown. */
function shortened(text: string, most: number): string {
  const line = shownName(text).replace(/\s+/g, ' ');
  return line.length <= most ? line : `${line.slice(0, most - 1).replace(/[\ud800-\udbff]$/, '')}…`;
}

/** The picture that a page names. Without it, its words still count. */
async function pictureAt(web: Web, written: string, page: URL, signal: AbortSignal): Promise<string | undefined> {
  try {
    return await readPicture((await web.open(new URL(written, page), WANTED.picture, signal)).body);
  } catch {
    return undefined;
  }
}

/** Undefined for what is too large, or no picture that every phone draws. */
async function readPicture(body: AsyncIterable<Buffer>): Promise<string | undefined> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of body) {
    length += chunk.length;
    if (length > LONGEST_PICTURE) return undefined;
    chunks.push(chunk);
  }
  const bytes = Buffer.concat(chunks);
  const mime = pictureHeaderOf(bytes)?.mime;
  const image = `data:${mime};base64,${bytes.toString('base64')}`;
  return isOneOf(mime, PICTURES) && isModestPicture(image) ? image : undefined;
}
