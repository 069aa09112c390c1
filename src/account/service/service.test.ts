/*
 * Checks how replies of the account service become results or texts for the user. Two servers are
 * used: a faulty one, which gives a chosen answer to a direct `request`, and the account fixture,
 * which records the operations and bodies it was sent. The registration tests go through the
 * functions of `confirmation` to the second one. Timers and language are shared by the tests, so
 * both are put back after each.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import {
  type Answer,
  cutsTheConnection,
  type FaultyServer,
  neverAnswers,
  redirects,
  replies,
  startFaultyServer,
} from '@/net/test-server/faulty-server';
import { accountServerBeforeEach, register } from '../account.fixture';
import {
  assertRegistrationAvailable,
  checkRegistrationAvailability,
  parseRegistrationAvailability,
  registrationEmailPolicy,
  requestPasswordRecovery,
  requestRegistrationCall,
  verifyRegistrationCall,
} from './confirmation';
import { normalizeLogin } from './login';
import { type AccountOperation, request } from './request';

const accounts = accountServerBeforeEach();
let faulty: FaultyServer;
beforeEach(async () => {
  faulty = await startFaultyServer();
});
afterEach(async () => {
  // Comes before the closing of the server, so that it doesn't run on the fake timers of a test
  // that failed midway.
  vi.useRealTimers();
  applyLanguage('en');
  await faulty.close();
});

const NO_ANSWER = 'Нет ответа сервера. Проверьте интернет и повторите.';
const REFUSED = 'Не удалось войти. Попробуйте ещё раз.';
const page: Answer = response => void response.end('<html>secret</html>');
/**
 * Promises 100 bytes, sends 13 and breaks off 20 ms later. The status has arrived by then, so it
 * is the reading of the body that fails.
 */
const half: Answer = response => {
  response.writeHead(200, { 'Content-Length': 100 }).write('{"publicKey":');
  setTimeout(() => response.destroy(), 20);
};

test('a login has one form', () => {
  expect(normalizeLogin(' Ivan.Petrov ')).toBe('ivan.petrov');
  expect(normalizeLogin('Ёлка_7')).toBe('ёлка_7');
  // Two characters are too few and 41 too many; a sign can't come first, and "ä" is in neither of
  // the two alphabets.
  for (const login of ['ab', 'a'.repeat(41), '-anna', '.anna', '_anna', 'an na', 'änna']) {
    expect(() => normalizeLogin(login)).toThrow('Логин: от 3 до 40 букв или цифр, без пробелов.');
  }
});

// An object is the reply that `request` gives back, a string the message it fails with.
// `accountLogin` with status 409 is a reply for `create` but a failure for `sign-in`, since open
// conflicts are listed by operation.
test.each<[string, AccountOperation, Answer, object | string]>([
  ['a riddle for a registration', 'create', replies({ challenge: {} }, 409), { challenge: {} }],
  ['an account that exists', 'create', replies({ accountLogin: 'anna' }, 409), { accountLogin: 'anna' }],
  ['a taken login', 'create', replies({ error: 'Занято.' }, 409), 'Занято.'],
  ['a conflict elsewhere', 'sign-in', replies({ accountLogin: 'anna', error: 'Нет.' }, 409), 'Нет.'],
  ['a refusal without a text', 'delete', replies({}, 500), REFUSED],
  ['a refusal without anything', 'sign-in', replies(null, 500), REFUSED],
  ['a page of somebody else', 'sign-in', page, 'Неверный ответ сервера.'],
  ['another address', 'sign-in', redirects('/elsewhere'), NO_ANSWER],
  ['a broken connection', 'sign-in', cutsTheConnection, NO_ANSWER],
  ['half an answer', 'sign-in', half, NO_ANSWER],
])('%s is understood', async (_, operation, answer, outcome) => {
  faulty.answer(answer);
  const reply = await request(faulty.url, operation, {}).catch((error: Error) => error.message);
  expect(reply).toEqual(outcome);
});

test('a silent server is given up, later where it has a letter to send', async () => {
  faulty.answer(neverAnswers);
  // Only these two are faked: the connection to the local server needs the rest to go on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  for (const [operation, seconds] of [
    ['phone-verify', 15],
    ['phone-request', 30],
  ] as const) {
    const outcome = vi.fn();
    const asked = request(faulty.url, operation, {}).catch(outcome);
    // Stops 1 ms short, at 14,999 or 29,999, so that the next step shows the exact limit.
    await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
    expect(outcome).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    await asked;
    expect(outcome).toHaveBeenCalledWith(new Error(NO_ANSWER));
  }
  // The server is still silent and the fake clock stands, so only the aborted signal can end this
  // request. It gives the same text as a timeout.
  await expect(request(faulty.url, 'availability', {}, { signal: AbortSignal.abort() })).rejects.toThrow(NO_ANSWER);
});

test('a taken login or address shows before anything is sent', async () => {
  const { login, email } = await register(accounts);
  // The space before the address is trimmed before it is sent. Both are taken, and the login is
  // named first.
  const both = await checkRegistrationAvailability({ login, email: ` ${email}` });
  expect(() => assertRegistrationAvailable(both)).toThrow('Этот логин уже занят.');
  const address = await checkRegistrationAvailability({ email });
  expect(address).toEqual({ emailAvailable: false });
  expect(() => assertRegistrationAvailable(address)).toThrow('Этот e-mail уже связан с аккаунтом.');
  // The empty address is left out of the question about availability, so the login alone decides.
  // The failure comes before `phone-request` is sent.
  await expect(requestRegistrationCall(login, '+7 999 000-00-00', '', undefined)).rejects.toThrow('Этот логин');
  expect(accounts.operations).not.toContain('phone-request');
  // Both were asked about and only one was answered: the missing answer isn't a boolean, so the
  // whole reply is refused.
  expect(() => parseRegistrationAvailability({ loginAvailable: true }, { login, email })).toThrow(
    'Не удалось проверить',
  );
});

test('a call from the own phone confirms it, in the language of the interface; letters have only two', async () => {
  applyLanguage('de');
  expect(await registrationEmailPolicy()).toMatchObject({ required: true, callVerification: { enabled: true } });
  const { id, numbers } = await requestRegistrationCall('vera', '+7 999 000-00-00', 'vera@example.org', undefined);
  expect(numbers).toHaveLength(1);
  // The fixture confirms at the second question, so the order of these two calls matters. Until
  // then the token is an empty string.
  expect(await verifyRegistrationCall('vera', id)).toMatchObject({ confirmed: false, token: '' });
  expect(await verifyRegistrationCall('vera', id)).toMatchObject({
    confirmed: true,
    token: expect.stringMatching(/./),
  });
  await requestPasswordRecovery('vera@example.org');
  const languages = ['email-policy', 'phone-request', 'recovery-request'].map(
    name => accounts.bodies.get(name)?.language,
  );
  // The policy and the call keep "de", while the letter falls back to "en", as every language but
  // "ru" does.
  expect(languages).toEqual(['de', 'de', 'en']);
});
