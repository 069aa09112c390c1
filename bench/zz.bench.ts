/*
 * Prints a timeline of a video on its way from one page to another, twice, each time after a run
 * of the encoder alone. Both pages report their steps through the console, and timers there and in
 * this process report when they were held up. With the pages' network timings added, all lines are
 * sorted by time and printed relative to the earliest. Every source therefore has to give its
 * times in milliseconds since the epoch.
 */
import type { Page } from 'playwright-core';
import { BARE_PAGE, loadModules } from '../e2e/page-modules';
import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { startServer } from '../server/start';
import { outcomes } from './compare';

// From the pick of a video to its checked file on the other side, against the encoder alone. Both in turns: a round takes seconds.

const ROUNDS = 5;
const SECONDS = 24;

/**
 * These three exist only as globals inside the pages, so only functions passed to `evaluate` can
 * use them. `loadModules` brings `videos`, `openSide` sets `side`, and `clip` is set in Anna's
 * page alone.
 */
declare const videos: typeof import('../e2e/video-side') & typeof import('../e2e/sample-clip');
declare const side: Awaited<ReturnType<typeof import('../e2e/video-side').openSide>>;
declare const clip: Awaited<ReturnType<typeof import('../e2e/sample-clip').makeClip>>;

const server = await startServer({ development: true, log: () => {} });
const browser = await launchBrowser();
const people = new People(server);

async function openSide(name: string, contacts: readonly string[]): Promise<Page> {
  const page = await openPhone(browser, server.url);
  await fillPhone(page, new URL(server.url), await people.phoneOf(name, contacts));
  await page.goto(BARE_PAGE.path);
  await loadModules(page, 'videos', `export * from './e2e/video-side'; export * from './e2e/sample-clip';`);
  // `void` keeps the result of `Object.assign`, which is the whole global object, from being sent
  // back to the driver.
  await page.evaluate(async () => void Object.assign(globalThis, { side: await videos.openSide() }));
  return page;
}

const anna = await openSide('Anna', ['Boris']);
const boris = await openSide('Boris', []);
// The clip is made once and stays in the page, so no run pays for making it or for carrying it
// there.
await anna.evaluate(async seconds => {
  Object.assign(globalThis, { clip: await videos.makeClip(seconds, 1280, 720) });
}, SECONDS);

const newId = (round: number, way: number) => `${way}${round}`.padEnd(32, 'a');

/** The first half of the time until the encoder is ready is the same for both. */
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


for (const [n, p] of [['anna', anna], ['boris', boris]] as const) await p.evaluate(() => {
  // Past the buffer's limit a browser drops further entries, and requests would be absent from the
  // timeline.
  performance.setResourceTimingBufferSize(2000);
  let last = performance.now();
  // The timer is due every 20 ms. If it comes 180 ms after the last time, something has held the
  // page's thread, and the line says BLOCKED 180.
  setInterval(() => { const now = performance.now(); if (now - last > 150) console.log(Date.now(), 'BLOCKED', Math.round(now - last)); last = now; }, 20);
});
let lastTick = performance.now();
const ticks: string[] = [];
setInterval(() => { const now = performance.now(); if (now - lastTick > 100) ticks.push('node ' + Date.now() + ' SERVER BLOCKED ' + Math.round(now - lastTick)); lastTick = now; }, 20);
for (const id of ['b', 'c']) {
  const t = await encode(id.repeat(32));
  const log: string[] = [];
  const note = (n: string) => (m: any) => void log.push(n + ' ' + m.text());
  // The listeners of the run before still write to that run's log, so they go before new ones are
  // added.
  anna.removeAllListeners('console'); boris.removeAllListeners('console');
  anna.on('console', note('anna')); boris.on('console', note('   boris'));
  const x = id === 'b' ? '7' : '8';
  // Not awaited yet: the receiver has to be waiting while Anna sends, and `r` is awaited after
  // that.
  const r = boris.evaluate(async id => {
    const f = fetch;
    (globalThis as any).fetch ;
    const player = document.createElement('video');
    player.addEventListener('loadeddata', () => console.log(Date.now(), 'seen'));
    await side.receive(id, async uri => { console.log(Date.now(), 'playable'); player.src = (await videos.openVideo(uri)).url; }, p => console.log(Date.now(), JSON.stringify(p)));
    console.log(Date.now(), 'stored');
  }, x.repeat(32));
  await anna.evaluate(async id => {
    console.log(Date.now(), 'picked');
    const producer = await side.prepare(clip, id);
    console.log(Date.now(), 'prepared');
    await side.send(producer, id, p => console.log(Date.now(), p.phase, p.producedSegments, p.uploadedSegments, p.uploadedBytes));
    console.log(Date.now(), 'sent');
  }, x.repeat(32));
  await r;
  for (const [n, p] of [['anna', anna], ['   boris', boris]] as const) {
    // `startTime` counts from the page's own origin. Adding `timeOrigin` makes it comparable with
    // `Date.now()` in the other page and in this process.
    const entries = await p.evaluate(() => performance.getEntriesByType('resource').filter(e => e.name.includes('media-v2') && !e.name.includes('status')).map(e => { const r = e as PerformanceResourceTiming; return [Math.round(performance.timeOrigin + r.startTime), r.name.slice(-40), 'whole', Math.round(r.duration), 'sent', Math.round(r.requestStart - r.startTime), 'first byte', Math.round(r.responseStart - r.requestStart)].join(' '); }));
    // The time has to stay in front, so NET goes in right after the leading digits.
    log.push(...entries.map(e => n + ' ' + e.replace(/^(\d+)/, '$1 NET')));
    // Otherwise the second run would list the requests of the first again.
    await p.evaluate(() => performance.clearResourceTimings());
  }
  // This also brings the stalls noted while the encoder ran alone, so the earliest line, from
  // which all are counted, can lie before the pick.
  log.push(...ticks.splice(0));
  // Every line needs a time of 13 digits: the first such number is the sort key and is cut from
  // the text. Sorting is needed because the network lines and stalls are added after the
  // console's.
  const rows = log.map(l => { const m = /(\d{13})/.exec(l)!; return [Number(m[1]), l.replace(m[1]! + ' ', '')] as const; }).sort((a, b) => a[0] - b[0]);
  console.log('alone', t);
  for (const [time, text] of rows) console.log(time - rows[0]![0], text.slice(0, 160));
}
await browser.close();
await server.close();
// The interval that watches this process is never cleared and would keep it running.
process.exit(0);
