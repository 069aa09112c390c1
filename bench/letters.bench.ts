import { WebSocket } from 'ws';
import { leaveLetters, openJointLetters, showLettersAtHome } from '../e2e/letter-steps';
import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import type { TestPerson } from '../server/testing/test-person';
import { judge } from './compare';
import { compareFlings, openBareTexts } from './flung-list';

const ROUNDS = 9;
/** So long a client waits after an event, in case there are more. */
const PAUSE_MS = 150;

await buildBrowserApp();
const server = await startServer({ site: BROWSER_APP, development: true, asksConsent: true, log: () => {} });
const browser = await launchBrowser();
const people = new People(server);
let anna: TestPerson | undefined;
let peer = '';
const titles = Array.from({ length: ROUNDS + 1 }, (_, round) => `Letter ${round}`);

const annasPhone = await openPhone(browser, server.url);
const borisPhone = await openPhone(browser, server.url);
const contents = {
  anna: await people.phoneOf('Anna', ['Boris'], {}, async ({ at }, [boris]) => {
    anna = at;
    peer = boris!.at.key;
    await showLettersAtHome();
  }),
  boris: await people.phoneOf('Boris', ['Anna'], {}, showLettersAtHome),
};
await fillPhone(annasPhone, new URL(server.url), contents.anna);
await fillPhone(borisPhone, new URL(server.url), contents.boris);
await leaveLetters(
  annasPhone,
  peer,
  titles.map(title => ({ title, text: 'Now!', photos: 1 })),
);
const pages = [annasPhone, borisPhone];
for (const page of pages) await page.goto('/');

/** When the next letter is open, as the server has fixed it, and when a bare client knows that it is. */
async function openingHeard(known: ReadonlySet<string>): Promise<{ openAt: number; heardAt: number }> {
  const { ticket } = (await anna!.post('/api/events/ticket', {})).body;
  const events = new WebSocket(`${server.url.replace('http', 'ws')}/api/events`, [
    'rivu.events.v1',
    `rivu-ticket.${ticket}`,
  ]);
  return new Promise(resolve => {
    let isWaiting = false;
    const ask = async () => {
      isWaiting = false;
      const { serverTime, sessions } = (await anna!.get('/api/social/state')).body;
      const opened = sessions.find(
        ({ id, openAt }: { id: string; openAt?: number }) => !known.has(id) && openAt && openAt <= serverTime,
      );
      if (!opened) return;
      events.close();
      resolve({ openAt: opened.openAt, heardAt: Date.now() });
    };
    const hear = (event: Buffer) => {
      if (isWaiting || !event.includes('social')) return;
      isWaiting = true;
      setTimeout(ask, PAUSE_MS);
    };
    events.on('message', hear);
  });
}

const times: [bare: number, app: number][] = [];
const opened = new Set<string>();
for (const title of titles) {
  const ready = pages.map(async page => {
    await openJointLetters(page, page === annasPhone ? 'me' : 'peer');
    await page.getByRole('button', { name: new RegExp(`^${title}`) }).click();
    const seen = page.waitForFunction(() => document.querySelector('[data-testid=together-content]') && Date.now());
    await page.getByTestId('together-ready').click();
    return (await (await seen).jsonValue()) as number;
  });
  const { openAt, heardAt } = await openingHeard(opened);
  const seenAt = Math.max(...(await Promise.all(ready)));
  times.push([heardAt - openAt, seenAt - openAt]);
  for (const { id, openAt } of (await anna!.get('/api/social/state')).body.sessions) if (openAt) opened.add(id);
  await Promise.all(pages.map(page => page.reload()));
}
// The first round only warms the browser up.
times.shift();
judge('from the fixed moment to a letter open on both screens, against a bare client that hears of it', 1 / 1.5, times);
for (const page of pages) await page.close();

const mailbox = await openPhone(browser, server.url);
await mailbox.goto('/?gallery=support-letters&plain');
await mailbox.getByText('No. 1:', { exact: true }).waitFor();
const texts = await openBareTexts(browser, server.url);
const { work } = await compareFlings(texts, mailbox, 'down');
judge('500 letters are flung, against bare texts', 1 / 2, work);
await browser.close();
await server.close();
