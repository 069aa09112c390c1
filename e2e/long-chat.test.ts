import { expect } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { browserTest } from './browser-test';
import { message, write } from './chat-steps';
import { openChat } from './home-steps';

const HOUR = 3_600_000;
const words = 'we could go to the lake on Sunday if it does not rain and take the old boat'.split(' ');

/** A chat of `count` messages, one an hour, up to an hour ago. */
function talk(count: number): ChatMessage[] {
  const now = Date.now();
  return Array.from({ length: count }, (_, index) => ({
    id: (index + 1).toString(16).padStart(32, '0'),
    from: index % 3 ? 'me' : 'peer',
    text: `No. ${index + 1}: ${words.slice(0, 1 + (index % words.length)).join(' ')}`,
    time: now - (count - index) * HOUR,
    status: 'delivered',
    readAt: now,
    readReceiptSent: true,
  }));
}

browserTest('a chat of 5,000 messages is searched, and stands still while others write', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'], histories: { Boris: talk(5000) } });
  const boris = await open('Boris', { account: true });
  await openChat(anna, 'Boris');
  await message(anna, 'No. 5000:').waitFor();

  await anna.getByRole('button', { name: 'Поиск в переписке' }).click();
  await anna.getByRole('textbox', { name: 'Поиск в переписке' }).fill('no. 77');
  await anna.getByText('11 из 11').waitFor();
  await message(anna, 'No. 779:').waitFor();
  await anna.getByRole('button', { name: 'Предыдущее совпадение' }).click();
  await message(anna, 'No. 778:').waitFor();
  await anna.getByRole('button', { name: 'Закрыть поиск' }).click();

  await openChat(boris, 'Anna');
  const place = () => message(anna, 'No. 778:').boundingBox();
  await anna.waitForTimeout(500);
  const before = await place();
  for (let count = 1; count <= 10; count++) await write(boris, `news (${count})`);
  await boris.waitForTimeout(3000);
  expect(await place()).toEqual(before);
  await anna.getByRole('button', { name: 'В конец чата' }).click();
  await message(anna, 'news (10)').waitFor();
});

browserTest(
  'what moves a chat without a finger, as a key that is held down, leads up to the first message',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris'], histories: { Boris: talk(1500) } });
    await openChat(anna, 'Boris');
    const rows = message(anna, 'No. ');
    await rows.first().waitFor();
    // The browser's own search finds what is in sight already.
    const place = () => message(anna, 'No. 1500:').boundingBox();
    const before = await place();
    expect(await anna.evaluate('find("No. 1500:")')).toBe(true);
    expect(await place()).toEqual(before);

    const goUp = async () => {
      await rows.first().evaluate(row => {
        for (let around = row.parentElement; around; around = around.parentElement) around.scrollTop = 0;
      });
      return message(anna, 'No. 1:').count();
    };
    await expect.poll(goUp).toBe(1);

    // What was found is held in its place until its reader goes on, also with the Tab key.
    await anna.getByRole('button', { name: 'Поиск в переписке' }).click();
    await anna.getByRole('textbox', { name: 'Поиск в переписке' }).fill('no. 900');
    const found = message(anna, 'No. 900:');
    await found.locator('[tabindex="0"]').or(found).first().focus();
    for (let count = 0; count < 30; count++) await anna.keyboard.press('Shift+Tab');
    await anna.getByRole('button', { name: 'Закрыть поиск' }).click();
    await anna.waitForTimeout(1000);
    // It is no longer even drawn.
    await expect.poll(() => found.count()).toBe(0);
  },
);

browserTest('photos that fly past on a slow phone are drawn once the chat stands still', async ({ open }) => {
  const attachment = {
    name: 'a.jpg',
    mime: 'image/jpeg',
    kind: 'image',
    bytes: 9,
    parts: 1,
    digest: 'a'.repeat(64),
  } as const;
  const history = talk(400).map((said, index) => (index % 4 ? said : { ...said, text: 'Фото', attachment }));
  const anna = await open('Anna', { account: true, contacts: ['Boris'], histories: { Boris: history } });
  await openChat(anna, 'Boris');
  const photos = anna.getByRole('button', { name: 'Открыть фото' });
  await photos.last().waitFor();
  const drawn = await anna.evaluateHandle(() => {
    const known = new Set<Element>();
    const look = () => {
      for (const photo of document.querySelectorAll('[aria-label="Открыть фото"]')) known.add(photo);
    };
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
    return known;
  });
  const device = await anna.context().newCDPSession(anna);
  await device.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  await device.send('Input.synthesizeScrollGesture', { x: 200, y: 450, yDistance: 24_000, speed: 5000 });
  // Some fifty have passed. Those of the beginning count, and on a busy machine those of the end.
  expect(await drawn.evaluate(({ size }) => size)).toBeLessThan(20);
  await photos.last().waitFor();
});
