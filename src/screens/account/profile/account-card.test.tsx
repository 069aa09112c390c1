import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { AccountRecord } from '@/account/vault/account-record';
import { applyLanguage } from '@/core/i18n/language';
import { AccountCard } from './account-card';

const engine = vi.hoisted(() => ({ deleteOwnAccount: vi.fn(), signOutAccount: vi.fn() }));
vi.mock('@/account/session/deletion', () => ({ deleteOwnAccount: engine.deleteOwnAccount }));
vi.mock('@/account/session/sign-out', () => ({ signOutAccount: engine.signOutAccount }));

const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));

test('nobody signs out of an account that is being deleted', async () => {
  applyLanguage('ru');
  let fail = (_: Error) => {};
  engine.deleteOwnAccount.mockReturnValue(new Promise((_, reject) => (fail = reject)));
  const view = render(<AccountCard account={{ login: 'vera' } as AccountRecord} />);
  await press('Выйти из профиля');
  await press('Удалить аккаунт');
  await press('Продолжить удаление');
  fireEvent.change(screen.getByLabelText('Пароль для удаления'), { target: { value: 'three quiet words' } });
  await press('Удалить безвозвратно');
  await press('Выйти');
  expect(engine.signOutAccount).not.toHaveBeenCalled();
  await act(async () => fail(new Error('Нет ответа.')));
  screen.getByText('Нет ответа.');
  await press('Выйти');
  expect(engine.signOutAccount).toHaveBeenCalledOnce();
  view.unmount();
});
