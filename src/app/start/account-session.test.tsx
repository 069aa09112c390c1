/*
 * Drives `AccountSession` through its pages with the real `nativeProfile` and in-memory secrets,
 * and tells sessions apart by a number that its child draws. Failures are injected for one call
 * each, so that the next try goes through. Texts are looked up in Russian, which is why the
 * language is set first.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { Text } from 'react-native';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { resetDevice, signedInDevice, somebody } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { applyLanguage } from '@/core/i18n/language';
import { secrets } from '@/platform/secrets.memory';
import { AccountSession } from './account-session';

beforeAll(() => applyLanguage('ru'));
afterEach(cleanup);

let built = 0;
beforeEach(async () => {
  built = 0;
  resetDevice();
  await nativeProfile.initialize();
});

/**
 * The initializer of `useState` runs once per mount, so the number grows only when the child is
 * mounted anew, not when it is merely drawn again.
 */
function Inside() {
  const [number] = useState(() => ++built);
  return <Text>{`session ${number}`}</Text>;
}

const open = () =>
  render(
    <AccountSession>
      <Inside />
    </AccountSession>,
  );
const sees = (text: string) => waitFor(() => expect(document.body.textContent).toContain(text));

test('a profile that can not be opened is opened by another try; each session begins anew', async () => {
  const read = vi.spyOn(secrets, 'get').mockRejectedValueOnce(new Error('Не удалось прочитать аккаунт.'));
  // The profile was already initialized before the test; a single `false` makes the session open
  // it once more and meet the failing read.
  vi.spyOn(nativeProfile, 'ready').mockReturnValueOnce(false);
  open();
  await sees('Не удалось прочитать аккаунт.');
  read.mockRestore();
  act(() => screen.getByText('Попробовать снова').click());
  await sees('session 1');

  const { identity, login, url, values } = somebody('vera');
  await nativeProfile.commit(identity, login, url, values);
  await act(async () => nativeProfile.changed());
  await sees('session 2');
  await act(() => nativeProfile.signOut());
  await sees('Войти');
  // The same account comes back, and still the child must start from nothing: 3, not the earlier
  // 2.
  await nativeProfile.commit(identity, login, url, values);
  await act(async () => nativeProfile.changed());
  await sees('session 3');
});

test('a deleted account leaves by its own page', async () => {
  await signedInDevice();
  open();
  await sees('session');
  await act(() => nativeProfile.signOut(true));
  await sees('Аккаунт удалён');
  // Leaving fails once. Trying again leads back to the page of the deleted account, not past it,
  // so the button has to be pressed again.
  const remove = vi.spyOn(secrets, 'remove').mockRejectedValueOnce(new Error('Диск занят.'));
  act(() => screen.getByText('На страницу входа').click());
  await sees('Диск занят.');
  remove.mockRestore();
  act(() => screen.getByText('Попробовать снова').click());
  await sees('Аккаунт удалён');
  const leave = screen.getByText('На страницу входа');
  // Both clicks fall into one `act`, before the button can be drawn as disabled: the second must
  // do no harm.
  act(() => {
    leave.click();
    leave.click();
  });
  await sees('session');
});
