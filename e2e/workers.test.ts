import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { setHidden } from './notice-drawer';

type Exports = { steadyTimers: typeof import('@/platform/steady-timers').steadyTimers } & {
  accountCryptoStandIn: import('@/native/account-crypto-module').AccountCryptoModule;
};
declare const built: Exports;

/** Puts what a module of the built app exports as `name` into the page's global `built`, as soon as the app has loaded it. */
async function findBuilt(page: Page, name: keyof Exports): Promise<void> {
  await page.evaluate(async wanted => {
    const page = globalThis as unknown as { __r(module: number): object; built?: object };
    // Each is fetched once: the browser lists these requests too, and its list has an end.
    const scripts = new Map<string, Promise<string>>();
    for (;;) {
      for (const { name } of performance.getEntriesByType('resource')) {
        if (!name.endsWith('.js') || scripts.has(name)) continue;
        scripts.set(
          name,
          fetch(name).then(reply => reply.text()),
        );
      }
      const lines = (await Promise.all(scripts.values())).flatMap(script => script.split('\n'));
      const module = lines.find(line => line.includes(`e.${wanted}=`));
      try {
        page.built = { ...page.built, ...page.__r(Number(/.*\}\)?,(\d+),[[{]/.exec(module!)![1])) };
        return;
      } catch {
        await new Promise(resolve => setTimeout(resolve, 100));
      }
    }
  }, name);
}

// Other tests load modules into a page, with workers of their own.
for (const [title, areGone] of [
  ['the workers of the built app do their work', false],
  ['the page does it where they cannot start', true],
] as const) {
  browserTest(
    title,
    async ({ open }) => {
      const anna = await open('Anna');
      await findBuilt(anna, 'steadyTimers');
      await findBuilt(anna, 'accountCryptoStandIn');
      if (areGone) await anna.route(/(sealing-worker|steady-clock)/, route => route.abort());
      // Its own timers do while the page is seen.
      await setHidden(anna, true);
      const opened = await anna.evaluate(async () => {
        const [key, job] = ['ab'.repeat(32), 'cd'.repeat(16)];
        await new Promise<void>(resolve => built.steadyTimers.after(1, resolve));
        const sealed = await built.accountCryptoStandIn.mediaSealSecretbox('тайна', key, job);
        return built.accountCryptoStandIn.mediaOpenSecretbox(sealed, key, job);
      });
      expect(opened).toBe('тайна');
    },
    { expected: /ERR_FAILED/ },
  );
}
