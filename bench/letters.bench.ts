import type { Page } from 'playwright-core';
import { WebSocket } from 'ws';
import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { startServer } from '../server/start';
import type { TestPerson } from '../server/testing/test-person';
import { judge } from './compare';
import { buildPage } from './own-page';

const ROUNDS = 9;
/** So long a client waits after an event, in case there are more. */
const PAUSE_MS = 150;

/** The app without its screens. */
const APP = `
  import '@/platform/install-random';
  import { provideServices } from '@/app/start/services';
  import { waitAtLetter } from '@/chat/envelopes/joint-opening';
  import { keepLetters } from '@/chat/envelopes/keep-letters';
  import { socialRuntime } from '@/chat/envelopes/social-runtime';
  import { attachMessengerRuntime } from '@/chat/personal/messenger/messenger-runtime';
  import { nativeProfile } from '@/core/crypto/profile/native-profile';

  provideServices();
  let hub, keeper;
  const started = nativeProfile.initialize().then(() =>
    attachMessengerRuntime(state => {
      hub = state.hub;
      if (hub) keeper ??= keepLetters(hub);
      keeper?.update();
    }),
  );
  const until = find =>
    new Promise(resolve => {
      const look = () => {
        const found = find();
        if (!found) return setTimeout(look, 1);
        resolve(found);
      };
      look();
    });
  const letterCalled = title => socialRuntime.current().letters.find(letter => letter.title === title);

  globalThis.letters = {
    async write(title) {
      await started;
      const dialog = await until(() => [...(hub?.dialogs.values() ?? [])].find(({ initialized }) => initialized));
      await dialog.conversation.letters.sendSocial({ title, text: 'Now!', mode: 'together' });
    },
    /** Gives how long after the moment that the server has fixed the letter is open here. */
    async open(title) {
      await started;
      const letter = await until(() => letterCalled(title));
      await until(() => socialRuntime.current().state.sessions.find(({ id, delivered }) => id === letter.id && delivered));
      const leave = waitAtLetter(hub, letter, () => {});
      const { openedAt } = await until(() => letterCalled(title).openedAt && letterCalled(title));
      const late = Date.now() - openedAt;
      leave();
      return late;
    },
  };`;

const server = await startServer({ site: buildPage('letters', APP), development: true, log: () => {} });
const browser = await launchBrowser();
const people = new People(server);
let anna: TestPerson | undefined;
const pages: Page[] = [];
for (const [name, other] of [
  ['Anna', 'Boris'],
  ['Boris', 'Anna'],
] as const) {
  const page = await openPhone(browser, server.url);
  const content = await people.phoneOf(name, [other], {}, async ({ at }) => {
    anna ??= at;
  });
  await fillPhone(page, new URL(server.url), content);
  await page.goto('/');
  await page.waitForFunction(() => 'letters' in window);
  pages.push(page);
}

const { ticket } = (await anna!.post('/api/events/ticket', {})).body;
const events = new WebSocket(`${server.url.replace('http', 'ws')}/api/events`, [
  'rivu.events.v1',
  `rivu-ticket.${ticket}`,
]);

/** How long after that moment a bare client knows that the next letter is open. */
function openingHeard(known: ReadonlySet<string>): Promise<number> {
  return new Promise(resolve => {
    let isWaiting = false;
    const ask = async () => {
      isWaiting = false;
      const { serverTime, sessions } = (await anna!.get('/api/social/state')).body;
      const opened = sessions.find(
        ({ id, openAt }: { id: string; openAt?: number }) => !known.has(id) && openAt && openAt <= serverTime,
      );
      if (!opened) return;
      events.off('message', hear);
      resolve(Date.now() - opened.openAt);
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
for (let round = 0; round <= ROUNDS; round++) {
  const title = `Letter ${round}`;
  const { sessions } = (await anna!.get('/api/social/state')).body;
  const bare = openingHeard(new Set(sessions.map(({ id }: { id: string }) => id)));
  // biome-ignore lint/suspicious/noExplicitAny: the page's own names
  await pages[0]!.evaluate(title => (window as any).letters.write(title), title);
  // biome-ignore lint/suspicious/noExplicitAny: the page's own names
  const late = pages.map(page => page.evaluate(title => (window as any).letters.open(title), title));
  times.push([await bare, Math.max(...(await Promise.all(late)))]);
}
// The first round only warms the browser up.
times.shift();
judge('from the fixed moment to a letter open on both sides, against a bare client that hears of it', 1 / 1.5, times);
events.close();
await browser.close();
await server.close();
