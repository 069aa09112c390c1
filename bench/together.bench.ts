/*
 * Measures two openings in the built app: a chat full of questions about photos against a plain
 * one, and one event among many against the only one. Each `Talk` makes the entries for one
 * contact, which are stored as that contact's history before the page loads the app. After that
 * each round presses the real buttons and waits until a known text is visible. Every pair holds
 * the plain case first, as `judge` gets them.
 */
import { randomBytes } from 'node:crypto';
import type { Locator } from 'playwright-core';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { advanceExperiment, createExperiment } from '@/model/activities/experiment/steps';
import { buildExperimentIndex } from '@/model/activities/experiment/threads';
import type { ToolEntry } from '@/model/activities/packet-text';
import { createPhotoChat, start } from '@/model/activities/photo-point/chat.fixture';
import type { ChatMessage } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import { judge } from './compare';

const ROUNDS = 15;
const THREADS = 200;
const EVENTS = 50;
const TASKS = 20;

type Talk = (own: string, peer: string) => ToolEntry[];

/**
 * As many calls as in `questions`, so that the two chats differ in kind and not in length: 600
 * texts and 200 photos here, 200 times a photo, two questions and a decision there.
 */
const plainPhotos: Talk = (own, peer) => {
  const chat = createPhotoChat();
  for (let count = 0; count < 3 * THREADS; count++) chat.say(own);
  // Photos are what one sees of questions: so here, too, they come last.
  for (let count = 0; count < THREADS; count++) chat.photo(peer, `Photo ${count}`);
  return chat.entries;
};

/** Photos with three answers each. */
const questions: Talk = (own, peer) => {
  const chat = createPhotoChat();
  for (let count = 0; count < THREADS; count++) {
    const root = chat.root(peer, `Photo ${count}`);
    for (const x of [0.1, 0.2]) chat.ask(own, root, { x, y: 0.5 });
    chat.decide(own, 'agree', root, root, start);
  }
  return chat.entries;
};

/** So many events, and else texts. */
const events =
  (wanted: number): Talk =>
  (own, peer) => {
    const chat = createPhotoChat();
    const people = [own, peer].map(publicKey => ({ publicKey }));
    for (let count = 1; count <= EVENTS; count++) {
      // The events are the last ones. With 1 wanted only count 50 is an event, with 50 wanted all
      // are, so the card at the end of the chat is event 50 in both.
      const isEvent = count > EVENTS - wanted;
      const titles = Array.from({ length: TASKS }, (_, task) => `Task ${task}`);
      const first = createExperiment('surprise', `Event ${count}`, '', titles.slice(0, 8), people, peer);
      const steps = [chat.say(peer, { text: isEvent ? encodeExperiment(first) : 'Some text' })];
      // The first packet carries 8 of the 20 titles and the other 12 follow one by one. A place
      // without an event says 12 texts instead, which keeps both chats at 50 times 13 entries.
      for (const text of titles.slice(8)) {
        if (!isEvent) {
          chat.say(own);
          continue;
        }
        // Each step is made from the thread as it stands after the earlier ones, so the index is
        // built anew every time. `steps` holds a single event, hence the first thread is the right
        // one.
        const [thread] = buildExperimentIndex(steps, people).threads.values();
        const { packet, options } = advanceExperiment(thread!, own, { action: 'add', text });
        steps.push(chat.say(own, { text: encodeExperiment(packet), ...options }));
      }
    }
    return chat.entries;
  };

const talks: { readonly [contact: string]: Talk } = {
  Boris: plainPhotos,
  Clara: questions,
  Dora: events(1),
  Elsa: events(EVENTS),
};

await buildBrowserApp();
const server = await startServer({ site: BROWSER_APP, development: true, asksConsent: true, log: () => {} });
const browser = await launchBrowser();
const page = await openPhone(browser, server.url);
const phone = await new People(server).phoneOf('Anna', Object.keys(talks), {}, async ({ at, vault }, others) => {
  for (const { at: other } of others) {
    const said = talks[other.name]!(at.key, other.key);
    const now = Date.now();
    const messages = said.map(({ author, message }, index): ChatMessage => {
      // One minute apart and in order: the last of the talk is two minutes old, and the closing
      // message below is from now.
      const time = now - (said.length - index + 1) * 60_000;
      // Spread after the message, so it wins over what the fixture has set: all of it counts as
      // read, with the receipt sent.
      const read = { readAt: now, readReceiptSent: true };
      return { ...(message as ChatMessage), ...read, time, from: author === at.key ? 'me' : 'peer' };
    });
    // The text names the contact, so `openChat` cannot take the end of another chat for this one.
    const end = { id: 'e'.repeat(32), from: 'me', text: `The end with ${other.name}`, time: now, status: 'delivered' };
    // The same string is the key of the row and an argument of `writeLocalHistory`; the two must
    // agree.
    const path = `roda.history.v1:${at.key}:${other.key}:vps-relay`;
    const whole = [...messages, end as ChatMessage];
    await keyValueStore.setItem(path, writeLocalHistory(path, whole, vault.identity, randomBytes));
  }
});
await fillPhone(page, new URL(server.url), phone);
await page.goto('/');

/** Milliseconds from a press on `button` until one of the places that `selector` names says `text`. */
const timeUntil = (button: Locator, selector: string, text: string): Promise<number> =>
  button.evaluate(
    async (element, [selector, text]) => {
      // The clock runs inside the page, so the way between the driver and the browser is not
      // counted.
      const begin = performance.now();
      (element as HTMLElement).click();
      for (;;) {
        const places = [...document.querySelectorAll(selector)];
        const place = places.find(({ textContent }) => textContent?.includes(text));
        // Text that is there but still fully transparent does not count as shown. The check is
        // made once a frame, so the result is no finer than that.
        if (place?.checkVisibility({ opacityProperty: true })) return performance.now() - begin;
        await new Promise(requestAnimationFrame);
      }
    },
    [selector, text] as const,
  );

const openChat = (name: string) =>
  timeUntil(
    page.getByRole('button', { name: `Открыть диалог: ${name}` }).last(),
    '[role=group]',
    `The end with ${name}`,
  );
const leaveChat = () => page.getByRole('button', { name: 'К списку собеседников' }).click();

const chats: [plain: number, asked: number][] = [];
for (let round = 0; round <= ROUNDS; round++) {
  const times = [];
  for (const name of ['Boris', 'Clara']) {
    times.push(await openChat(name));
    await leaveChat();
  }
  // The first opening reads the history.
  if (round) chats.push(times as [number, number]);
}
judge(`a chat with ${THREADS} questions about photos is opened, against plain photos and texts`, 1 / 1.3, chats);

const plans: [only: number, many: number][] = [];
for (let round = 0; round <= ROUNDS; round++) {
  const times = [];
  for (const name of ['Dora', 'Elsa']) {
    await openChat(name);
    const open = page.getByTestId('surprise-card-open').last();
    await open.waitFor();
    // The chat itself still draws its older messages.
    await page.waitForTimeout(700);
    // Task 19 is the title added last, so a plan that shows only its first packet does not end the
    // wait.
    times.push(await timeUntil(open, '[data-testid^=experiment-role]', `Task ${TASKS - 1}`));
    await page.getByTestId('experiment-close').click();
    // `timeUntil` searches the whole document: a plan still closing would already say the text and
    // end the next measurement at once.
    await page.getByTestId('experiment-close').waitFor({ state: 'detached' });
    await leaveChat();
  }
  if (round) plans.push(times as [number, number]);
}
judge(`one of ${EVENTS} events is opened, against the only one of a chat`, 1 / 1.5, plans);
await browser.close();
await server.close();
