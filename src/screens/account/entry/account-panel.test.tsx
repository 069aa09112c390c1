/*
 * Drives `AccountPanel` through its rendered controls, from the start menu to registration,
 * sign-in and restore. The modules that would reach the server are mocked, and the `.memory`
 * modules let a test go back, answer an alert, pick a file or bring the network back. `engine`
 * holds the mocks whose answers differ between tests, and `beforeEach` gives them their usual
 * ones. `fillForm` goes through registration by e-mail up to its submission, and `finish` then
 * completes the recovery key's page. `registerByCall` fills the Russian form, which confirms a
 * phone number instead.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { ExistingAccountError } from '@/account/session/registration';
import { displayRecoveryKey } from '@/account/vault/recovery-key';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { applyLanguage } from '@/core/i18n/language';
import { openAlerts, pressAlertButton } from '@/platform/alert-dialog.memory';
import { pressBack } from '@/platform/back-request.memory';
import { files } from '@/platform/files.memory';
import { pickedNext } from '@/platform/media-picker.memory';
import { network } from '@/platform/network-state.memory';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { goUnlessAsked } from '@/ui/kit/windows/ask-to-discard';
import { LookProvider } from '@/ui/theme/look';
import { AccountPanel } from './account-panel';

/**
 * Vitest lifts `vi.mock` above the imports, so its factories can use only what is hoisted along
 * with them. An ordinary constant wouldn't be initialised yet.
 */
const engine = vi.hoisted(() => ({
  createAccount: vi.fn(),
  sessionChanged: vi.fn(),
  emailOnlyRecovery: false,
  loadLegal: vi.fn(),
  policy: vi.fn(),
  restore: vi.fn(),
}));
// Only `createAccount` is replaced. `ExistingAccountError` stays the real class, so the one a test
// throws is the same that the code under test imports.
vi.mock('@/account/session/registration', async original => ({
  ...(await original<object>()),
  createAccount: engine.createAccount,
}));
vi.mock('@/account/vault/account-record', async original => ({
  ...(await original<object>()),
  // No account on the device, so the panel opens with its menu and not with the account's card.
  readAccount: async () => undefined,
}));
vi.mock('@/net/api/access/session', async original => ({
  ...(await original<object>()),
  sessionChanged: engine.sessionChanged,
}));
vi.mock('@/account/service/confirmation', async original => ({
  ...(await original<object>()),
  registrationEmailPolicy: engine.policy,
  requestRegistrationEmail: async () => ({ id: '1', retryAfter: 60 }),
  // Any code is accepted. The token `read` turns up again in the registration that a test below
  // inspects.
  verifyRegistrationEmail: async () => 'read',
  requestRegistrationCall: async () => ({ id: '1', numbers: ['+7'], expiresIn: 60 }),
  // The first check already confirms the call, so pressing one button is enough to get a confirmed
  // number.
  verifyRegistrationCall: async () => ({ confirmed: true, token: 'called', retryAfter: 0 }),
  checkRegistrationAvailability: async () => ({ loginAvailable: true, emailAvailable: true }),
}));
// Replaced as a whole, without the original. The restore test reports progress on both sides of
// `STAGED`, 0.4 and 0.6.
vi.mock('@/account/backup/restore', () => ({
  STAGED: 0.5,
  inspectBackupFile: async () => ({ data: { name: 'Anna', contacts: 1 } }),
  restoreBackupFile: engine.restore,
}));
vi.mock('../profile/legal-documents', () => ({ loadLegal: engine.loadLegal }));

const OWN_KEY = 'ab'.repeat(32);

beforeEach(() => {
  applyLanguage('en');
  // `mockReset` drops recorded calls and answers alike. `mockImplementation` below changes only
  // the answer, so counts of `policy` and `loadLegal` may include earlier tests.
  engine.createAccount.mockReset();
  engine.sessionChanged.mockReset();
  engine.emailOnlyRecovery = false;
  // The flag is read when the policy is asked for, so a test can still set it before it renders.
  engine.policy.mockImplementation(async () => ({
    required: true,
    emailOnlyRecovery: engine.emailOnlyRecovery,
    callVerification: { enabled: true, countries: ['RU'] },
  }));
  engine.loadLegal.mockImplementation(async (region, language) => ({
    region,
    language,
    enabled: false,
    documents: [],
  }));
});

/**
 * The async `act` also lets promises started by the click settle, so a test can look at the result
 * right away.
 */
const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });

