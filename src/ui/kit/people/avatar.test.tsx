import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { Text } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { provideStatuses } from '@/chat/stories/use-statuses';
import { applyLanguage } from '@/core/i18n/language';
import { InsetsProvider } from '@/platform/window-frame';
import { mediaViewerCount } from '../windows/chat-cover';
import { Avatar, type AvatarProps } from './avatar';
import { avatarColor, avatarInitials } from './avatar-picture';
import { type ContactAvatarMenuProps, provideContactPictures } from './contact-pictures';

const changeContactPhoto = vi.fn<(peer: string, photo: string, owner?: string) => Promise<string>>();
const openContactStories = vi.fn();
/**
 * Replaced at each drawing of the menu. Read it afresh after an `act`, because a kept copy would
 * hold old handlers and an old `busy`.
 */
let menu: ContactAvatarMenuProps;

provideContactPictures({
  ContactAvatarMenu(props) {
    menu = props;
    return <Text>Menu</Text>;
  },
  getIdentity: async () => ({ publicKey: 'owner' }),
  changeContactPhoto,
});
provideStatuses({
  ready: true,
  // Three kinds of contact come of this: "boris" has no status, "clara" has a new one, and others
  // such as "anna" have one already seen.
  hasStatus: peer => peer !== 'boris',
  hasUnseenStatus: peer => peer === 'clara',
  openPeer: openContactStories,
});

beforeEach(() => {
  // The tests look for Russian labels, so the language can't be left to the surroundings.
  applyLanguage('ru');
  // Must come before rendering: the avatar takes hold of `setTimeout` when it mounts.
  vi.useFakeTimers();
});
afterEach(() => {
  // Unmounting cancels timers that were set with the fake clock, so it has to happen before the
  // real one returns.
  cleanup();
  vi.useRealTimers();
  vi.clearAllMocks();
});

const frame = { x: 0, y: 0, width: 412, height: 915 };
const metrics = { frame, insets: { top: 0, right: 0, bottom: 0, left: 0 } };
const avatar = (look: Partial<AvatarProps>) => (
  <InsetsProvider initialMetrics={metrics}>
    <Avatar name="Анна" {...look} />
  </InsetsProvider>
);
/**
 * The asynchronous form also lets promises settle between timers, which opening the menu needs
 * because it awaits the identity.
 */
const pass = (milliseconds: number) => act(async () => void (await vi.advanceTimersByTimeAsync(milliseconds)));
const tap = () => act(async () => void fireEvent.click(screen.getByRole('button', { name: 'Фото: Анна' })));
const isOpen = (text: string) => !!screen.queryByText(text);
/**
 * Gives null when there is no image, that is, when initials are drawn.
 */
const shownPhoto = () => document.querySelector('img')?.getAttribute('src') ?? null;

test.each([
  ['Анна Мария Смирнова', 'АМ'],
  ['  boris ', 'B'],
  ['😀 Emoji', '😀E'],
  ['', ''],
])('the initials of "%s" are "%s"', (name, initials) => {
  expect(avatarInitials(name)).toBe(initials);
  // Holds for the empty name too: its sum is 0, which is still a valid index.
  expect(avatarColor(name)).toMatch(/^#/);
});

test('without a contact or a photo of one’s own an avatar is only a picture', () => {
  // `onPress` alone doesn't make an avatar touchable; it takes `peer` or `onPhotoChange`.
  render(avatar({ onPress: () => {} }));
  expect(screen.queryByRole('button')).toBeNull();
});

test('a screen reader tells of a new status, as the ring does', () => {
  const { rerender } = render(avatar({ peer: 'clara' }));
  const told = () => screen.queryByRole('button', { name: 'Фото: Анна', description: 'Новый статус' });
  expect(told()).not.toBeNull();
  rerender(avatar({ peer: 'anna' }));
  expect(told()).toBeNull();
});

test('one tap acts when no second one follows; two show the photo large', async () => {
  const press = vi.fn();
  render(avatar({ peer: 'anna', onPress: press, doubleTapPreview: true }));
  await tap();
  // One millisecond short of the 300 for which a first tap waits for a second.
  await pass(299);
  expect(press).not.toHaveBeenCalled();
  await pass(1);
  expect(press).toHaveBeenCalledTimes(1);
  await tap();
  await tap();
  await pass(1000);
  // Still the one call from before: the two quick taps opened the preview and added none.
  expect(press).toHaveBeenCalledTimes(1);
  fireEvent.click(screen.getByText('История'));
  expect(openContactStories).toHaveBeenCalledExactlyOnceWith('anna');
});

test('a long press opens the menu and is no tap', async () => {
  const press = vi.fn();
  render(avatar({ peer: 'anna', onPress: press }));
  const target = screen.getByRole('button');
  fireEvent.mouseDown(target, { button: 0, buttons: 1 });
  // Longer than the 500 milliseconds after which a press counts as long.
  await pass(600);
  fireEvent.mouseUp(target, { button: 0 });
  // A browser sends a click after the button is released. The avatar has to ignore it, or `press`
  // would be called on top of the menu.
  await tap();
  expect([isOpen('Menu'), press.mock.calls.length]).toEqual([true, 0]);
  expect(mediaViewerCount()).toBe(2);
});

test('a photo that can’t be stored leaves the menu open with the reason; a stored one is shown at once', async () => {
  const view = render(avatar({ peer: 'anna', photo: 'old' }));
  await tap();
  // Fails once, so the second attempt below gets its own answer.
  changeContactPhoto.mockRejectedValueOnce(new Error('Контакт больше недоступен.'));
  await act(async () => menu.onPhoto('new'));
  expect([isOpen('Контакт больше недоступен.'), menu.busy]).toEqual([true, false]);

  let store = (_photo: string) => {};
  // Stays pending until `store` is called, which holds the menu in its busy state for the checks
  // in between.
  changeContactPhoto.mockReturnValueOnce(
    new Promise(resolve => {
      store = resolve;
    }),
  );
  await act(async () => {
    menu.onPhoto('new');
    menu.onPhoto('newer');
    menu.onClose();
  });
  expect(menu.busy).toBe(true);
  await act(async () => menu.onClose());
  expect(isOpen('Menu')).toBe(true);
  await act(async () => store('new'));
  await pass(1000);
  // The first entry is the failed attempt and the second the stored one; "newer" came while "new"
  // was being stored and never got through. The owner is the key read when the menu opened.
  expect(changeContactPhoto.mock.calls).toEqual([
    ['anna', 'new', 'owner'],
    ['anna', 'new', 'owner'],
  ]);
  // The `photo` prop is still "old" here, so "new" can come only from what the avatar remembers of
  // the change.
  expect([isOpen('Menu'), shownPhoto()]).toEqual([false, 'new']);

  // Another contact means another key, so the avatar mounts anew and the photo chosen for "anna"
  // isn't shown for "boris".
  view.rerender(avatar({ peer: 'boris', photo: 'old' }));
  expect(shownPhoto()).toBe('old');
});
