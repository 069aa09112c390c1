import { expect } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import type { ChatMessage } from '@/model/messages/message-records';
import { browserTest } from './browser-test';
import { button, press } from './buttons';
import { message, messageField, write } from './chat-steps';
import { drawnRows, restOfRows, watchDrawnRows } from './drawn-rows';
import { fingerOf, middleOf } from './finger';
import { openChat } from './home-steps';
import { choose, drawPhotos, pick } from './picked-files';

const said = (text: string, number = 1): ChatMessage => ({
  id: idOf(number),
  from: 'peer',
  text,
  time: Date.now() - 3_600_000 + number,
  status: 'delivered',
  readAt: Date.now(),
  readReceiptSent: true,
});

browserTest('what was typed and quoted for one person never lands with another', async ({ open }) => {
  const anna = await open('Anna', {
    account: true,
    contacts: ['Boris', 'Clara'],
    histories: { Boris: [said('Where is the cake?')], Clara: [said('Hello')] },
    width: 1000,
  });
  const own: ChatMessage = { ...said('Where is the key?'), from: 'me' };
  const boris = await open('Boris', { account: true, contacts: ['Anna'], histories: { Anna: [own] } });
  const clara = await open('Clara', { account: true });
  await openChat(boris, 'Anna');
  await openChat(clara, 'Anna');
  await openChat(anna, 'Boris');
  await message(anna, 'the cake').click({ button: 'right' });
  await anna.getByRole('button', { name: 'Ответить' }).click();
  await messageField(anna).fill('Eaten, but tell nobody');

  // The other chat is opened in the moment in which the text leaves.
  const [send, other] = await Promise.all([
    anna.getByRole('button', { name: 'Отправить' }).elementHandle(),
    anna.getByRole('button', { name: 'Открыть диалог: Clara' }).last().elementHandle(),
  ]);
  await anna.evaluate(
    buttons => {
      for (const button of buttons) (button as HTMLElement).click();
    },
    [send, other],
  );
  await message(anna, 'Hello').waitFor();
  expect(await messageField(anna).inputValue()).toBe('');
  expect(await anna.getByRole('button', { name: 'Отменить ответ' }).count()).toBe(0);
  await write(anna, 'Hello Clara');
  // The field has kept the keyboard.
  await anna.keyboard.type('How are you?');
  await anna.getByRole('button', { name: 'Отправить' }).click();

  // A quote puts no other words into his mouth than those he has written.
  await message(boris, 'tell nobody').getByText('Where is the key?').waitFor();
  await message(clara, 'Hello Clara').waitFor();
  await message(clara, 'How are you?').waitFor();
  expect(await message(clara, 'cake').count()).toBe(0);
  expect(await message(clara, 'tell nobody').count()).toBe(0);
});

browserTest('a new message draws one row, and typing draws none', async ({ open }) => {
  const history = Array.from({ length: 40 }, (_, index) => said(`No. ${index + 1}`, index + 1));
  const anna = await open('Anna', { account: true, contacts: ['Boris'], histories: { Boris: history } });
  const boris = await open('Boris', { account: true });
  await watchDrawnRows(anna);
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  await message(anna, 'No. 40').waitFor();
  expect((await restOfRows(anna)).length).toBeGreaterThan(5);

  await messageField(boris).fill('Here is');
  await anna.getByText('пишет сообщение').waitFor();
  await messageField(anna).pressSequentially('What is');
  expect(await drawnRows(anna)).toEqual([]);

  await write(boris, 'Here is news');
  await message(anna, 'Here is news').waitFor();
  expect(await restOfRows(anna)).toHaveLength(1);

  await write(anna, 'What is it?');
  await message(boris, 'What is it?').waitFor();
  await message(anna, 'What is it?').getByRole('img', { name: 'Прочитано' }).waitFor();
  expect(await drawnRows(anna)).toHaveLength(1);
});

browserTest('whoever holds the background chooses what the chat stands on', async ({ open }) => {
  const histories = { Boris: [said('Hello')] };
  const anna = await open('Anna', { account: true, contacts: ['Boris'], histories });
  await openChat(anna, 'Boris');
  const finger = await fingerOf(anna);
  const { x, y, width } = (await message(anna, 'Hello').boundingBox())!;
  const editor = anna.getByRole('heading', { name: 'Обои этого чата' });

  await finger.press({ x: x + 30, y: y + 30 });
  await anna.getByRole('button', { name: 'Ответить' }).waitFor();
  await anna.waitForTimeout(300);
  await finger.lift();
  expect(await editor.count()).toBe(0);
  await anna.keyboard.press('Escape');
  await anna.getByRole('button', { name: 'Ответить' }).waitFor({ state: 'detached' });

  await finger.press({ x: x + width + 60, y: y - 100 });
  await editor.waitFor();
  await finger.lift();
  await choose(anna, 'Выбрать обои', await drawPhotos(anna, 1));
  await anna.getByRole('button', { name: 'Использовать фото' }).click();
  await editor.waitFor({ state: 'detached' });
  const wallpaper = anna.locator('img[src^="data:image/jpeg"]').first();
  await wallpaper.waitFor();
  await anna.reload();
  await openChat(anna, 'Boris');
  await wallpaper.waitFor();
});

