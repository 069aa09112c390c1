/*
 * Renders the card for different kinds of people and compares the names of its buttons, in order,
 * with an expected list; a second test walks through clearing a chat. The language is set to
 * Russian before each test because the buttons are looked up by their Russian labels. The handlers
 * shared by the rows do nothing, so a row checks what is offered and not what a press does.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { person } from '@/model/contacts/contacts.fixture';
import { InsetsProvider, initialInsets } from '@/platform/window-frame';
import type { ChatFileHost } from '../files/use-file-archive';
import { ContactDetails } from './contact-details';

beforeEach(() => applyLanguage('ru'));
afterEach(cleanup);

const nothing = async () => {};
const actions = {
  onCall: () => {},
  onManage: () => {},
  onFavorite: nothing,
  onSound: nothing,
  onUnblock: nothing,
  onClearChat: nothing,
};
const files: ChatFileHost = {
  messages: [],
  removedFileKeys: new Set(),
  filesLoading: false,
  filesError: '',
  fileNotice: '',
  onFileAction: nothing,
  onDeleteFiles: nothing,
  onPrepareFile: () => {},
  onPrepareFiles: () => {},
};
const member = { connected: false, self: false, onOpenChat: () => {}, onCall: () => {} };
const calls = ['Позвонить контакту', 'Видеозвонок контакту'];

/**
 * A row names only the props that differ from the defaults in the render below.
 */
type Card = Partial<Parameters<typeof ContactDetails>[0]>;

test.each<[who: string, card: Card, offers: string[]]>([
  [
    'a contact',
    { actions, files, blocked: true },
    [
      'Изменить',
      'Фото: a',
      ...calls,
      'Выключить звук контакта',
      'Добавить контакт в избранное',
      'Разблокировать контакт',
      'Файлы в переписке',
      'Управление контактом',
      'Очистить чат',
    ],
  ],
  ['the support', { actions, files, contact: person('a', { service: 'support' }) }, ['Выключить звук контакта']],
  ['somebody in a group', { groupMember: member, blocked: true }, ['Открыть чат', ...calls]],
  ['oneself in a group', { groupMember: { ...member, self: true } }, []],
  ['oneself', {}, ['Изменить', 'Фото: a']],
])('the card of %s offers what makes sense', (_, card, offers) => {
  // Rows with a group member get no onEdit, so they expect no 'Изменить'. The row's props are
  // spread last in the render and win over the defaults, which is how the support row replaces the
  // contact.
  const onEdit = card.groupMember ? undefined : () => {};
  render(
    <InsetsProvider initialMetrics={initialInsets}>
      <ContactDetails contact={person('a')} presence="" onEdit={onEdit} onClose={() => {}} {...card} />
    </InsetsProvider>,
  );
  // A button without an aria-label is known by its visible text.
  const buttons = screen.getAllByRole('button').map(button => button.getAttribute('aria-label') ?? button.textContent);
  expect(buttons.filter(name => name && name !== 'Закрыть' && name !== 'Закрыть профиль')).toEqual(offers);
});

test('a chat is cleared once that was answered, in a window that the entry lock can hide', () => {
  const onClearChat = vi.fn(nothing);
  render(
    <InsetsProvider initialMetrics={initialInsets}>
      <ContactDetails
        contact={person('a')}
        presence=""
        onClose={() => {}}
        files={files}
        actions={{ ...actions, onClearChat }}
      />
    </InsetsProvider>,
  );
  // getByRole throws unless exactly one button matches, so each press also checks that the button
  // is there. act applies the state change before the next press looks for its button.
  const press = (name: string) => act(() => screen.getByRole('button', { name }).click());
  press('Очистить чат');
  // Neither opening the question nor declining it may count as an answer, hence the second round
  // before the check.
  press('Отмена');
  press('Очистить чат');
  expect(onClearChat).not.toHaveBeenCalled();
  press('Очистить у меня');
  expect(onClearChat).toHaveBeenCalledOnce();
});
