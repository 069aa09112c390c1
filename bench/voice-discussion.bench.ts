/*
 * Counts the pictures a page misses while one more message is written, in a chat of 100 messages
 * and in one of 10,000. Both histories consist of voice discussions and are stored before the app
 * loads. Each round opens the two chats in turn, lets them settle, and writes under the watch that
 * `watchPictures` has set up. The counts go to `judge` in pairs, the short chat first.
 */
import { randomBytes } from 'node:crypto';
import type { Page } from 'playwright-core';
import { idOf } from '@/basics/numbered-ids.fixture';
import { voiceDiscussionQuote } from '@/core/formats/voice-discussion.words';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import type { ChatMessage } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { message, write } from '../e2e/chat-steps';
import { openChat } from '../e2e/home-steps';
import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import { judge } from './compare';
import { timePictures, watchPictures } from './lost-pictures';

const ROUNDS = 7;
const LENGTHS: { readonly [contact: string]: number } = { Boris: 100, Clara: 10_000 };
const QUESTION = voiceDiscussionQuote({ kind: 'question', atMs: 14_000 }, 'ru');

/** Voice messages, each with a question about a moment and two answers. */
function talk(count: number, own: string, peer: string): ChatMessage[] {
  const now = Date.now();
  const id = (index: number) => idOf(index + 1);
  return Array.from({ length: count }, (_, index): ChatMessage => {
    // Every four messages form one discussion. Index 4 is a voice message, 5 asks about it, and 6
    // and 7 both answer 5: 6 - 2 + 1 and 7 - 3 + 1.
    const place = index % 4;
    // Oldest first, a minute apart, with the last one a minute old, so a message written now comes
    // after all of them.
    const time = now - (count - index) * 60_000;
    const common = { id: id(index), time, status: 'delivered', readAt: now, readReceiptSent: true } as const;
    const voice = { mime: 'audio/mp4', duration: 60_000, bytes: 9000 } as const;
    if (place === 0) return { ...common, from: 'peer', text: 'Голосовое сообщение', voice };
    if (place === 1) {
      // The quote is not the text of the voice message but QUESTION, which carries the moment, 14
      // seconds in.
      return { ...common, from: 'me', text: 'What?', replyTo: { id: id(index - 1), author: peer, text: QUESTION } };
    }
    return {
      ...common,
      from: 'peer',
      text: 'That',
      replyTo: { id: id(index - place + 1), author: own, text: 'What?' },
    };
  });
}

await buildBrowserApp();
const server = await startServer({ site: BROWSER_APP, development: true, asksConsent: true, log: () => {} });
const browser = await launchBrowser();
const page = await openPhone(browser, server.url);
const phone = await new People(server).phoneOf('Anna', Object.keys(LENGTHS), {}, async ({ at, vault }, others) => {
  for (const { at: other } of others) {
    // Serves both as the key of the row and as an argument of `writeLocalHistory`, so both need
    // the same string.
    const path = `roda.history.v1:${at.key}:${other.key}:vps-relay`;
    const messages = talk(LENGTHS[other.name]!, at.key, other.key);
    await keyValueStore.setItem(path, writeLocalHistory(path, messages, vault.identity, randomBytes));
  }
});
await fillPhone(page, new URL(server.url), phone);
await page.goto('/');

async function writeOne(page: Page): Promise<void> {
  await write(page, 'One more');
  // Every round leaves another message with this text, so only the last one can be the new one.
  await message(page, 'One more').last().waitFor();
  // Until it has left, and the server has told of it.
  await page.waitForTimeout(1000);
}

await watchPictures(page);
const losses: [short: number, long: number][] = [];
for (let round = 0; round <= ROUNDS; round++) {
  const lost: number[] = [];
  for (const name of Object.keys(LENGTHS)) {
    await openChat(page, name);
    // Leaves the opening of the chat out of the count.
    await page.waitForTimeout(2000);
    lost.push((await timePictures(page, writeOne)).late);
    await page.getByRole('button', { name: 'К списку собеседников' }).click();
  }
  // The first opening reads the history.
  if (round) losses.push(lost as [number, number]);
}
judge('pictures missed with one more message after 10,000 in voice discussions, against 100', 1 / 2, losses);
await browser.close();
await server.close();
