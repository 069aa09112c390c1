/*
 * Checks that LookProvider redraws its content when the language changes, both for texts at hand
 * and for texts that arrive later.
 */
import { act, render, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { applyLanguage, t } from '@/core/i18n/language';
import { LookProvider } from './look';

vi.mock(import('@/core/i18n/language-catalogue'), async importOriginal => {
  const { languageCatalogue } = await importOriginal();
  // A browser fetches them.
  return {
    languageCatalogue: language =>
      language === 'de' ? Promise.resolve(languageCatalogue(language)) : languageCatalogue(language),
  };
});

/**
 * Reads the language only while rendering and subscribes to nothing, so a new text shows that the
 * provider redrew it.
 */
const Label = () => t('Не доставлено');
const open = () => render(<LookProvider>{() => <Label />}</LookProvider>).container;

test('a change of language redraws what is on screen at once', () => {
  applyLanguage('ru');
  const page = open();
  expect(page.textContent).toBe('Не доставлено');
  act(() => applyLanguage('it'));
  expect(page.textContent).toBe('Non consegnato');
});

test('texts that come later are shown as soon as they are there', async () => {
  act(() => applyLanguage('de'));
  const page = open();
  // Until the German texts resolve, `t` gives the Russian text it was called with.
  expect(page.textContent).toBe('Не доставлено');
  await waitFor(() => expect(page.textContent).toBe('Nicht zugestellt'));
});
