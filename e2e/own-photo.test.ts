import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { openNewGroup } from './group-steps';
import { openChat, openSettings } from './home-steps';
import { choose, type PickedFile } from './picked-files';

/** A photo of a phone's size: red on the left, blue on the right. */
async function drawPhoto(page: Page): Promise<PickedFile> {
  const content = await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(2400, 1800);
    const pen = canvas.getContext('2d')!;
    pen.fillStyle = 'red';
    pen.fillRect(0, 0, 1200, 1800);
    pen.fillStyle = 'blue';
    pen.fillRect(1200, 0, 1200, 1800);
    const photo = await canvas.convertToBlob({ type: 'image/jpeg' });
    return [...new Uint8Array(await photo.arrayBuffer())];
  });
  return { name: 'photo.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(content) };
}

/** The colour at the left and at the right edge of a picture, and its size. */
function look(page: Page, name: string): Promise<unknown> {
  return page
    .getByRole('img', { name })
    .locator('img')
    .or(page.locator(`img[alt="${name}"]`))
    .last()
    .evaluate(async picture => {
      const { src } = picture as HTMLImageElement;
      const drawn = await createImageBitmap(await (await fetch(src)).blob());
      const pen = new OffscreenCanvas(drawn.width, drawn.height).getContext('2d')!;
      pen.drawImage(drawn, 0, 0);
      const colour = (x: number) => {
        const [red, , blue] = pen.getImageData(x, 50, 1, 1).data;
        return red! > blue! ? 'red' : 'blue';
      };
      return [drawn.width, drawn.height, colour(10), colour(drawn.width - 10)];
    });
}

browserTest('the own photo is cut, and contacts see it whatever they noted meanwhile', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await openChat(boris, 'Anna');
  await boris.getByRole('button', { name: 'Профиль контакта' }).click();
  await boris.getByRole('button', { name: 'Изменить' }).click();
  await boris.getByRole('textbox', { name: 'Телефон контакта' }).fill('+7 900 000-00-00');

  await openSettings(anna);
  await anna.getByRole('button', { name: 'Как меня видят пользователи' }).click();
  await anna.getByRole('button', { name: 'Изменить' }).click();
  // A small file that would unfold to 3.6 GB.
  const header = Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\x75\x30\0\0\x75\x30'.padEnd(99, '\0'), 'latin1');
  await choose(anna, 'Галерея', { name: 'bomb.png', mimeType: 'image/png', buffer: header });
  await anna.getByRole('alert').waitFor();
  await choose(anna, 'Галерея', await drawPhoto(anna));
  await anna.getByRole('button', { name: 'Увеличить фото' }).click();
  // To the left edge, all of which is red.
  const frame = (await anna.getByLabel('Область кадрирования').boundingBox())!;
  const [x, y] = [frame.x + frame.width / 2, frame.y + frame.height / 2];
  await anna.mouse.move(x, y);
  await anna.mouse.down();
  await anna.mouse.move(x + 120, y, { steps: 4 });
  await anna.mouse.up();
  await anna.getByRole('button', { name: 'Использовать фото' }).click();
  await anna.getByRole('button', { name: 'Фото: Anna' }).waitFor();

  await boris.locator('img[alt="Фото: Anna"]').first().waitFor({ state: 'attached' });
  await boris.getByRole('button', { name: 'Сохранить контакт' }).click();
  await boris.getByText('+7 900 000-00-00').waitFor();
  expect(await look(boris, 'Фото: Anna')).toEqual([320, 320, 'red', 'blue']);
});

browserTest('contacts see the cover, and no longer once it is gone', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await openNewGroup('Weekend', anna, { Boris: boris });
  for (const page of [anna, boris]) await page.getByRole('button', { name: 'К общим чатам' }).click();
  const openCard = async () => {
    await boris.getByRole('tab', { name: 'Чаты', exact: true }).click();
    await openChat(boris, 'Anna');
    await boris.getByRole('button', { name: 'Профиль контакта' }).click();
  };
  await openCard();
  await openSettings(anna);
  await choose(anna, 'Выбрать фото', await drawPhoto(anna));
  await anna.getByRole('button', { name: 'Использовать фото' }).click();
  // It isn't stored yet.
  await anna.getByRole('button', { name: 'Убрать' }).waitFor();
  await anna.getByRole('tab', { name: 'Чаты', exact: true }).click();
  await anna.getByRole('button', { name: 'Отмена' }).click();
  await anna.getByRole('button', { name: 'Сохранить', exact: true }).click();
  await anna.getByText('Обложка сохранена.').waitFor();
  const cover = boris.locator('img[alt="Обложка профиля"]');
  await cover.waitFor({ state: 'attached' });
  expect(await look(boris, 'Обложка профиля')).toEqual([1000, 360, 'red', 'blue']);
  // It came with the chat, and is in the group as well.
  await boris.getByRole('button', { name: 'Очистить чат' }).click();
  await boris.getByRole('button', { name: 'Очистить у меня' }).click();
  await boris.getByRole('button', { name: 'Очистить у меня' }).waitFor({ state: 'detached' });
  await boris.reload();
  await openCard();
  await cover.waitFor({ state: 'attached' });
  await anna.getByRole('button', { name: 'Убрать' }).click();
  await anna.getByRole('button', { name: 'Сохранить', exact: true }).click();
  await cover.waitFor({ state: 'detached' });
  // A cover is no message.
  expect(await boris.getByText('Обложка профиля').count()).toBe(0);
});
