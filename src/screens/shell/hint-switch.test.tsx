/*
 * Runs the hint switch against the in-memory key-value store, once with a write that succeeds and
 * once with one that fails.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { beginTutorialSession } from '@/model/tutorial/tutorial-store';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { HintPreference } from './hint-switch';

afterEach(cleanup);

test('the switch shows what is stored, and tells when it could not be', async () => {
  applyLanguage('ru');
  await beginTutorialSession();
  render(<HintPreference replay />);
  const hints = screen.getByRole<HTMLInputElement>('switch', { name: 'Пару раз показать подсказки' });
  expect(hints.checked).toBe(false);
  act(() => hints.click());
  await waitFor(() => expect(hints.checked).toBe(true));
  // Set only after the first click was stored, so that just the second one fails. The user has to
  // read the switch's own text, not the raw message of the store.
  keyValueStore.beforeWrite = () => {
    throw new Error('SQLITE_IOERR');
  };
  act(() => hints.click());
  await screen.findByText('Не удалось сохранить настройку. Попробуйте ещё раз.');
});
