import type { Page } from 'playwright-core';
import type { SocialLetter } from '@/model/letters/social-letter';
import { keyValueStore } from '@/platform/key-value-store';
import type { Stage } from './browser-test';
import { BARE_PAGE, loadModules } from './page-modules';

declare const post: typeof import('./letter-in-page');

type Written = Pick<SocialLetter, 'title' | 'text'> & { photos?: number; films?: boolean };

/** From the home screen to the letters that two people open together: those that one got, or sent. */
export async function openJointLetters(page: Page, side: 'peer' | 'me'): Promise<void> {
  await page.getByTestId('home-together-shortcut').click();
  await page.getByRole('button', { name: 'Откроем вместе' }).click();
  await page.getByTestId(`together-side-${side}`).click();
}

/** Anna has written letters to Boris that the two will open together. Both see them all. */
export async function correspondents({ open }: Stage, letters: readonly Written[], phone = {}): Promise<[Page, Page]> {
  let peer = '';
  const anna = await open('Anna', {
    account: true,
    contacts: ['Boris'],
    async fill(_anna, [boris]) {
      peer = boris!.at.key;
      await showLettersAtHome();
    },
    ...phone,
    ...BARE_PAGE,
  });
  await leaveLetters(anna, peer, letters);
  await anna.goto('/');
  const boris = await open('Boris', { account: true, fill: showLettersAtHome, ...phone });
  await openJointLetters(anna, 'me');
  await openJointLetters(boris, 'peer');
  return [anna, boris];
}

export const showLettersAtHome = () => keyValueStore.setItem('roda.social-home.v1', 'true');

/** The app will send them as soon as it runs there. The page must be a bare one. */
export async function leaveLetters(page: Page, peer: string, letters: readonly Written[]): Promise<void> {
  await loadModules(page, 'post', `export * from './e2e/letter-in-page';`);
  for (const { photos = 0, films = false, ...letter } of letters) {
    const written = { ...letter, peer, mode: 'together' } as const;
    await page.evaluate(made => post.leaveLetter(...made), [written, photos, films] as const);
  }
}
