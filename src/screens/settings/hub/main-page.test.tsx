/*
 * Checks that the start menu and the main settings page link to the site only when its address is
 * set. One test renders both screens twice, with different addresses.
 */
import { render, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { AccountStartMenu } from '@/screens/account/entry/start-menu';
import { MainPage } from './main-page';

/**
 * Hoisted because `vi.mock` is moved above the imports and its factory uses this object.
 */
const deployment = vi.hoisted(() => ({ site: '' }));
vi.mock('@/net/deployment', async original => ({
  ...(await original<object>()),
  // A getter, so an address set later reaches modules that are already imported.
  get RIVU_WEBSITE() {
    return deployment.site;
  },
}));
// Needed for the settings link, which `MainPage` draws only in Russian.
beforeEach(() => applyLanguage('ru'));

test('the first page and the settings lead to the site once it has an address', () => {
  const linksWith = (site: string) => {
    deployment.site = site;
    const view = render(
      <>
        <AccountStartMenu onCreate={() => {}} onLogin={() => {}} />
        <MainPage hasContacts onSection={() => {}} />
      </>,
    );
    const links = screen.queryAllByRole('link').map(link => link.textContent);
    // Otherwise the next query would also find the links of this render.
    view.unmount();
    return links;
  };
  expect(linksWith('')).toEqual([]);
  expect(linksWith('https://www.example.org')).toEqual(['www.example.org', 'О проекте Rivuwww.example.org']);
});
