/*
 * Fills in the editor's form and checks what reaches onSave and onClose: changed values alone,
 * nothing while a value is refused, and a question before written text is lost. The alert and the
 * calendar come from in-memory platform modules, whose helpers stand in for pressing a button or
 * picking a day.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { person } from '@/model/contacts/contacts.fixture';
import { pressAlertButton } from '@/platform/alert-dialog.memory';
import { openedCalendars } from '@/platform/date-picker.memory';
import { ContactEditor } from './contact-editor';

beforeEach(() => applyLanguage('ru'));
afterEach(cleanup);

/**
 * Replaces the whole value at once; nothing is appended to what the field held.
 */
const write = (field: string, value: string) => fireEvent.change(screen.getByLabelText(field), { target: { value } });
const save = () => fireEvent.click(screen.getByRole('button', { name: 'Сохранить контакт' }));

test('only what was changed is stored, and only when it makes sense', async () => {
  const onSave = vi.fn(async () => {});
  const onClose = vi.fn();
  const contact = person('a', { phone: '1', profilePhoto: 'data:image/png;base64,AAAA' });
  render(<ContactEditor contact={contact} onSave={onSave} onClose={onClose} />);
  // Differs from the stored name by spaces only, so after trimming it must be missing from the
  // changes at the end.
  write('Имя контакта', ' a ');
  write('Телефон контакта', 'home');
  save();
  // Saving runs asynchronously, so the message has to be waited for.
  await screen.findByText('Проверьте телефон: используйте цифры, +, скобки и дефис.');
  write('Телефон контакта', '+7 (912) 345-67-89');
  write('День рождения контакта', '1203');
  save();
  await screen.findByText('Укажите существующую дату рождения, не позднее сегодняшней.');
  expect(onSave).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole('button', { name: 'Открыть календарь' }));
  // Months count from 0 in Date, so 2 is March: the field shows 12.03.1990 and 1990-03-12 is
  // stored.
  act(() => openedCalendars.at(-1)!.onPick(new Date(1990, 2, 12, 12)));
  expect(screen.getByDisplayValue('12.03.1990')).toBe(screen.getByLabelText('День рождения контакта'));
  save();
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  // The exact match also proves that name, note, favorite and photo were left out.
  expect(onSave).toHaveBeenCalledExactlyOnceWith({ phone: '+7 (912) 345-67-89', birthday: '1990-03-12' });
});

test('whoever closes it over something that they have written is asked first', () => {
  const onClose = vi.fn();
  render(<ContactEditor contact={person('a')} onSave={vi.fn()} onClose={onClose} />);
  const cancel = () => act(() => screen.getByRole('button', { name: 'Отмена' }).click());
  write('Подпись контакта', 'Near');
  cancel();
  pressAlertButton('Отмена');
  expect(onClose).not.toHaveBeenCalled();
  cancel();
  pressAlertButton('Удалить');
  expect(onClose).toHaveBeenCalledOnce();
  // Back at the opening value nothing counts as changed, so this cancel closes without a question.
  // The form is still there because the mocked onClose doesn't unmount it.
  write('Подпись контакта', '');
  cancel();
  expect(onClose).toHaveBeenCalledTimes(2);
});

test('a photo of the user’s own can be taken away, and then the one that the contact publishes stays', () => {
  const contact = person('a', { photo: 'data:image/png;base64,BBBB', profilePhoto: 'data:image/png;base64,AAAA' });
  render(<ContactEditor contact={contact} onSave={vi.fn()} onClose={vi.fn()} />);
  fireEvent.click(screen.getByRole('button', { name: 'Убрать фото' }));
  // With the own photo gone, the shown one equals the published one, which leaves nothing to take
  // away.
  expect(screen.queryByRole('button', { name: 'Убрать фото' })).toBeNull();
});
