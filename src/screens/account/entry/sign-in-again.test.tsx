/*
 * Checks that accepting the offer of a new sign-in first asks about begun work, here a component
 * that does nothing but report some. `SignInAgain` only makes the offer; the button pressed in the
 * test is drawn by `ServerStatus`, so both have to stand under the same provider.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { applyLanguage } from '@/core/i18n/language';
import { pressAlertButton } from '@/platform/alert-dialog.memory';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { ServerStatus } from '@/screens/shell/server-status';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { SignInAgain } from './sign-in-again';

vi.mock('@/account/vault/account-record', async original => ({
  ...(await original<object>()),
  // Without a login there would be no offer, and so no button to find.
  readAccount: async () => ({ login: 'anna' }),
}));

function Recording() {
  useBegunWork(true);
  return null;
}

test('whoever signs in again over a recording is asked first, which would be gone with it', async () => {
  applyLanguage('ru');
  const view = render(
    <MessengerProvider value={createMessengerSource({ hub: { server: 'unauthorized', calls: {} } as Messenger })}>
      <ServerStatus />
      <Recording />
      <SignInAgain />
    </MessengerProvider>,
  );
  // Lets the account be read; until then its login is unknown.
  await act(async () => {});
  const link = screen.getByRole('button', { name: 'Войти ещё раз' });
  // The refusal has to come first: after the consent the password field stays open, and the check
  // that it is absent would fail in a further round.
  for (const [answer, isAsked] of [
    ['Отмена', false],
    ['Удалить', true],
  ] as const) {
    fireEvent.click(link);
    expect(screen.queryByLabelText('Пароль')).toBeNull();
    await act(async () => pressAlertButton(answer));
    expect(screen.queryByLabelText('Пароль') !== null).toBe(isAsked);
  }
  view.unmount();
});
