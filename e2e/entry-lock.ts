import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openSettings } from './home-steps';

/** Has the device of a page recognise its person until told otherwise. Only a page with a name can ask it. */
export async function recognisePerson(page: Page): Promise<(isRecognised: boolean) => Promise<unknown>> {
  const device = await page.context().newCDPSession(page);
  await device.send('WebAuthn.enable');
  const { authenticatorId } = await device.send('WebAuthn.addVirtualAuthenticator', {
    options: { protocol: 'ctap2', transport: 'internal', hasUserVerification: true, isUserVerified: true },
  });
  return isUserVerified => device.send('WebAuthn.setUserVerified', { authenticatorId, isUserVerified });
}

/** From the home screen: the app locks itself from now on. */
export async function protectEntry(page: Page): Promise<void> {
  await openSettings(page, 'Безопасность и данные');
  const lock = page.getByRole('switch', { name: 'Защита входа' });
  await lock.click();
  await expect.poll(() => lock.isChecked()).toBe(true);
}

export const unlockButton = (page: Page) => page.getByRole('button', { name: 'Открыть Rivu' }).first();

/** Each open window has such a button, and another one may open above it meanwhile. */
export const unlock = (page: Page) => unlockButton(page).dispatchEvent('click');
