import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { message, write } from './chat-steps';
import { openChat } from './home-steps';
import { openPhones } from './received-media';

const MINUTE = 60_000;

/** Sets the clock of a phone wrong, and starts the app anew. */
async function setClock(page: Page, ahead: number): Promise<void> {
  await page.addInitScript(ahead => {
    const real = Date.now;
    Date.now = () => real() + ahead;
  }, ahead);
  await page.reload();
}

/** The messages in the open chat, from top to bottom. */
const texts = async (page: Page) =>
  (await page.getByRole('group', { name: 'Действия с сообщением' }).allInnerTexts()).map(text => text.split('\n')[0]);

browserTest('two people write and call each other, though their clocks are 20 minutes apart', async stage => {
  const [anna, boris] = await openPhones(stage, 'Anna', 'Boris');
  await setClock(anna, -10 * MINUTE);
  await setClock(boris, 10 * MINUTE);
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  const talk = ['Question 1', 'Answer 1', 'Question 2', 'Answer 2'];
  for (const [place, text] of talk.entries()) {
    const [from, to] = place % 2 ? [boris, anna] : [anna, boris];
    await write(from, text);
    await message(to, text).waitFor();
  }
  for (const page of [anna, boris]) expect(await texts(page)).toEqual(talk);

  const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
  await press(anna, 'Позвонить');
  await press(boris, 'Отклонить');
  await press(boris, 'Позвонить ещё раз');
  await press(anna, 'Отклонить');
});
