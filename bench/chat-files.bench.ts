import { idOf } from '@/basics/numbered-ids.fixture';
import type { ChatMessage } from '@/model/messages/message-records';
import { fillPhone, People } from '../e2e/people';
import { launchLightBrowser, openPhone } from '../e2e/phone';
import { BROWSER_APP, buildBrowserApp } from '../scripts/browser-app';
import { startServer } from '../server/start';
import { judge } from './compare';
import { SLOWDOWN } from './lost-pictures';

const ROUNDS = 15;

/** Documents that were sent long ago, of which the last one is called `newest`. */
function sentFiles(count: number, newest: string): ChatMessage[] {
  const now = Date.now();
  return Array.from({ length: count }, (_, index) => ({
    id: idOf(index + 1),
    from: 'peer',
    text: '',
    time: now - (count - index) * 3_600_000,
    status: 'delivered',
    readAt: now,
    readReceiptSent: true,
    attachment: {
      name: index === count - 1 ? newest : `Plan ${index}.pdf`,
      mime: 'application/pdf',
      kind: 'file',
      bytes: 1000,
      parts: 1,
      digest: 'a'.repeat(64),
    },
  }));
}

await buildBrowserApp();
const server = await startServer({ site: BROWSER_APP, development: true, asksConsent: true, log: () => {} });
const browser = await launchLightBrowser();
try {
  const page = await openPhone(browser, server.url);
  const histories = { Boris: sentFiles(60, 'Boris.pdf'), Clara: sentFiles(2000, 'Clara.pdf') };
  const phone = await new People(server).phoneOf('Anna', Object.keys(histories), histories);
  await fillPhone(page, new URL(server.url), phone);
  await page.goto('/');

  /** Milliseconds from the press on the contact's profile, and on the files in it, until the newest file is there. */
  async function timeFiles(name: string): Promise<number> {
    await page
      .getByRole('button', { name: `Открыть диалог: ${name}` })
      .last()
      .click();
    const profile = page.getByRole('button', { name: 'Профиль контакта' });
    await profile.waitFor();
    await page.waitForTimeout(500);
    const time = await profile.evaluate(
      async (element, labels) => {
        const start = performance.now();
        let button: Element | null = element;
        for (const label of labels) {
          (button as HTMLElement).click();
          do {
            await new Promise(resolve => setTimeout(resolve));
            button = document.querySelector(`[aria-label="${label}"]`);
          } while (!button);
        }
        await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));
        return performance.now() - start;
      },
      ['Файлы в переписке', `Открыть файл: ${name}.pdf`],
    );
    await page.getByRole('button', { name: 'Закрыть профиль' }).click();
    await page.getByRole('button', { name: 'К списку собеседников' }).click();
    return time;
  }

  // The first opening reads the history.
  for (const name of ['Boris', 'Clara']) await timeFiles(name);
  const device = await page.context().newCDPSession(page);
  await device.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  const times: [few: number, many: number][] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Whichever chat is opened first pays for leaving the one before.
    const manyFirst = round % 2 ? await timeFiles('Clara') : undefined;
    const few = await timeFiles('Boris');
    times.push([few, manyFirst ?? (await timeFiles('Clara'))]);
  }
  judge('the files of a chat with 2,000 are opened, against 60', 1 / 1.5, times);
} finally {
  await browser.close();
  await server.close();
}
