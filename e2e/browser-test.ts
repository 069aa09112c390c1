import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { test } from 'vitest';
import { BROWSER_APP } from '../scripts/browser-app';
import { PROJECT } from '../scripts/run-program';
import { type RunningServer, startServer } from '../server/start';
import { type Filling, fillPhone, HINTS, type Histories, People } from './people';
import { launchBrowser, launchLightBrowser, type Phone } from './phone';
import { RELEASED_SERVER } from './phone/android-phone';
import { giveBack, KEEPS_SCRIPTS, takePhone } from './used-phones';

export type Visit = Phone & {
  path?: string;
  /** Signed in, with an account of their own. Its password is `PASSWORD`. */
  account?: boolean;
  /** People with an account who are contacts, on both sides. Name them where either is opened first. */
  contacts?: readonly string[];
  /** What was said earlier. */
  histories?: Histories;
  fill?: Filling;
  /** They haven't seen the hints for beginners yet. */
  hints?: boolean;
};

export type Stage = {
  /** Opens the app on a phone of its own: that of somebody new, unless they have an account. */
  open(person: string, visit?: Visit): Promise<Page>;
  /** From now on this person, who has an account, chooses the quality of their calls. */
  dedicate(person: string): Promise<void>;
  /** From now on this person, who has an account, looks after the server. Gives their login. */
  appoint(person: string): Promise<string>;
  /** Started for this test alone. */
  server: RunningServer;
};

type OpenPhone = { person: string; page: Page; phone: Phone };

const LAUNCH = { light: () => launchLightBrowser(KEEPS_SCRIPTS), whole: () => launchBrowser() };

/**
 * A test with people in a real browser. It also fails when one of their pages reports an error that `expected` doesn't
 * match, and leaves a picture of every phone in `test-results`. Notices, and questions whether a page may use a device,
 * need the `whole` browser.
 *
 *     browserTest('a text arrives', async ({ open }) => {
 *       const anna = await open('Anna', { account: true, contacts: ['Boris'] });
 *       const boris = await open('Boris', { account: true });
 *     });
 */
export function browserTest(
  name: string,
  play: (stage: Stage) => Promise<void>,
  {
    expected = /$^/,
    browser: kind = 'light',
    region = 'ru',
  }: { expected?: RegExp; browser?: keyof typeof LAUNCH; region?: 'ru' | 'eea' } = {},
): void {
  test(name, async () => {
    const browser = await runningBrowser(kind);
    const dedicated: string[] = [];
    const administrators: string[] = [];
    const settings = {
      site: BROWSER_APP,
      development: true,
      asksConsent: true,
      // Phones, too, may come to it.
      serverId: RELEASED_SERVER,
      region,
      dedicated,
      administrators,
      log: () => {},
    };
    const server = await startServer({ ...settings, port: shared.port }).catch(() => startServer(settings));
    shared.port = server.port;
    const people = new People(server);
    const phones: OpenPhone[] = [];
    const errors: string[] = [];
    let isReusable = false;
    try {
      await play({
        server,
        async dedicate(person) {
          dedicated.push(await people.loginOf(person));
        },
        async appoint(person) {
          const login = await people.loginOf(person);
          administrators.push(login);
          return login;
        },
        async open(person, visit = {}) {
          const { path = '/', account = false, contacts = [], histories, fill, hints = false, ...phone } = visit;
          const [page, content] = await Promise.all([
            takePhone(browser, server.url, phone),
            account ? people.phoneOf(person, contacts, histories, fill) : undefined,
          ]);
          if (hints) content?.disk.delete(HINTS);
          phones.push({ person, page, phone });
          const note = (text: string) => void (expected.test(text) || errors.push(`${person}: ${text}`));
          page.on('pageerror', error => note(error.stack ?? error.message));
          page.on('console', message => message.type() === 'error' && note(message.text()));
          if (content) await fillPhone(page, new URL(path, server.url), content);
          await page.goto(path);
          return page;
        },
      });
      if (errors.length) throw new Error('The page reported errors.');
      isReusable = kind === 'light';
    } catch (error) {
      await takePictures(name, phones);
      if (error instanceof Error) error.message = [error.message, ...errors].join('\n');
      throw error;
    } finally {
      await server.close();
      // The next server has the same address: this process must have noticed that its own connections to this one ended.
      await new Promise(resolve => setTimeout(resolve, 50));
      for (const { page, phone } of phones) {
        const close = () => page.context().close();
        await (isReusable ? giveBack(page, server.url, phone).catch(close) : close());
      }
    }
  });
}

/** One that has crashed must not fail the tests after it. */
async function runningBrowser(kind: keyof typeof LAUNCH): Promise<Browser> {
  const known = shared.browsers.get(kind);
  if (known?.isConnected()) return known;
  const browser = await LAUNCH[kind]();
  shared.browsers.set(kind, browser);
  return browser;
}

async function takePictures(name: string, phones: readonly OpenPhone[]): Promise<void> {
  for (const { person, page } of phones) {
    // A page that has crashed can't be drawn; the failure itself matters more.
    await page.screenshot({ path: pictureFile(name, person) }).catch(() => {});
  }
}

/** Where the picture of somebody's screen lies after a test has failed. */
export function pictureFile(test: string, person: string): string {
  const folder = join(PROJECT, 'test-results');
  mkdirSync(folder, { recursive: true });
  return join(folder, `${test} - ${person}.png`.replace(/[/\\:*?"<>|]/g, '_'));
}
