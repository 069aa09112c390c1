import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { protectEntry, recognisePerson, unlock, unlockButton } from './entry-lock';
import { openNewGroup } from './group-steps';
import { drawPhotos, type PickedFile, twoChats } from './picked-files';

/** What a browser does when another app shares something into this one: it opens the app anew. */
async function share(page: Page, text: string, files: PickedFile[]): Promise<void> {
  await page.evaluate(async text => {
    await navigator.serviceWorker.ready;
    const form = document.createElement('form');
    form.id = 'other-app';
    Object.assign(form, { method: 'post', action: '/share', enctype: 'multipart/form-data' });
    form.innerHTML = `<input name="text"><input type="file" name="files" multiple>`;
    form.querySelector('input')!.value = text;
    document.body.append(form);
  }, text);
  await page.setInputFiles('#other-app [type=file]', files);
  await Promise.all([
    page.waitForNavigation(),
    page.evaluate(() => document.querySelector<HTMLFormElement>('#other-app')!.submit()),
  ]);
}

const shareSheet = (page: Page) => page.getByRole('dialog').filter({ hasText: 'Отправить в чат' });
const photos = (page: Page) => page.getByRole('button', { name: 'Открыть фото' });

browserTest(
  'what another app shares lands once in the chosen chat, also when the app is killed on the way',
  async stage => {
    const [anna, boris] = await twoChats(stage);
    await share(anna, 'Look at this', await drawPhotos(anna, 2));
    const sheet = shareSheet(anna);
    await sheet.getByText('photo-1.jpg').waitFor();
    // Nobody has chosen yet: it still waits after a new start.
    await anna.reload();
    await sheet.getByText('Look at this').waitFor();
    await sheet.getByRole('button', { name: 'Отправить: Boris' }).click();
    await anna.route('**/api/media-quality*', () => {});
    await sheet.getByRole('button', { name: 'Отправить выбранному' }).click();
    await anna.getByText('Look at this').waitFor();
    await anna.unroute('**/api/media-quality*');
    await anna.reload();

    await expect.poll(() => photos(boris).count()).toBe(2);
    expect(await boris.getByText('Look at this').count()).toBe(1);
    await anna.reload();
    await anna.waitForTimeout(3000);
    expect([await photos(boris).count(), await sheet.count()]).toEqual([2, 0]);
  },
);

browserTest('a picture that is shared into the locked app lands in a group, once', async ({ open, server }) => {
  const path = server.url.replace('127.0.0.1', 'localhost');
  const anna = await open('Anna', { account: true, contacts: ['Boris'], path });
  const boris = await open('Boris', { account: true });
  await openNewGroup('Weekend', boris, { Anna: anna });
  await anna.getByRole('button', { name: 'К общим чатам' }).click();
  await recognisePerson(anna);
  await protectEntry(anna);
  const sheet = shareSheet(anna);

  await share(anna, '', await drawPhotos(anna, 1));
  await unlockButton(anna).waitFor();
  expect(await sheet.count()).toBe(0);
  await anna.reload();
  await unlock(anna);
  await sheet.getByRole('button', { name: 'Отправить: Weekend' }).click();
  await anna.route('**/api/media-quality*', () => {});
  await sheet.getByRole('button', { name: 'Отправить выбранному' }).click();
  await anna.getByLabel('Подготовка вложения').waitFor();
  await anna.unroute('**/api/media-quality*');
  // Killed on the way.
  await anna.reload();
  await unlock(anna);
  await expect.poll(() => photos(boris).count()).toBe(1);
  await anna.reload();
  await unlock(anna);
  await anna.waitForTimeout(3000);
  expect([await photos(boris).count(), await sheet.count()]).toEqual([1, 0]);
});
