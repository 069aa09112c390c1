import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { browserTest } from './browser-test';
import { drawnRows, restOfRows, watchDrawnRows } from './drawn-rows';
import { openChat } from './home-steps';
import { pick, twoChats } from './picked-files';

const HOUR = 3_600_000;

/** A photo or document that was sent long ago, and of which only the message is left. */
function sentFile(index: number): ChatMessage {
  const isPhoto = index % 5 !== 0;
  return {
    id: index.toString(16).padStart(32, '0'),
    from: 'peer',
    text: '',
    time: Date.now() - (3000 - index) * HOUR,
    status: 'delivered',
    attachment: {
      name: isPhoto ? `Photo ${index}.jpg` : `Plan ${index}.pdf`,
      mime: isPhoto ? 'image/jpeg' : 'application/pdf',
      kind: isPhoto ? 'image' : 'file',
      bytes: 1000,
      parts: 1,
      digest: 'a'.repeat(64),
    },
  };
}

async function sendFile(page: Page, name: string, text: string): Promise<void> {
  await pick(page, { name, mimeType: '', buffer: Buffer.from(text) });
  await page.getByRole('button', { name: 'Отправить (1)' }).click();
}

browserTest('a page that somebody sent is saved, never shown, and can be removed from the phone', async stage => {
  const [anna, boris] = await twoChats(stage);
  await sendFile(boris, 'Page.html', '<script>opener.document.title = document.title = "stolen"</script>');
  await anna.getByRole('button', { name: 'Открыть файл' }).waitFor();

  await anna.getByRole('button', { name: 'Профиль контакта' }).click();
  await anna.getByRole('button', { name: 'Файлы в переписке' }).click();
  const download = anna.waitForEvent('download');
  await anna.getByRole('button', { name: 'Открыть файл: Page.html' }).click();
  expect((await download).suggestedFilename()).toBe('Page.html');
  expect([anna.context().pages().length, await anna.title()]).toEqual([1, 'Rivu']);
  await anna.getByRole('button', { name: 'Назад к профилю' }).click();

  await sendFile(boris, 'Plan.txt', 'Towers');
  await anna.getByRole('button', { name: 'Открыть файл: Plan.txt' }).waitFor();
  await anna.getByRole('button', { name: 'Выбрать', exact: true }).click();
  await anna.getByRole('button', { name: 'Выбрать всё во вкладке' }).click();
  const shared: string[] = [];
  anna.on('download', file => shared.push(file.suggestedFilename()));
  // Where no other app can take them, they are saved.
  await anna.getByRole('button', { name: 'Поделиться' }).click();
  await expect.poll(() => shared).toEqual(['Plan.txt', 'Page.html']);
  await anna.getByRole('button', { name: 'Отмена' }).click();

  await anna.getByRole('button', { name: 'Действия с файлом: Page.html' }).click();
  await anna.getByRole('button', { name: 'Удалить', exact: true }).click();
  await anna.getByRole('button', { name: 'Удалить у меня' }).click();
  await anna.getByRole('button', { name: 'Открыть файл: Page.html' }).waitFor({ state: 'detached' });
  // The other file is still shown in the chat behind the card.
  await expect.poll(() => anna.getByText('Медиа удалены на этом устройстве.', { exact: true }).count()).toBe(1);
});

browserTest('of thousands of files few are drawn, and one more draws one', async ({ open }) => {
  const histories = { Boris: Array.from({ length: 2000 }, (_, index) => sentFile(index)) };
  const anna = await open('Anna', { account: true, contacts: ['Boris'], histories });
  const boris = await open('Boris', { account: true });
  await openChat(boris, 'Anna');
  await watchDrawnRows(anna);
  await openChat(anna, 'Boris');
  await anna.getByRole('button', { name: 'Профиль контакта' }).click();
  await anna.getByRole('button', { name: 'Файлы в переписке' }).click();
  await anna.getByRole('button', { name: 'Документы' }).click();
  const listed = anna.getByRole('button', { name: /^Открыть файл: / });
  await anna.getByRole('button', { name: 'Открыть файл: Plan 1995.pdf' }).waitFor();
  expect(await listed.count()).toBeLessThan(40);
  expect((await restOfRows(anna)).length).toBeGreaterThan(5);
  await sendFile(boris, 'New.txt', 'News');
  await anna.getByRole('button', { name: 'Открыть файл: New.txt' }).waitFor();
  expect(await drawnRows(anna)).toHaveLength(1);
  await anna.getByRole('button', { name: 'Открыть файл: Plan 1995.pdf' }).hover();
  await anna.mouse.wheel(0, 20_000);
  await anna.getByRole('button', { name: 'Показать ещё' }).click();
  await anna.getByRole('button', { name: 'Открыть файл: Plan 1695.pdf' }).waitFor();

  const last = anna.getByRole('button', { name: 'Открыть файл: Plan 1695.pdf' });
  await last.click({ button: 'right' });
  await anna.getByRole('button', { name: 'Удалить', exact: true }).click();
  // It is asked where they look, and they stay there.
  const question = anna.getByRole('heading', { name: 'Удалить выбранные файлы?' });
  expect((await question.boundingBox())!.y).toBeGreaterThan(0);
  await anna.getByRole('button', { name: 'Отмена' }).click();
  await last.click({ button: 'right' });
  await anna.getByRole('button', { name: 'Где в чате' }).click();
  await anna.getByText('Plan 1695.pdf').waitFor();
});
