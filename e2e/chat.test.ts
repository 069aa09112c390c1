import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Locator, Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import { browserTest } from './browser-test';
import { message, messageField, write } from './chat-steps';
import { middleOf } from './finger';
import { openChat } from './home-steps';

browserTest('two people talk', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');

  // Far higher than the answers to it.
  await write(anna, 'Will you come on Saturday? '.repeat(12));
  await message(boris, 'Saturday').waitFor();
  await message(anna, 'Saturday').getByRole('img', { name: 'Прочитано' }).waitFor();

  // A mouse over the words answers them, as a finger does.
  const { x, y } = await middleOf(message(boris, 'Saturday'));
  await boris.mouse.move(x, y);
  // Sent together: a mouse that rests while the page is busy would count as a hold.
  await Promise.all([boris.mouse.down(), boris.mouse.move(x - 100, y, { steps: 10 })]);
  await boris.mouse.up();
  await write(boris, 'Yes, with cake');
  await message(anna, 'with cake').getByText('Will you come').waitFor();
  const bottomOf = async (place: Locator) => {
    const { y, height } = (await place.boundingBox())!;
    return y + height;
  };
  await expect
    .poll(async () => (await bottomOf(message(boris, 'with cake'))) <= (await bottomOf(messageField(boris))))
    .toBe(true);

  await message(anna, 'with cake').click({ button: 'right' });
  await anna.getByRole('button', { name: 'Реакция ❤️' }).click();
  await message(boris, 'with cake').getByLabel('❤️: собеседник').waitFor();

  // Whoever sends with the keys goes on writing: the button has become the one that records.
  await messageField(anna).fill('And with tea');
  await anna.getByRole('button', { name: 'Отправить' }).focus();
  await anna.keyboard.down('Enter');
  await message(anna, 'with tea').waitFor();
  // A key that stays down repeats itself.
  await anna.keyboard.press('Enter');
  expect(await messageField(anna).evaluate(field => field === document.activeElement)).toBe(true);
  expect(await messageField(anna).inputValue()).toBe('');

  await messageField(anna).fill('Half a th');
  await boris.getByText('пишет сообщение').waitFor();
  // What doesn't fit whole isn't taken.
  await anna.keyboard.insertText('ought '.repeat(1000));
  await anna.getByText('не больше 4 000 символов').waitFor();

  // “Back” closes the panel, and not the chat.
  await anna.getByRole('button', { name: 'Смайлики' }).click();
  await anna.getByText('Смайлики').waitFor();
  await anna.getByRole('button', { name: 'Смайлики', expanded: true }).waitFor();
  // The newest message stays in sight above it.
  await anna.waitForTimeout(300);
  await expect.poll(() => anna.getByRole('button', { name: 'В конец чата' }).count()).toBe(0);
  await anna.goBack();
  await anna.getByText('Смайлики').waitFor({ state: 'detached' });
  expect(await messageField(anna).isVisible()).toBe(true);

  await message(boris, 'Yes, with cake').click({ button: 'right' });
  await boris.getByRole('button', { name: 'Удалить' }).click();
  await boris.getByRole('button', { name: 'Удалить у всех' }).click();
  await message(anna, 'with cake').waitFor({ state: 'detached' });

  await anna.reload();
  await openChat(anna, 'Boris');
  await message(anna, 'Saturday').waitFor();
  expect(await message(anna, 'with cake').count()).toBe(0);
  expect(await messageField(anna).inputValue()).toBe('Half a th');
});

browserTest('below a link both see what it leads to, also after a new start', async ({ open }) => {
  const host = createServer((request, response) => {
    const isPage = request.url === '/tea';
    response.setHeader('Content-Type', isPage ? 'text/html' : 'image/png');
    response.end(
      isPage
        ? '<title>Tea</title><meta name="description" content="With cake"><meta property="og:image" content="icon.png">'
        : readFileSync('assets/app-icon/icon.png'),
    );
  });
  await new Promise<void>(resolve => host.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void host.close());
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  await write(anna, `Look: http://127.0.0.1:${(host.address() as AddressInfo).port}/tea`);

  const cardOn = (page: Page) => message(page, 'Look').getByRole('link', { name: 'Tea', exact: true });
  const seeCard = async (page: Page) => {
    const card = cardOn(page);
    await card.getByText('With cake').waitFor();
    await expect.poll(() => card.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1024);
  };
  await Promise.all([anna, boris].map(seeCard));
  await boris.reload();
  await openChat(boris, 'Anna');
  await seeCard(boris);
  const [page] = await Promise.all([boris.waitForEvent('popup'), cardOn(boris).press('Enter')]);
  await page.waitForURL('**/tea');
});
