import type { BrowserContext, Page } from 'playwright-core';
import { browserTest, type Stage } from './browser-test';

/** A test in a browser that shows notices. */
export const noticeTest = (name: string, play: (stage: Stage) => Promise<void>): void =>
  browserTest(
    name,
    stage => {
      const open: Stage['open'] = async (person, visit) => {
        const page = await stage.open(person, visit);
        await page.context().addInitScript(takeTurns);
        await page.evaluate(takeTurns);
        return page;
      };
      return play({ ...stage, open });
    },
    { browser: 'whole' },
  );

/** Chromium drops a notice for good when a test asks for them just as that one appears: the page does one at a time. */
function takeTurns(): void {
  const worker = globalThis.ServiceWorkerRegistration?.prototype;
  // Pages without a secure address have none.
  if (!worker) return;
  const { showNotification, getNotifications } = worker;
  let last: Promise<unknown> = Promise.resolve();
  const next = <Result>(work: () => Promise<Result>): Promise<Result> => {
    const result = last.then(work);
    last = result.catch(() => {});
    return result;
  };
  worker.showNotification = function (...notice) {
    return next(() => showNotification.apply(this, notice));
  };
  worker.getNotifications = function (...wanted) {
    return next(() => getNotifications.apply(this, wanted));
  };
}

/** What the browser shows beside the page's window, oldest first. */
export const drawer = (page: Page): Promise<string[]> =>
  page.evaluate(async () => {
    const worker = await navigator.serviceWorker.ready;
    return (await worker.getNotifications()).map(({ title, body }) => `${title}: ${body}`);
  });

/** A click as the browser reports it to the worker. Only a real one may bring a window to the front: this tells which it would be. */
export async function clickNotice(context: BrowserContext, title: string): Promise<string> {
  const worker = context.serviceWorkers()[0]!;
  return worker.evaluate(async wanted => {
    // biome-ignore lint/suspicious/noExplicitAny: the types are those of a page
    const scope = globalThis as any;
    const notices: Notification[] = await scope.registration.getNotifications();
    return new Promise<string>(resolve => {
      scope.WindowClient.prototype.focus = async function () {
        resolve(`focus ${new URL(this.url).search}`);
      };
      scope.Clients.prototype.openWindow = async (address: string) => resolve(`open ${address}`);
      const notification = notices.find(notice => notice.title === wanted);
      scope.dispatchEvent(new scope.NotificationEvent('notificationclick', { notification }));
    });
  }, title);
}

/** Puts the page out of sight, as another tab would. */
export const setHidden = (page: Page, isHidden: boolean): Promise<void> =>
  page.evaluate(isHidden => {
    const state = isHidden ? 'hidden' : 'visible';
    Object.defineProperty(document, 'visibilityState', { configurable: true, get: () => state });
    document.dispatchEvent(new Event('visibilitychange'));
  }, isHidden);
