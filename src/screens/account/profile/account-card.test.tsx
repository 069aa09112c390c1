/*
 * Renders the account card with its account calls replaced by mocks and drives it through button
 * presses. One case leaves a deletion pending to see that signing out is blocked meanwhile; the
 * other changes the server's policy to see when the recovery button appears. Both share the
 * hoisted mocks, so the calls counted in them come from whichever card is mounted.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { AccountRecord } from '@/account/vault/account-record';
import { applyLanguage } from '@/core/i18n/language';
import { AccountCard } from './account-card';

/**
 * Hoisted because vitest moves vi.mock calls above the imports, and their factories read these
 * functions.
 */
const engine = vi.hoisted(() => ({
  deleteOwnAccount: vi.fn(),
  signOutAccount: vi.fn(),
  prepareEmailOnlyRecovery: vi.fn(),
  policy: vi.fn(),
}));
vi.mock('@/account/session/email-only-recovery', () => ({
  prepareEmailOnlyRecovery: engine.prepareEmailOnlyRecovery,
}));
vi.mock('@/account/service/confirmation', () => ({ registrationEmailPolicy: engine.policy }));
vi.mock('@/account/session/deletion', () => ({ deleteOwnAccount: engine.deleteOwnAccount }));
vi.mock('@/account/session/sign-out', () => ({ signOutAccount: engine.signOutAccount }));

/**
 * The async act also lets promises started by the press settle before the next step. A string name
 * must match in full, so “Выйти” does not find “Выйти из профиля”.
 */
const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));

test('nobody signs out of an account that is being deleted', async () => {
  applyLanguage('ru');
  // The promise's executor runs at once and replaces this, so the test decides when the deletion
  // fails.
  let fail = (_: Error) => {};
  engine.deleteOwnAccount.mockReturnValue(new Promise((_, reject) => (fail = reject)));
  const view = render(<AccountCard account={{ login: 'vera' } as AccountRecord} />);
  await press('Выйти из профиля');
  await press('Удалить аккаунт');
  await press('Продолжить удаление');
  fireEvent.change(screen.getByLabelText('Пароль для удаления'), { target: { value: 'three quiet words' } });
  await press('Удалить безвозвратно');
  // The question about signing out was opened before the deletion began, so its button is on
  // screen but disabled.
  await press('Выйти');
  expect(engine.signOutAccount).not.toHaveBeenCalled();
  await act(async () => fail(new Error('Нет ответа.')));
  screen.getByText('Нет ответа.');
  await press('Выйти');
  expect(engine.signOutAccount).toHaveBeenCalledOnce();
  view.unmount();
});

test('a server that offers to keep the recovery key gets it from a press alone', async () => {
  applyLanguage('en');
  const account = { login: 'vera', recoveryKey: 'ab'.repeat(32) } as AccountRecord;
  const name = 'Allow a reset by email alone';
  engine.policy.mockResolvedValue({ emailOnlyRecovery: false });
  const view = render(<AccountCard account={account} />);
  // Lets the policy's answer arrive and be drawn; without it the missing button would prove
  // nothing.
  await act(async () => {});
  expect(screen.queryByRole('button', { name })).toBeNull();
  view.unmount();

  engine.policy.mockResolvedValue({ emailOnlyRecovery: true });
  const { rerender, unmount } = render(<AccountCard account={account} />);
  await act(async () => {});
  expect(engine.prepareEmailOnlyRecovery).not.toHaveBeenCalled();
  await press(name);
  expect(engine.prepareEmailOnlyRecovery).toHaveBeenCalledOnce();
  // Once the record says the key is shared, there is nothing left to offer.
  rerender(<AccountCard account={{ ...account, isKeyShared: true }} />);
  expect(screen.queryByRole('button', { name })).toBeNull();
  unmount();
});
