/*
 * Drives the invitation tiles as a user would, by button names and visible texts, with in-memory
 * versions of the address book and the share sheet and a mocked account client. Each test sets
 * what the next press will meet, presses, and checks the calls and the message. The region table
 * at the end calls deviceRegion directly.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { addressBook } from '@/platform/address-book.memory';
import { shareSheet } from '@/platform/share-sheet.memory';
import { LookProvider } from '@/ui/theme/look';
import { deviceRegion, NativeInvitationDelivery } from './phone-contacts';

/**
 * vi.mock is moved above the imports, so the object its factory returns has to be created by
 * vi.hoisted to exist in time.
 */
const client = vi.hoisted(() => ({ addNativePhoneContact: vi.fn(), getNativeInvitations: vi.fn() }));
vi.mock('@/account/invitations/code-list', () => ({ codeList: { client: async () => client } }));

/**
 * The async act lets the promises started by the click settle before the next check.
 */
const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));
const added = vi.fn(async () => {});
const contact = { id: 'a'.repeat(32), state: 'accepted', autoAccept: true };

beforeEach(() => {
  vi.clearAllMocks();
  applyLanguage('ru');
  // The first test ends with access refused, and the address book is shared by the module, so it
  // is reset here.
  addressBook.isAllowed = true;
  render(<LookProvider>{() => <NativeInvitationDelivery onAdded={added} />}</LookProvider>);
});
// Without unmounting, the next render would add a second button of the same name and getByRole
// would fail.
afterEach(cleanup);

test('the numbers of somebody from the address book are looked up, each once', async () => {
  client.addNativePhoneContact.mockResolvedValueOnce({ found: true, contact });
  // After trimming, dropping blanks and removing repeats, three entries leave one number, so it is
  // looked up without a choice.
  addressBook.chosen = { name: 'Борис', phones: [' 8 999 1', '', '8 999 1'] };
  await press('Контакты');
  expect(client.addNativePhoneContact.mock.calls).toEqual([['8 999 1', 'RU']]);
  expect(added).toHaveBeenCalledWith(expect.objectContaining({ id: contact.id }));
  screen.getByText('Пользователь добавлен в контакты.');

  // Two different numbers wait for a press. Afterwards the other one's button is gone, too, and
  // added still has its single call from before.
  client.addNativePhoneContact.mockResolvedValueOnce({ found: false });
  addressBook.chosen = { name: 'Борис', phones: ['8 999 1', '8 999 2'] };
  await press('Контакты');
  await press('8 999 2');
  screen.getByText('По этому номеру никого не нашли. Пригласите по ссылке.');
  expect(screen.queryByRole('button', { name: '8 999 1' })).toBeNull();
  expect(added).toHaveBeenCalledOnce();

  addressBook.isAllowed = false;
  await press('Контакты');
  screen.getByText('Разрешите доступ к контактам в настройках устройства.');
});

test('the link is the one of the language', async () => {
  const settings = { invitationUrl: 'https://rivu.example/ru', invitationUrlEn: '' };
  client.getNativeInvitations.mockResolvedValue(settings);
  await press('Ссылка');
  expect(shareSheet.shared.at(-1)).toMatchObject({ text: expect.stringContaining(settings.invitationUrl) });
  act(() => applyLanguage('en'));
  await press('Link');
  screen.getByText('There’s no link to the app yet.');
});

// "Latn" has four letters and is passed over; "en" has no region part.
test.each([
  ['ru_RU', 'RU'],
  ['sr-Latn-RS', 'RS'],
  ['en', undefined],
  [null, undefined],
])('the region of %s is %s', (locale, region) => {
  expect(deviceRegion(locale)).toBe(region);
});
