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
  await press(boris, 'Позвонить');
  await press(anna, 'Отклонить');
});

browserTest(
  'a button leads to what was written without a network, which counts as read only then',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'] });
    const boris = await open('Boris', { account: true });
    await openChat(anna, 'Boris');
    await openChat(boris, 'Anna');
    await write(anna, 'Hello');
    await message(boris, 'Hello').waitFor();
    for (const place of ['in the chat', 'at home']) {
      await boris.context().setOffline(true);
      await write(boris, `Written ${place}`);
      for (let n = 1; n <= 9; n++) await write(anna, `Message ${n}, long enough to fill two lines of the bubble`);
      if (place === 'at home') await anna.getByRole('button', { name: 'К списку собеседников' }).click();
      await boris.context().setOffline(false);
      const late = message(boris, place);
      await late.getByRole('img', { name: 'Доставлено, не прочитано' }).waitFor();
      if (place === 'at home') await openChat(anna, 'Boris');
      await anna.getByRole('button', { name: 'Новое сообщение' }).click();
      await late.getByRole('img', { name: 'Прочитано', exact: true }).waitFor();
      const { y } = (await message(anna, place).boundingBox())!;
      expect(y, place).toBeGreaterThan(0);
    }
  },
  // The browser tells of each request that has failed.
  { expected: /ERR_INTERNET_DISCONNECTED/ },
);
