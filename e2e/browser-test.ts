import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { afterAll, test } from 'vitest';
import { BROWSER_APP } from '../scripts/browser-app';
import { PROJECT } from '../scripts/run-program';
import { type RunningServer, startServer } from '../server/start';
import { type Filling, fillPhone, HINTS, type Histories, People } from './people';
import { launchBrowser, launchLightBrowser, openPhone, type Phone } from './phone';
import { RELEASED_SERVER } from './phone/android-phone';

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
  /** Lets so much time pass at once, for the server and so for what all phones share. */
  skip(milliseconds: number): void;
  /** Started for this test alone. */
  server: RunningServer;
};

const LAUNCH = { light: launchLightBrowser, whole: () => launchBrowser() };
const browsers: { [kind in keyof typeof LAUNCH]?: Promise<Browser> } = {};
afterAll(async () => {
  for (const browser of Object.values(browsers)) await (await browser).close();
});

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
    browsers[kind] ??= LAUNCH[kind]();
    const browser = browsers[kind];
    const dedicated: string[] = [];
    const administrators: string[] = [];
    let skipped = 0;
    const settings = {
      site: BROWSER_APP,
      development: true,
      asksConsent: true,
      // Phones, too, may come to it.
      serverId: RELEASED_SERVER,
      region,
      dedicated,
      administrators,
      now: () => Date.now() + skipped,
      log: () => {},
    };
    const server = await startServer(settings);
    const people = new People(server);
    const phones = new Map<string, Page>();
    const errors: string[] = [];
    try {
      await play({
        server,
        skip(milliseconds) {
          skipped += milliseconds;
        },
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
            browser.then(browser => openPhone(browser, server.url, phone)),
            account ? people.phoneOf(person, contacts, histories, fill) : undefined,
          ]);
          if (hints) content?.disk.delete(HINTS);
          await page.addInitScript(restFromEndlessMotion);
          phones.set(person, page);
          const note = (text: string) => void (expected.test(text) || errors.push(`${person}: ${text}`));
          page.on('pageerror', error => note(error.stack ?? error.message));
          page.on('console', message => message.type() === 'error' && note(message.text()));
          if (content) await fillPhone(page, new URL(path, server.url), content);
          await page.goto(path);
          return page;
        },
      });
      if (errors.length) throw new Error('The page reported errors.');
    } catch (error) {
      await takePictures(name, phones);
      if (error instanceof Error) error.message = [error.message, ...errors].join('\n');
      throw error;
    } finally {
      for (const page of phones.values()) await page.context().close();
      await server.close();
    }
  });
}

/** The letters of the app's name flow as long as a page is open: over a whole test, that takes as long as much of its work. */
function restFromEndlessMotion(): void {
  document.addEventListener('animationstart', ({ target }) => {
    for (const animation of (target as Element).getAnimations()) {
      if (animation.effect?.getTiming().iterations === Infinity) animation.pause();
    }
  });
}

async function takePictures(name: string, phones: ReadonlyMap<string, Page>): Promise<void> {
  for (const [person, page] of phones) {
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
