/*
 * Clicks through the rendered page to check that the main switch locks the message sound but
 * leaves vibration free.
 */
import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { SoundPreferences } from './sound-preferences';

test('without the sounds of the app, a phone that vibrates can still be told not to', async () => {
  applyLanguage('ru');
  render(<SoundPreferences />);
  fireEvent.click(await screen.findByRole('switch', { name: 'Звуки приложения' }));
  const vibration = screen.getByRole<HTMLInputElement>('switch', { name: 'Вибрация' });
  const messages = screen.getByRole<HTMLInputElement>('switch', { name: 'Звук сообщений' });
  // The lock follows the stored preferences, which may change after the click, so the test waits.
  // The pair is messages first, then vibration.
  await waitFor(() => expect([messages.disabled, vibration.disabled]).toEqual([true, false]));
  fireEvent.click(vibration);
  await waitFor(() => expect(vibration.checked).toBe(false));
});
