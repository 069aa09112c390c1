/*
 * Renders a label that calls `useLanguage` and `t`, and checks that it redraws both on a change of
 * language and when texts arrive afterwards.
 */
import { act, render, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { applyLanguage, t } from './language';
import { useLanguage } from './use-language';

// Only German comes as a promise, so one run covers texts that are there at once and texts that
// come later.
vi.mock(import('./language-catalogue'), async importOriginal => {
  const { languageCatalogue } = await importOriginal();
  // A browser fetches them.
  return {
    languageCatalogue: language =>
      language === 'de' ? Promise.resolve(languageCatalogue(language)) : languageCatalogue(language),
  };
});

function Label() {
  useLanguage();
  return t('Не доставлено');
}

test('a change of language redraws what is on screen at once', () => {
  applyLanguage('ru');
  const { container } = render(<Label />);
  expect(container.textContent).toBe('Не доставлено');
  act(() => applyLanguage('it'));
  expect(container.textContent).toBe('Non consegnato');
});

test('texts that come later are shown as soon as they are there', async () => {
  act(() => applyLanguage('de'));
  const { container } = render(<Label />);
  // The Russian source stands in until the catalogue arrives; then the kept texts are replaced by
  // a new map, which makes React draw again.
  expect(container.textContent).toBe('Не доставлено');
  await waitFor(() => expect(container.textContent).toBe('Nicht zugestellt'));
});
