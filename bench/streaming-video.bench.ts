import { readFileSync } from 'node:fs';
import type { Browser, Page } from 'playwright-core';
import { BARE_PAGE, loadModules } from '../e2e/page-modules';
import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { startServer } from '../server/start';
import { judge } from './compare';

// From the pick of a video to its checked file on the other side, against the encoder alone. Both in turns: a round takes seconds.

const ROUNDS = 5;
const SECONDS = 100;
/** Of the memory that a film three times as long takes. */
const MOST_GROWTH = 1.2;

declare const videos: typeof import('../e2e/video-side') & typeof import('../e2e/sample-clip');
declare const side: Awaited<ReturnType<typeof import('../e2e/video-side').openSide>>;
declare const clip: Awaited<ReturnType<typeof import('../e2e/sample-clip').makeClip>>;

const server = await startServer({ development: true, log: () => {} });
const browser = await launchBrowser();
const people = new People(server);

async function openSide(name: string, contacts: readonly string[], where: Browser = browser): Promise<Page> {
  const page = await openPhone(where, server.url);
  await fillPhone(page, new URL(server.url), await people.phoneOf(name, contacts));
  await page.goto(BARE_PAGE.path);
  await loadModules(page, 'videos', `export * from './e2e/video-side'; export * from './e2e/sample-clip';`);
  await page.evaluate(async () => void Object.assign(globalThis, { side: await videos.openSide() }));
  return page;
}

const anna = await openSide('Anna', ['Boris']);
const boris = await openSide('Boris', []);
await anna.evaluate(async seconds => {
  // Whoever steers the browser is told of every body as text, and that alone takes longer than the upload. Not of a blob.
  const send = fetch;
  globalThis.fetch = (address, options) =>
    send(
      address,
      options?.body instanceof Uint8Array ? { ...options, body: new Blob([options.body as never]) } : options,
    );
  Object.assign(globalThis, { clip: await videos.makeClip(seconds, 1280, 720) });
}, SECONDS);

/**
 * The driver of a page that gets its workers from it looks at every request there, with all that it carries. From now on the page
 * has them itself.
 */
async function leaveAlone(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const addresses = performance.getEntriesByType('resource').map(({ name }) => name);
    const scripts = new Map<string, string>();
    for (const address of addresses.filter(name => name.includes('worker'))) {
      const script = await (await fetch(address)).blob();
      scripts.set(new URL(address).pathname, URL.createObjectURL(script));
    }
    const { Worker } = globalThis;
    globalThis.Worker = class extends Worker {
      constructor(address: string | URL) {
        super(scripts.get(`${address}`) ?? address);
      }
    };
  });
  await page.unrouteAll();
}

const newId = (round: number, way: number) => `${way}${round}`.padEnd(32, 'a');

/** All that must happen with a video on one device, sent or not. */
const encode = (id: string) =>
  anna.evaluate(async id => {
    const begun = Date.now();
    await side.encode(await side.prepare(clip, id), id);
    return Date.now() - begun;
  }, id);

async function transfer(id: string) {
  const receiving = boris.evaluate(async id => {
    let seenAt = 0;
    const player = document.createElement('video');
    player.addEventListener('loadeddata', () => {
      seenAt = Date.now();
    });
    await side.receive(id, async uri => {
      player.src = (await videos.openVideo(uri)).url;
    });
    return { seenAt, storedAt: Date.now() };
  }, id);
  const sent = await anna.evaluate(async id => {
    const pickedAt = Date.now();
    const producer = await side.prepare(clip, id);
    const segmentsAt: number[] = [];
    await side.send(producer, id, ({ phase, producedSegments }) => {
      if (phase === 'producing' && producedSegments > segmentsAt.length) segmentsAt.push(Date.now());
    });
    return { pickedAt, segmentsAt };
  }, id);
  const { seenAt, storedAt } = await receiving;
  const encoded = sent.segmentsAt.filter(time => time <= seenAt).length;
  return { whole: storedAt - sent.pickedAt, share: encoded / sent.segmentsAt.length };
}

// The first one fetches the encoder.
await transfer(newId(0, 2));
for (const page of [anna, boris]) await leaveAlone(page);
const rounds: { alone: number; whole: number; share: number }[] = [];
for (let round = 1; round <= ROUNDS; round++) {
  rounds.push({ alone: await encode(newId(round, 1)), ...(await transfer(newId(round, 2))) });
}
judge(
  'a video of 100 s, from the pick to the file on the other side, against the encoder alone',
  1 / 1.2,
  rounds.map(({ alone, whole }) => [alone, whole]),
);
judge(
  'segments of a video, against those that are encoded at its first picture on the other side',
  5,
  rounds.map(({ share }) => [1, share]),
);

/** The most memory, in MB, that a page of its own holds at once while it sends a video of so many seconds. */
async function peakOf(seconds: number, way: number): Promise<number> {
  const own = await launchBrowser();
  const page = await openSide(`Sender${seconds}`, ['Boris'], own);
  const { processInfo } = await (await own.newBrowserCDPSession()).send('SystemInfo.getProcessInfo');
  // What it takes to make the film is another page's.
  const studio = await page.context().newPage();
  await studio.goto(BARE_PAGE.path);
  await loadModules(studio, 'videos', `export * from './e2e/sample-clip';`);
  const film = await studio.evaluate(seconds => videos.makeClip(seconds, 640, 360), seconds);
  const sent = [film, newId(seconds, way)] as const;
  await page.evaluate(async ([film, id]) => void (await side.send(await side.prepare(film, id), id)), sent);
  const peaks = processInfo
    .filter(({ type }) => type === 'renderer')
    .map(({ id }) => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))![1]) / 1024);
  await own.close();
  return peaks.reduce((sum, peak) => sum + peak, 0);
}

/** A busy machine collects garbage late, which only ever adds to what is held: the lower of two counts. */
const held = async (seconds: number) => Math.min(await peakOf(seconds, 3), await peakOf(seconds, 4));

const [minute, threeMinutes] = [await held(60), await held(180)];
console.table({ 'MB held while sending': { '1 min': Math.round(minute), '3 min': Math.round(threeMinutes) } });
await browser.close();
await server.close();
if (threeMinutes > MOST_GROWTH * minute) throw new Error('Sending a video takes more memory the longer it is.');