async function fillForm() {
  const view = render(<LookProvider>{() => <AccountPanel />}</LookProvider>);
  // Lets what the panel loads on mount arrive before the first press.
  await act(async () => {});
  await press('Create account');
  for (const [label, text] of [
    ['Your name', 'Anna'],
    ['Login', 'anna'],
    ['Email', 'anna@example.org'],
    ['Password', 'three quiet words'],
    ['Repeat password', 'three quiet words'],
  ] as const) {
    type(label, text);
  }
  // `queryAllByRole` accepts that there are no boxes, as is the case while the documents are
  // disabled.
  for (const tick of screen.queryAllByRole('checkbox')) fireEvent.click(tick);
  await press('Email me a code');
  // Spaces, a hyphen and seven digits: the form has to let such input be confirmed, or the next
  // press wouldn't lead on.
  type('Code from the email', '12 34-56 7');
  await press('Confirm code');
  // The same label as in the menu, but now it submits the form. This opens the recovery key's
  // page, or registers at once where `emailOnlyRecovery` is set.
  await press('Create account');
  return view;
}

async function finish() {
  // `getByRole` throws unless there is exactly one box, so this also checks that the recovery
  // key's page is open.
  fireEvent.click(screen.getByRole('checkbox'));
  await press('Finish signing up');
}

test('an account that was there already shows its own key, and is then entered without another registration', async () => {
  engine.createAccount.mockResolvedValue(OWN_KEY);
  const view = await fillForm();
  await finish();
  // The server's answer carries another key than the one shown before, and the person has to see
  // it before the session begins.
  screen.getByText(displayRecoveryKey(OWN_KEY));
  expect(engine.sessionChanged).not.toHaveBeenCalled();
  // The second round confirms the key just shown. `createAccount` stays at one call, and only now
  // does the session change.
  await finish();
  expect([engine.createAccount.mock.calls.length, engine.sessionChanged.mock.calls.length]).toEqual([1, 1]);
  view.unmount();
});

// Functions rather than promises, so that the rejection doesn't exist before the test that handles
// it. The error brings its own login, `old-anna`, while an undefined key leaves the typed `anna`.
test.each([
  ['another password', () => Promise.reject(new ExistingAccountError('old-anna')), 'old-anna', /already exists/],
  ['no recovery key', () => Promise.resolve(undefined), 'anna', /already had an account/],
])('an account that was there already with %s leads to the sign-in', async (_, create, login, notice) => {
  engine.createAccount.mockImplementation(create);
  const view = await fillForm();
  await finish();
  screen.getByText(notice);
  expect((screen.getByLabelText('Login') as HTMLInputElement).value).toBe(login);
  // The login is carried over to the sign-in, the password is not.
  expect((screen.getByLabelText('Password') as HTMLInputElement).value).toBe('');
  view.unmount();
});

test('where the server keeps the key, a repeated registration comes with the same one and shows none', async () => {
  engine.emailOnlyRecovery = true;
  // The first attempt, made at the end of `fillForm`, fails. The press below is the second and
  // succeeds.
  engine.createAccount.mockRejectedValueOnce(new Error('Нет ответа сервера.')).mockResolvedValue(OWN_KEY);
  const view = await fillForm();
  await press('Create account');
  const [first, second] = engine.createAccount.mock.calls.map(([registration]) => registration);
  // A repeated attempt must send the same registration, not one with a newly made key.
  expect(second).toEqual(first);
  expect(first).toMatchObject({ login: 'anna', emailToken: 'read', emailOnlyRecovery: true, language: 'en' });
  expect(engine.sessionChanged).toHaveBeenCalledOnce();
  view.unmount();
});

test('new documents that come while somebody registers are shown for consent', async () => {
  engine.createAccount.mockRejectedValue(new Error('Ознакомьтесь с документами и подтвердите согласие.'));
  const view = await fillForm();
  // Taken as a starting point because the count already includes the form's own loading.
  const before = engine.loadLegal.mock.calls.length;
  await finish();
  expect(screen.getAllByText(/^The documents have changed/)).toHaveLength(2);
  // This field exists only in the form, so finding it proves that the recovery key's page was
  // left.
  screen.getByLabelText('Repeat password');
  expect(engine.loadLegal).toHaveBeenCalledTimes(before + 1);
  view.unmount();
});

test('whoever took too long over the recovery key comes back to the form, which asks for another code', async () => {
  engine.createAccount.mockRejectedValue(new Error('Подтверждение устарело. Повторите проверку.'));
  const view = await fillForm();
  await finish();
  expect(screen.getAllByText('Your confirmation has expired. Confirm again.')).toHaveLength(2);
  // The old confirmation must be gone as well, or the form would send the expired token again.
  expect(screen.queryByText('Your email is confirmed.')).toBeNull();
  view.unmount();
});

