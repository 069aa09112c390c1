/*
 * Switches between the chats of two contacts faster than sending can finish, and checks that each
 * keeps its own draft and that the message goes to the one it was typed for. A second test puts
 * the app in the background and back while a search is open, and expects the query to be there
 * still.
 */
import { act, fireEvent, screen, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { Contact } from '@/model/contacts/contact-record';
import { appState } from '@/platform/app-state.memory';
import { openChats } from './open-chats.fixture';

const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Сообщение' });
const type = (text: string) => fireEvent.change(field(), { target: { value: text } });

test('what was typed for one person stays with them, however fast the chats are switched', async () => {
  const { contacts, sent, show } = await openChats(['a', 'b']);
  const [anna, boris] = contacts as [Contact, Contact];
  type('only for Anna');
  show(boris);
  expect(field().value).toBe('');
  type('for Boris');
  show(anna);
  expect(field().value).toBe('only for Anna');

  act(() => field().focus());
  fireEvent.click(screen.getByRole('button', { name: 'Отправить' }));
  // Boris is shown before the sending has been waited for. The empty act then lets settled
  // promises run, so an emptying of the field that comes late would wipe his draft here.
  show(boris);
  await act(async () => {});
  expect(field().value).toBe('for Boris');
  show(anna);
  await act(async () => {});
  await waitFor(() => expect(field().value).toBe(''));
  expect(sent).toEqual(['only for Anna → a']);
});

test('whoever looks into another app while searching finds the search as it was', async () => {
  await openChats(['a']);
  fireEvent.click(screen.getAllByRole('button', { name: 'Поиск в переписке' })[0]!);
  const search = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Поиск в переписке' });
  fireEvent.change(search(), { target: { value: 'lake' } });
  act(() => appState.change('background'));
  act(() => appState.change('active'));
  expect(search().value).toBe('lake');
});