browserTest('messages shine through the message field only while one goes back through them', async ({ open }) => {
  const lines = Array.from({ length: 60 }, (_, number) => said(`Line ${number + 1}\nand more of it`, number + 1));
  const anna = await open('Anna', { account: true, contacts: ['Boris'], histories: { Boris: lines } });
  await openChat(anna, 'Boris');
  const field = (await messageField(anna).boundingBox())!;
  const behindField = () =>
    anna.evaluate(({ x, y, width, height }) => {
      // Both sides of the chat, and more than the gap between two messages.
      const places = [x, x + width].flatMap(left => [y, y + height / 2].map(top => [left, top] as const));
      return places
        .flatMap(([left, top]) => document.elementsFromPoint(left, top))
        .some(({ textContent }) => /^Line \d+\D*$/.test(textContent ?? ''));
    }, field);
  await anna.mouse.move(field.x, field.y - 300);
  const goBack = async () => {
    await anna.mouse.wheel(0, -80);
    await anna.waitForTimeout(50);
  };
  await message(anna, 'Line 60').waitFor();
  await goBack();
  await goBack();
  expect(await behindField()).toBe(false);
  let isSeen = false;
  for (let step = 0; step < 50 && !isSeen; step++) {
    await goBack();
    isSeen = await behindField();
  }
  expect(isSeen).toBe(true);
  await expect.poll(behindField).toBe(false);
});

browserTest('whoever chooses or answers a message keeps it before their eyes', async ({ open }) => {
  const lines = Array.from({ length: 40 }, (_, index) => said(`No. ${index + 1}!`, index + 1));
  const photos = [0, 1, 2].map((index): ChatMessage => {
    const album = { id: idOf(90), index, count: 3 };
    const file = { name: 'a.jpg', mime: 'image/jpeg', bytes: 9, parts: 1, digest: 'a'.repeat(64) };
    return { ...said('Фото', 50 + index), attachment: { ...file, kind: 'image', album } };
  });
  const histories = { Boris: [...lines, ...photos, said('Nice?', 60)] };
  const anna = await open('Anna', { account: true, contacts: ['Boris'], histories });
  await openChat(anna, 'Boris');
  const place = async (text: string) =>
    Math.round((await anna.getByText(text, { exact: true }).last().boundingBox())?.y ?? 0);
  await message(anna, 'No. 40!').waitFor();
  const chosen = await place('No. 40!');
  await message(anna, 'No. 40!').click({ button: 'right' });
  await press(anna, 'Выбрать');
  // The photos unfold below it.
  await anna.getByText('Выбрано: 1').waitFor();
  await anna.waitForTimeout(300);
  await expect.poll(async () => Math.abs((await place('No. 40!')) - chosen)).toBeLessThan(10);
  await press(anna, 'Отменить выбор');
  await expect.poll(() => place('No. 40!')).toBe(chosen);

  await anna.mouse.move(200, 400);
  await anna.mouse.wheel(0, -1500);
  await message(anna, 'No. 20!').click({ button: 'right' });
  await press(anna, 'Ответить');
  await messageField(anna).click();
  await anna.waitForTimeout(300);
  await expect.poll(() => place('No. 20!')).toBeGreaterThan(0);
  await anna.keyboard.type('Yes');
  await press(anna, 'Отправить');
  await message(anna, 'Yes').waitFor();
});

browserTest('a menu leaves the chat where it is, and not where a photo was looked at before', async ({ open }) => {
  const lines = Array.from({ length: 40 }, (_, index) => said(`No. ${index + 1}!`, index + 1));
  const anna = await open('Anna', { account: true, contacts: ['Boris'], histories: { Boris: lines } });
  await openChat(anna, 'Boris');
  await pick(anna, await drawPhotos(anna, 1));
  await press(anna, 'Отправить (1)');
  const photo = button(anna, 'Открыть фото');
  await photo.getByLabel('photo-0.jpg').waitFor();
  const finger = await fingerOf(anna);
  await finger.tap(await middleOf(photo));
  await press(anna, 'Закрыть просмотр');
  const isFocused = () => anna.evaluate(() => document.activeElement?.ariaLabel);
  await expect.poll(isFocused).toBe('Открыть фото');

  await finger.swipe({ x: 200, y: 300 }, { x: 200, y: 800 });
  const place = async () => (await message(anna, 'No. 30!').boundingBox())?.y;
  await finger.press(await middleOf(message(anna, 'No. 30!')));
  await button(anna, 'Ответить').waitFor();
  await finger.lift();
  const before = await place();
  await anna.getByRole('button', { name: /❤️/ }).click();
  await expect.poll(isFocused).toBe('Открыть фото');
  expect(await place()).toBe(before);
});
