import type { Browser, Page } from 'playwright-core';
import { openPhone, type Phone } from './phone';

/**
 * For a browser whose phones are used again. Each keeps one process for all its pages, and that process knows the scripts
 * that it has compiled, unless it compiles them while they load.
 */
export const KEEPS_SCRIPTS = ['--renderer-process-limit=1', '--disable-features=ScriptStreaming,PaintHolding'];

const kindOf = (address: string, phone: Phone) => JSON.stringify([address, phone]);

/** An empty phone. If an earlier test has given one back, the app opens on it in a third of the time. */
export async function takePhone(browser: Browser, address: string, phone: Phone): Promise<Page> {
  const phones = shared.idlePhones.get(browser) ?? [];
  const place = phones.findIndex(({ kind }) => kind === kindOf(address, phone));
  return place < 0 ? openPhone(browser, address, phone) : phones.splice(place, 1)[0]!.page;
}

/** Makes a phone as good as new, for whoever wants one of this kind at the same address. */
export async function giveBack(page: Page, address: string, phone: Phone): Promise<void> {
  const context = page.context();
  const used = context.pages();
  // Before the last one goes, and the process with it.
  const next = await context.newPage();
  for (const page of used) await page.close();
  const device = await context.newCDPSession(next);
  await device.send('Storage.clearDataForOrigin', { origin: address, storageTypes: 'all' });
  await device.detach();
  await context.clearPermissions();
  await context.setGeolocation(null);
  await context.setOffline(false);
  const browser = context.browser()!;
  shared.idlePhones.set(browser, [
    ...(shared.idlePhones.get(browser) ?? []),
    { kind: kindOf(address, phone), page: next },
  ]);
}
