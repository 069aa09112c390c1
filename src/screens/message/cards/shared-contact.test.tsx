/*
 * Follows a shared card from a stranger to a saved contact, against a store that starts with one
 * person. The steps build on each other: the second card finds somebody known because the first
 * one saved them.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { listContacts } from '@/model/contacts/contact-list';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { watchAppHome } from '@/ui/kit/brand/app-home';
import { SharedContactMessage } from './shared-contact';

applyLanguage('ru');
afterEach(cleanup);

/**
 * The asynchronous `act` lets the work started by a press settle before the next step looks for
 * its button.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

test('somebody new is added after a second thought, and somebody known needs no button', async () => {
  await storeContacts(await openProfile(), [person('a')]);
  const { unmount } = render(<SharedContactMessage card={{ name: 'Vera', publicKey: 'b'.repeat(64) }} />);
  await screen.findByRole('button', { name: 'Сохранить в «Все контакты»' });
  await press('Сохранить в «Все контакты»');
  await press('Отмена');
  // Asking and then cancelling has written nothing: still just the person from the start.
  expect(await listContacts()).toHaveLength(1);
  await press('Сохранить в «Все контакты»');
  await press('Да, добавить контакт');
  await screen.findByText('Сохранено в «Все контакты»');
  const led = vi.fn();
  const stop = watchAppHome(led);
  await press('Пригласить пользователя');
  stop();
  expect(led).toHaveBeenCalledWith('connection');
  expect((await listContacts()).map(({ name }) => name)).toEqual(['Vera', 'a']);
  unmount();

  // A new card doesn't remember that it did the adding, so neither the saved label nor the
  // invitation comes back.
  render(<SharedContactMessage card={{ name: 'Vera', publicKey: 'b'.repeat(64) }} />);
  await screen.findByText('Проверяем контакт…');
  // Gives the check of the contacts time to finish.
  await act(async () => {});
  expect(screen.queryByRole('button')).toBeNull();
});
