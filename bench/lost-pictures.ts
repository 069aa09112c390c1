import type { Page } from 'playwright-core';

const FRAME_MS = 1000 / 60;
/** About a phone of the middle class. */
export const SLOWDOWN = 4;

/** Slows a page down, and has it ask for every picture. */
export async function watchPictures(page: Page): Promise<void> {
  await (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  await page.evaluate('(function look() { requestAnimationFrame(look); })()');
}

type TraceEvent = { name: string; ph: string; pid: number; tid: number; ts: number; dur: number; tdur?: number };

/**
 * For how long the page's own thread works while `move` runs, and how much of that makes pictures late: what one picture costs
 * beyond its sixtieth of a second. Only time on a processor counts. What the thread waits for doesn't, be it the processor, the
 * threads that draw in place of a graphics card, or an answer.
 */
export async function timePictures(page: Page, move: (page: Page) => Promise<void>) {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ['toplevel', 'benchmark', 'blink.user_timing'] });
  await page.evaluate('performance.mark("moves")');
  await move(page);
  await page.evaluate('performance.mark("moved")');
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as { traceEvents: TraceEvent[] };
  const start = traceEvents.find(({ name }) => name === 'moves')!;
  const end = traceEvents.find(({ name }) => name === 'moved')!;
  const events = traceEvents
    .filter(
      ({ ph, pid, tid, ts }) => ph === 'X' && pid === start.pid && tid === start.tid && ts > start.ts && ts < end.ts,
    )
    .sort((one, other) => one.ts - other.ts);
  let work = 0;
  let late = 0;
  let picture = 0;
  for (const { name, tdur = 0 } of events) {
    if (name === 'ThreadControllerImpl::RunTask') picture += tdur / 1000;
    if (name !== 'ProxyMain::BeginMainFrame') continue;
    // The task that draws it has begun before, and so counts with it.
    work += picture;
    late += Math.max(0, picture - FRAME_MS);
    picture = 0;
  }
  // Never less than one picture: nothing is twice as smooth as smooth.
  return { work: work + picture, late: Math.max(FRAME_MS, late) };
}
