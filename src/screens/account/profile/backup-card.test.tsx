/*
 * Runs the backup card against the real profile code on a device fixture, with only the preparing
 * of the file mocked. It checks the hint for short passwords and that the time of the last backup
 * belongs to a profile, not to the device. Each test starts from a reset device and then
 * initializes the profile.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { applyLanguage } from '@/core/i18n/language';
import { randomBytes } from '@/platform/random';
import { ProfileBackup } from './backup-card';

vi.mock('@/account/backup/prepare', () => ({
  // An empty `missing` keeps the note on absent files away, and the address is merely handed on to
  // the share sheet.
  prepareSocialBackup: async () => ({ uri: 'memory://copy', missing: new Map(), cleanup: async () => {} }),
}));

const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));

async function open() {
  const view = render(<ProfileBackup />);
  // Lets what the card loads on mounting arrive before anything is read from it.
  await act(async () => {});
  return view;
}

beforeEach(async () => {
  applyLanguage('ru');
  resetDevice();
  await nativeProfile.initialize();
});

test('whoever begins a password that is too short for a backup reads how long it must be', async () => {
  const view = await open();
  await press('Создать резервную копию');
  const type = (value: string) =>
    fireEvent.change(screen.getByLabelText('Пароль резервной копии'), { target: { value } });
  // Eight characters bring up the hint, and ten, the exact minimum, remove it. The same words are
  // the field's placeholder, but a search by text does not look at placeholders.
  type('8 letter');
  screen.getByText('Пароль — от 10 символов');
  type('10 letters');
  expect(screen.queryByText('Пароль — от 10 символов')).toBe(null);
  view.unmount();
});

test('a profile is told of its own backups, and not of those that others have made on this device', async () => {
  // Two identities take turns on one device, in the order anna, vera, anna.
  const [anna, vera] = [makeIdentity(randomBytes), makeIdentity(randomBytes)];
  const signIn = (identity: typeof anna, login: string) =>
    nativeProfile.commit(identity, login, 'https://a.example', []);
  await signIn(anna, 'anna');
  let view = await open();
  await press('Создать резервную копию');
  for (const label of ['Пароль резервной копии', 'Повторите пароль']) {
    fireEvent.change(screen.getByLabelText(label), { target: { value: 'three quiet words' } });
  }
  await press('Подготовить файл');
  await press('Сохранить копию…');
  view.unmount();
  // Mounts the card afresh each time, so the answer comes from what was stored and not from the
  // state of an earlier card. A missing “not made yet” text counts as told.
  const isTold = async () => {
    view = await open();
    const told = screen.queryByText(/ещё не создавалась/) === null;
    view.unmount();
    return told;
  };
  expect(await isTold()).toBe(true);
  await nativeProfile.signOut();
  await signIn(vera, 'vera');
  expect(await isTold()).toBe(false);
  await nativeProfile.signOut();
  await signIn(anna, 'anna');
  // Signing out, and another profile's stay in between, must not lose the first profile's record.
  expect(await isTold()).toBe(true);
});
