import type { ChatMessage } from '@/model/messages/message-records';
import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import { judge } from './compare';
import { compareFlings, openBareTexts } from './flung-list';
import { SLOWDOWN } from './lost-pictures';

const ROUNDS = 21;
const words = 'we could go to the lake on Sunday if it does not rain and take the old boat'.split(' ');

/** A chat whose last message is `newest`. */
function talk(count: number, newest: string): ChatMessage[] {
  const now = Date.now();
  return Array.from({ length: count }, (_, index) => ({
    id: (index + 1).toString(16).padStart(32, '0'),
    from: index % 3 ? 'me' : 'peer',
    text: index === count - 1 ? newest : words.slice(0, 1 + (index % words.length)).join(' '),
    time: now - (count - index) * 600_000,
    status: 'delivered',
    readAt: now,
    readReceiptSent: true,
  }));
}

/** With answers, reactions, large emoji and addresses among the texts. */
function mixed(messages: ChatMessage[]): ChatMessage[] {
  return messages.map((message, index) => {
    if (index === messages.length - 1) return message;
    const { id, text } = message;
    if (index % 5 === 1) return { ...message, replyTo: { id, author: 'a'.repeat(64), text } };
    if (index % 5 === 2) return { ...message, reactions: { peer: { id, emoji: '❤️', time: message.time } } };
    if (index % 10 === 3) return { ...message, text: '🎉🎉' };
    if (index % 10 === 8) return { ...message, text: `${text}: www.lake.example/boats` };
    return message;
  });
}

await buildBrowserApp();
const server = await startServer({ site: BROWSER_APP, development: true, asksConsent: true, log: () => {} });
const browser = await launchBrowser();
const page = await openPhone(browser, server.url);
const histories = {
  Boris: talk(100, 'The end with Boris'),
  Clara: talk(10_000, 'The end with Clara'),
  Dora: mixed(talk(2000, 'The end with Dora')),
};
await fillPhone(page, new URL(server.url), await new People(server).phoneOf('Anna', Object.keys(histories), histories));
await page.goto('/');

/** Milliseconds from the press on a contact until the newest message is seen. */
async function timeOpening(name: string): Promise<number> {
  const button = page.getByRole('button', { name: `Открыть диалог: ${name}` }).last();
  const time = await button.evaluate(async (element, newest) => {
    const start = performance.now();
    (element as HTMLElement).click();
    for (;;) {
      const rows = [...document.querySelectorAll('[role=group]')];
      const row = rows.find(({ textContent }) => textContent?.includes(newest));
      if (row?.checkVisibility({ opacityProperty: true })) return performance.now() - start;
      await new Promise(requestAnimationFrame);
    }
  }, `The end with ${name}`);
  await page.getByRole('button', { name: 'К списку собеседников' }).click();
  await button.waitFor();
  return time;
}

// The first opening reads the history.
for (const name of ['Boris', 'Clara']) await timeOpening(name);
await page.waitForTimeout(3000);
const device = await page.context().newCDPSession(page);
await device.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
const times: [short: number, long: number][] = [];
for (let round = 0; round < ROUNDS; round++) times.push([await timeOpening('Boris'), await timeOpening('Clara')]);
judge('a chat of 10,000 messages is opened, against one of 100', 1 / 1.5, times);

const bare = await openBareTexts(browser, server.url);
await device.send('Emulation.setCPUThrottlingRate', { rate: 1 });
// A mouse would stay over the rows, which follow it while they pass.
await page.getByRole('button', { name: 'Открыть диалог: Dora' }).last().tap();
await page.getByText('The end with Dora').waitFor();
judge('2,000 messages are flung, against as many bare texts', 1 / 1.5, await compareFlings(bare, page, 'up'));
await browser.close();
await server.close();
