import { type Browser, chromium, type Page } from 'playwright-core';
import { findChromium, findLightChromium } from '../scripts/chromium';
import { PATIENCE_MS } from '../scripts/patience.mjs';

export type Phone = { width?: number; height?: number; language?: string };

export function launchBrowser(settings: string[] = [], executablePath = findChromium()): Promise<Browser> {
  return chromium.launch({
    executablePath,
    args: [
      '--disable-quic',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      // Beside each phone, it would keep two pages ready for an address bar that nobody sees.
      '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup',
      // A microphone that beeps and a camera that draws, for pages that may use them; calls within this machine.
      '--use-fake-device-for-media-stream',
      '--allow-loopback-in-peer-connection',
      ...settings,
    ],
  });
}

/** For pages that show no notices. They may use microphone and camera without being allowed to. */
export function launchLightBrowser(): Promise<Browser> {
  return launchBrowser(['--use-fake-ui-for-media-stream'], findLightChromium());
}

/** A phone of its own: nothing is shared with the other pages of the browser. */
export async function openPhone(browser: Browser, address: string, phone: Phone = {}): Promise<Page> {
  const { width = 412, height = 915, language = 'ru' } = phone;
  const context = await browser.newContext({
    baseURL: address,
    viewport: { width, height },
    locale: language,
    isMobile: true,
    hasTouch: true,
  });
  // Long enough for a busy machine: only a test that fails waits for it.
  context.setDefaultTimeout(PATIENCE_MS);
  return context.newPage();
}