test('whoever goes back from the recovery key to correct something keeps that key, and what they had ticked', async () => {
  // With two documents enabled, `fillForm` finds two boxes to tick, and both must still be ticked
  // after going back.
  engine.loadLegal.mockImplementation(async (region, language) => ({
    region,
    language,
    enabled: true,
    ready: true,
    version: '1',
    documents: [
      { id: 'terms', title: 'Terms' },
      { id: 'privacy', title: 'Privacy' },
    ],
  }));
  const view = await fillForm();
  // Kept to compare: if returning made a new key, the search for this text at the end would throw.
  const key = screen.getByText(/^RIVU-/).textContent!;
  await press('Back');
  const ticks = screen.getAllByRole('checkbox').map(tick => tick.getAttribute('aria-checked'));
  expect(ticks).toEqual(['true', 'true']);
  // The name isn't part of what was confirmed, so the form can be submitted again without another
  // code.
  type('Your name', 'Anne');
  await press('Create account');
  screen.getByText(key);
  view.unmount();
});

test('another address needs another code', async () => {
  engine.createAccount.mockResolvedValue(OWN_KEY);
  const view = await fillForm();
  await press('Back');
  screen.getByText('Your email is confirmed.');
  // Only the ending differs from the address in `fillForm`, and that is enough to void the
  // confirmation.
  type('Email', 'anna@example.com');
  expect(screen.queryByText('Your email is confirmed.')).toBeNull();
  view.unmount();
});

/**
 * Expects the Russian form to be open already, and leaves it complete, with the number confirmed
 * but nothing submitted.
 */
async function registerByCall(): Promise<void> {
  for (const [label, text] of [
    ['Ваше имя', 'Вера'],
    ['Логин', 'vera'],
    ['E-mail', 'vera@example.org'],
    ['Пароль', 'three quiet words'],
    ['Повторите пароль', 'three quiet words'],
    ['Номер телефона', '79991234567'],
  ] as const) {
    type(label, text);
  }
  await press('Получить проверочный номер');
  screen.getByText('Номер телефона подтвержден');
}

test('nobody gives up a confirmed number by going back, or elsewhere, before they agree', async () => {
  applyLanguage('ru');
  const view = render(<LookProvider>{() => <AccountPanel />}</LookProvider>);
  await act(async () => {});
  await press('Создать аккаунт');
  await registerByCall();
  const goElsewhere = vi.fn();
  // Leaving by way of another part of the app has to ask too, and a refusal must not run the
  // callback.
  act(() => goUnlessAsked(goElsewhere));
  act(() => pressAlertButton('Отмена'));
  expect(goElsewhere).not.toHaveBeenCalled();
  // The first answer stays and the second leaves. The check at the start of each round shows that
  // the number outlived the refusal before it.
  for (const answer of ['Отмена', 'Назад']) {
    screen.getByText('Номер телефона подтвержден');
    act(() => void pressBack());
    act(() => pressAlertButton(answer));
  }
  screen.getByText('Начнём общаться');
  await press('Создать аккаунт');
  act(() => void pressBack());
  // On the recovery key's page nothing is lost by going back, so no question may appear.
  expect(openAlerts).toEqual([]);
  view.unmount();
});

test('a confirmed call completes the form, and another language asks for consent to its own documents', async () => {
  applyLanguage('ru');
  const view = render(<LookProvider>{() => <AccountPanel />}</LookProvider>);
  await act(async () => {});
  await press('Создать аккаунт');
  // Enter in the password field submits the empty form, which brings up the general notice.
  fireEvent.keyDown(screen.getByLabelText('Пароль'), { key: 'Enter' });
  expect(screen.getAllByText('Проверьте отмеченные поля.')).toHaveLength(2);
  await registerByCall();
  expect(screen.queryByText('Проверьте отмеченные поля.')).toBeNull();

  // Whoever goes back from the recovery key corrects their name, and needs no other call.
  await press('Создать аккаунт');
  // Saved so that the usual answer can be put back before the language changes.
  const answer = engine.policy.getMockImplementation()!;
  // A promise that never settles: coming back to the form must not wait for the policy before
  // fields and buttons work.
  engine.policy.mockImplementation(() => new Promise(() => {}));
  await press('Назад');
  type('Ваше имя', 'Вера Ивановна');
  expect(screen.getByLabelText<HTMLInputElement>('Ваше имя').value).toBe('Вера Ивановна');
  screen.getByText('Номер телефона подтвержден');
  // The attribute may be absent or `false`, and either means that the button can be used.
  expect(screen.getByRole('button', { name: 'Создать аккаунт' }).getAttribute('aria-disabled')).not.toBe('true');

  engine.createAccount.mockRejectedValue(new Error('Подтверждение устарело. Повторите проверку.'));
  await press('Создать аккаунт');
  fireEvent.click(screen.getByRole('checkbox'));
  await press('Завершить регистрацию');
  screen.getByRole('button', { name: 'Получить проверочный номер' });

  engine.policy.mockImplementation(answer);
  // Consent given to the Russian documents can't stand for the English ones, so even when these
  // fail to load the form must ask for them to be read.
  engine.loadLegal.mockRejectedValue(new Error('Не удалось загрузить документы.'));
  await act(async () => applyLanguage('en'));
  await press('Email me a code');
  screen.getByText('Read the documents and tick the boxes.');
  view.unmount();
});

