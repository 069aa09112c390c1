/*
 * Shows the removal window with mocked actions and checks which buttons it offers, when it may
 * close and what it says after a failure. The three mocks are shared, so they are reset after each
 * test; otherwise a pending or rejected promise would reach the next one. Buttons are found by
 * their Russian names, which is why the language is set first.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { person } from '@/model/contacts/contacts.fixture';
import { ContactRemoval, type ContactRemovalRequest } from './contact-removal';

const confirm = vi.fn<() => Promise<void>>();
const block = vi.fn<() => Promise<void>>();
const close = vi.fn();

beforeEach(() => applyLanguage('ru'));
afterEach(() => {
  cleanup();
  vi.resetAllMocks();
});

const ask = (kind: ContactRemovalRequest['kind']) =>
  render(
    <ContactRemoval request={{ contact: person('a'), kind }} onConfirm={confirm} onBlock={block} onClose={close} />,
  );
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

test('leaving the favourites offers neither deletion nor blocking', () => {
  ask('favorite');
  const offers = screen.getAllByRole('button').map(button => button.textContent);
  expect(offers).toEqual(['Убрать из избранного', 'Отмена']);
});

test('a deletion runs once, can’t be left meanwhile, and closes the window when it has worked', async () => {
  // The executor of a promise runs at once, so `finish` already holds the real resolver when the
  // button is clicked.
  let finish = () => {};
  confirm.mockReturnValue(
    new Promise(resolve => {
      finish = resolve;
    }),
  );
  ask('contact');
  const button = screen.getByRole('button', { name: 'Удалить контакт' });
  // Both clicks fall into one `act`, so the second doesn't wait for the button to be drawn as
  // disabled.
  await act(async () => {
    fireEvent.click(button);
    fireEvent.click(button);
  });
  await act(async () => void fireEvent.keyUp(document.body, { key: 'Escape' }));
  await press('Отмена');
  expect([confirm.mock.calls.length, close.mock.calls.length]).toEqual([1, 0]);
  await act(async () => finish());
  expect(close).toHaveBeenCalledTimes(1);
});

// Only the text about the call is passed on by `explain`; another message gives way to the general
// sentence.
test.each([
  ['Сначала завершите текущий звонок.', 'Сначала завершите текущий звонок.'],
  ['Сначала подключите профиль к серверу.', 'Не удалось выполнить действие. Попробуйте ещё раз.'],
])('after the failure "%s" the window stays and says "%s"', async (failure, shown) => {
  block.mockRejectedValue(new Error(failure));
  ask('contact');
  await press('В чёрный список');
  await screen.findByText(shown);
  expect(close).not.toHaveBeenCalled();
});
