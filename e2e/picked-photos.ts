import type { Page } from 'playwright-core';
import type { Stage } from './browser-test';
import { openChat } from './home-steps';

type PickedFile = { name: string; mimeType: string; buffer: Buffer };

/** Anna and Boris, each in the chat with the other. */
export async function twoChats({ open }: Stage): Promise<[Page, Page]> {
  const anna = await open('Anna', { account: true, contacts: ['Boris', 'Clara'] });
  const boris = await open('Boris', { account: true });
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  return [anna, boris];
}

/** Photos of a phone's size, each in a colour of its own. */
export function drawPhotos(page: Page, count: number): Promise<PickedFile[]> {
  return Promise.all(
    Array.from({ length: count }, async (_, index) => {
      const content = await page.evaluate(async index => {
        const canvas = new OffscreenCanvas(2400, 1800);
        const pen = canvas.getContext('2d')!;
        for (let line = 0; line < 1800; line += 10) {
          pen.fillStyle = `hsl(${index * 90 + line / 30} 60% 55%)`;
          pen.fillRect(0, line, 2400, 10);
        }
        const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.95 });
        return new Promise<string>(resolve => {
          const reader = new FileReader();
          reader.onload = () => resolve(String(reader.result).split(',')[1]!);
          reader.readAsDataURL(blob);
        });
      }, index);
      return { name: `photo-${index}.jpg`, mimeType: 'image/jpeg', buffer: Buffer.from(content, 'base64') };
    }),
  );
}

/** Chooses files in the attachment sheet of the open chat. */
export async function pick(page: Page, files: PickedFile[] | string): Promise<void> {
  await page.getByRole('button', { name: 'Действия в разговоре' }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Галерея' }).click();
  await (await chooser).setFiles(files);
}