test('who has no number that can be called gets to the registration by e-mail', async () => {
  applyLanguage('ru');
  const view = render(<LookProvider>{() => <AccountPanel />}</LookProvider>);
  await act(async () => {});
  await press('Создать аккаунт');
  type('Логин', 'vera');
  // The way to the other form is offered only after a number such as `+49` has been typed, not
  // beforehand.
  expect(screen.queryByRole('button', { name: 'Перейти на английский' })).toBeNull();
  type('Номер телефона', '+49');
  await press('Перейти на английский');
  screen.getByRole('button', { name: 'Email me a code' });
  // Changing the language swaps the way of confirming, but what was typed must survive it.
  expect(screen.getByLabelText<HTMLInputElement>('Login').value).toBe('vera');
  view.unmount();
});

test('what keeps the buttons off is said at its field, once that is left', async () => {
  applyLanguage('ru');
  const view = render(<LookProvider>{() => <AccountPanel />}</LookProvider>);
  await act(async () => {});
  await press('Создать аккаунт');
  const password = screen.getByLabelText('Пароль');
  fireEvent.change(password, { target: { value: 'short' } });
  // Five characters are too few, yet nothing is said while the person may still be typing.
  expect(screen.queryByText('Придумайте пароль — не менее 12 символов.')).toBeNull();
  fireEvent.blur(password);
  // `findByText` waits, as the message may come a moment after the blur.
  await screen.findByText('Придумайте пароль — не менее 12 символов.');
  fireEvent.change(password, { target: { value: 'three quiet words' } });
  // Once the text is long enough, the message goes without another blur.
  expect(screen.queryByText('Придумайте пароль — не менее 12 символов.')).toBeNull();
  view.unmount();
});

test.each([
  ['a retry', () => press('Try again')],
  ['the network that is back', () => act(async () => network.change({ connected: true, type: 'wifi' }))],
])('%s brings the documents and the conditions, and a missing code is named', async (_, retry) => {
  // `Once` makes only the first loading fail, and the retry gets the usual answers from
  // `beforeEach`.
  engine.loadLegal.mockRejectedValueOnce(new Error('Не удалось загрузить документы.'));
  engine.policy.mockRejectedValueOnce(new Error('away'));
  const view = render(<LookProvider>{() => <AccountPanel />}</LookProvider>);
  await act(async () => {});
  await press('Create account');
  screen.getByText('Couldn’t load the documents.');
  // Without the conditions from the server no code can be asked for, so the button is missing
  // until the retry.
  expect(screen.queryByRole('button', { name: 'Email me a code' })).toBeNull();
  await retry();
  await press('Create account');
  screen.getByText('Get a code by email, type it in and tap “Confirm code”.');
  view.unmount();
});

test('on the phone nobody signs in', async () => {
  const view = render(
    <MessengerProvider value={createMessengerSource({ hub: { calls: { active: 'f'.repeat(64) } } as Messenger })}>
      <AccountPanel signedOut />
    </MessengerProvider>,
  );
  await press('Sign in');
  screen.getByText('End your call first.');
  // The button stays in place but is marked as disabled, next to the text that names the reason.
  expect(screen.getByRole('button', { name: 'Sign in' }).getAttribute('aria-disabled')).toBe('true');
  expect(screen.queryByRole('button', { name: 'I don’t have an account yet' })).toBeNull();
  view.unmount();
});

test('a restore can be left until it changes the device', async () => {
  applyLanguage('ru');
  let reach = (_: number) => {};
  // Hands the progress callback to the test and never settles, so the restore stays under way for
  // as long as the test needs.
  engine.restore.mockImplementation((_, { progress }) => new Promise(() => (reach = progress)));
  const file = { uri: `${files.cache}anna.roda`, name: 'anna.roda' };
  await files.write(file.uri, 'RODA');
  // Queues the file that the picker will return for the press below.
  pickedNext.media.push(file);
  render(<AccountPanel />);
  await act(async () => {});
  await press('Восстановить из копии');
  await press('Выберите файл резервной копии.');
  type('Пароль для восстановления', 'three quiet words');
  await press('Проверить копию');
  await press('Восстановить профиль');
  const back = screen.getByRole<HTMLButtonElement>('button', { name: 'Назад' });
  await act(async () => reach(0.4));
  // 0.4 is below the mocked `STAGED` of 0.5, so the restore can still be left. At 0.6 the button
  // is off.
  expect(back.disabled).toBe(false);
  await act(async () => reach(0.6));
  expect(back.disabled).toBe(true);
  // The system's back gesture must be held as well, so the progress text has to be there still.
  act(() => void pressBack());
  screen.getByText('Восстанавливаем…');
});
