import { fillPhone, People } from '../e2e/people';
import { launchBrowser, openPhone } from '../e2e/phone';
import { startServer } from '../server/start';
import { judge } from './compare';
import { buildPage } from './own-page';

const ROUNDS = 21;
/** About a phone of the middle class. */
const SLOWDOWN = 4;

/** A phone's service in a page: it starts a task by its name in a process that shows nothing. */
const TASKS = `
  export const backgroundTasks = { register: (name, longestMs, run) => void (globalThis.tasks[name] = run) };`;

/** As on a phone the server has several addresses: the first request finds the way to it, while the messenger is being made. */
const ADDRESSES = `
  export * from '@/net/deployment';
  export const RIVU_DOMAIN_ORIGIN = 'https://rivu.example';`;

const PROCESS = `
  import '@/platform/install-random';
  import { provideProcessServices } from '@/app/start/process-services.ts';
  import { nativeBackgroundAccess } from '@/android/reception/background-access';
  import { nativeProfile } from '@/core/crypto/profile/native-profile';

  globalThis.tasks = {
    async bare(path) {
      await nativeProfile.initialize();
      const { url, token } = await nativeBackgroundAccess();
      await fetch(url + path, { headers: { Authorization: 'Bearer ' + token } });
    },
  };
  provideProcessServices();`;

const site = buildPage('push-wake', PROCESS, {
  '@/platform/background-tasks': TASKS,
  '../deployment': ADDRESSES,
});
const server = await startServer({ site, development: true, log: () => {} });
const browser = await launchBrowser();
const page = await openPhone(browser, server.url);
await fillPhone(page, new URL(server.url), await new People(server).phoneOf('Anna', ['Boris', 'Clara']));
await page.addInitScript(() => {
  const { fetch } = window;
  window.fetch = (address, options) => {
    if (!('firstRequest' in window)) {
      Object.assign(window, { firstRequest: { time: performance.now(), address: String(address) } });
    }
    return fetch(address, options);
  };
});
const device = await page.context().newCDPSession(page);
await device.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });

/** Milliseconds from the start of a task in a new process to its first request, and the path of that. */
async function run(task: string, input: unknown): Promise<{ time: number; path: string }> {
  await page.goto('/');
  await page.waitForFunction(() => 'tasks' in window);
  const { start, time, address } = await page.evaluate(
    async ([task, input]) => {
      // biome-ignore lint/suspicious/noExplicitAny: the page's own names
      const own = window as any;
      const start = performance.now();
      own.tasks[task as string](input).catch(() => {});
      while (!own.firstRequest) await new Promise(resolve => setTimeout(resolve));
      return { start, ...own.firstRequest };
    },
    [task, input],
  );
  return { time: time - start, path: new URL(address).pathname };
}

const push = () =>
  run('RivuPushReception', { kind: 'message', session: 'a'.repeat(32), expiresAt: Date.now() + 50_000 });
// The first run only warms the browser up.
const { path } = await push();
const times: [bare: number, push: number][] = [];
for (let round = 0; round < ROUNDS; round++) {
  const first = round % 2 ? await run('bare', path) : undefined;
  const { time } = await push();
  times.push([(first ?? (await run('bare', path))).time, time]);
}
judge('a push until its first request, against a bare task that sends it', 1 / 1.5, times);
await browser.close();
await server.close();
