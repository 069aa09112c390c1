/*
 * Checks that the deletion page calls the server only after the exact name was typed, for an
 * account with a login and for one without.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import type { ServerClient } from '@/net/api/client/server-client';
import { UserDeletion } from './user-deletion';
import type { AdminUser } from './user-list';

// Without a login the name is the first 12 characters of the key. 'Vera' shows that capitals
// count, and the empty text that an untouched field isn't enough.
test.each([
  { login: 'vera', name: 'vera', wrong: 'Vera' },
  { login: '', name: 'abababababab', wrong: '' },
])('an account is deleted once its name was typed: "$login"', async ({ login, name, wrong }) => {
  applyLanguage('ru');
  const publicKey = 'ab'.repeat(32);
  const adminDeleteUser = vi.fn();
  const props = {
    user: { login, publicKey } as AdminUser,
    onBack() {},
    onDeleted: vi.fn(),
    backRef: { current: undefined },
  };
  const { unmount } = render(<UserDeletion client={{ adminDeleteUser } as unknown as ServerClient} {...props} />);
  screen.getByText(name);
  const confirm = screen.getByRole('button', { name: 'Удалить аккаунт навсегда' });
  fireEvent.change(screen.getByRole('textbox'), { target: { value: wrong } });
  fireEvent.click(confirm);
  expect(adminDeleteUser).not.toHaveBeenCalled();
  fireEvent.change(screen.getByRole('textbox'), { target: { value: name } });
  fireEvent.click(confirm);
  await vi.waitFor(() => expect(props.onDeleted).toHaveBeenCalled());
  // The login goes out as stored, so it is empty in the second case, although the key's beginning
  // was typed.
  expect(adminDeleteUser).toHaveBeenCalledWith(publicKey, login);
  // Otherwise the next case could find two text boxes, and `getByRole` throws on more than one
  // match.
  unmount();
});
