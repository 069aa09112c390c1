import type { Page } from 'playwright-core';
import type { Stage } from './browser-test';
import { openChat } from './home-steps';
import { loadModules } from './page-modules';

declare const clips: typeof import('./sample-clip');

export type PickedFile = { name: string; mimeType: string; buffer: Buffer };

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
      const url = await page.evaluate(async index => {
        const canvas = new OffscreenCanvas(2400, 1800);
        const pen = canvas.getContext('2d')!;
        for (let line = 0; line < 1800; line += 10) {
          pen.fillStyle = `hsl(${index * 90 + line / 30} 60% 55%)`;
          pen.fillRect(0, line, 2400, 10);
        }
        return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.95 }));
      }, index);
      return { name: `photo-${index}.jpg`, mimeType: 'image/jpeg', buffer: await contentAt(page, url) };
    }),
  );
}

/** A video with sound, made in the page. */
export async function film(
  page: Page,
  name: string,
  seconds: number,
  width: number,
  height: number,
): Promise<PickedFile> {
  await loadModules(page, 'clips', `export * from './e2e/sample-clip';`);
  const url = await page.evaluate(
    async ([seconds, width, height]) => (await clips.makeClip(seconds, width, height)).url,
    [seconds, width, height] as const,
  );
  return { name, mimeType: 'video/mp4', buffer: await contentAt(page, url) };
}

/** What lies at an address that only the page itself can read. */
async function contentAt(page: Page, url: string): Promise<Buffer> {
  const content = await page.evaluate(async url => {
    const blob = await (await fetch(url)).blob();
    return new Promise<string>(resolve => {
      const reader = new FileReader();
      reader.onload = () => resolve(String(reader.result).split(',')[1]!);
      reader.readAsDataURL(blob);
    });
  }, url);
  return Buffer.from(content, 'base64');
}

/** Presses the button that lets the user choose files, and chooses them. */
export async function choose(page: Page, button: string, files: PickedFile | PickedFile[] | string): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: button, exact: true }).click();
  await (await chooser).setFiles(files);
}

/** Chooses files in the attachment sheet of the open chat. */
export async function pick(page: Page, files: PickedFile | PickedFile[] | string): Promise<void> {
  await page.getByRole('button', { name: 'Действия в разговоре' }).click();
  await choose(page, 'Галерея', files);
}
