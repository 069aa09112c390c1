import { act, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { LookProvider } from '@/ui/theme/look';
import { entry } from './entries/photo-questions';

test('pages that are shown already follow the language that is chosen for them', () => {
  // No sample photo comes.
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  applyLanguage('ru');
  render(<LookProvider>{entry.draw}</LookProvider>);
  const count = screen.getAllByLabelText('Назад').length;
  act(() => applyLanguage('en'));
  expect([screen.queryAllByLabelText('Назад').length, screen.getAllByLabelText('Back').length]).toEqual([0, count]);
});
