import { expect, test } from 'vitest';
import { copyOfDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { listContacts, saveContact } from '@/model/contacts/contact-list';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { blobTable } from '@/native/stand-ins/blob-table.memory';
import { files } from '@/platform/files.memory';
import { secureMessaging } from '@/secure/protocol/engine/bridge';
import { accountServerBeforeEach, confirmedRegistration, PASSWORD, register, takePhone } from '../account.fixture';
import { requestPasswordRecovery, requestRegistrationEmail, verifyPasswordRecovery } from '../service/confirmation';
import { readAccount } from '../vault/account-record';
import { exportRecoveryKey } from '../vault/recovery-export';
import { generateRecoveryKey } from '../vault/recovery-key';
import { syncAccount } from '../vault/vault-sync';
import { deleteOwnAccount } from './deletion';
import { resetRecoveredPassword } from './password-reset';
import { createAccount, ExistingAccountError, type Registration } from './registration';
import { signIn } from './sign-in';
import { signOutAccount } from './sign-out';

const server = accountServerBeforeEach();
const NEW_PASSWORD = 'other quiet words';
const NO_ANSWER = 'Нет ответа сервера. Проверьте интернет и повторите.';
const boris = { publicKey: 'b'.repeat(64), name: 'Борис', mode: 'vps-relay' } as const;

/** The account is made, and the device doesn't learn of it. */
async function createUnheard(registration: Registration): Promise<void> {
  // The first `create` is answered with a challenge, and the second, which carries the device's
  // answer, makes the account. Only the reply to the second is lost. The counter then runs past 2,
  // so later tries are answered without a reset of `fate`.
  let tries = 0;
  server.fate = operation => (operation === 'create' && ++tries === 2 ? 'unanswered' : 'answered');
  await expect(createAccount(registration)).rejects.toThrow(NO_ANSWER);
}

test('a profile leaves, comes back and moves to another phone with all it had', async () => {
  const recoveryKey = generateRecoveryKey();
  const { login } = await register(server, { recoveryKey });
  await saveContact({ ...boris, note: 'сосед' });
  await syncAccount();
  const identity = await getIdentity();

  await signOutAccount();
  expect(await readAccount()).toBeUndefined();
  await expect(signIn(login, 'not the password')).rejects.toThrow(/^Не подошёл логин или пароль\./);
  // Spaces and capitals around a right login must not matter, since `signIn` normalizes it before
  // asking for the salt.
  await signIn(` ${login.toUpperCase()} `, PASSWORD);
  expect(await listContacts()).toMatchObject([boris]);

  // This phone has never seen the profile, so the identity, contact, settings and recovery key
  // checked below can only have come from the account's copy.
  await takePhone();
  await signIn(login, PASSWORD);
  expect(await getIdentity()).toEqual(identity);
  expect(await listContacts()).toMatchObject([{ ...boris, note: 'сосед' }]);
  expect(await loadSettings()).toMatchObject({ displayName: 'Анна' });
  expect(await readAccount()).toMatchObject({ login, recoveryKey, revision: 2 });
});

test('nothing secret goes to a server that asks in an unknown way', async () => {
  const registration = await confirmedRegistration(server);
  // One salt is a digit short, the other has the right length but capital letters.
  // `derivePassword` refuses both before there is a proof to send.
  for (const salt of ['a'.repeat(31), 'A'.repeat(32)]) {
    server.fate = () => ({ reply: { iterations: 600_000, salt } });
    await expect(signIn('anna', PASSWORD)).rejects.toThrow('Не удалось проверить данные аккаунта.');
  }
  // The salt is well formed here, so the rounds alone, one more than expected, cause the refusal.
  server.fate = () => ({ reply: { iterations: 600_001, salt: 'a'.repeat(32) } });
  await expect(signIn('anna', PASSWORD)).rejects.toThrow('Неизвестная версия аккаунта. Обновите приложение.');
  expect(server.operations).not.toContain('sign-in');

  // Each field has the length that `answerDeviceClaim` demands, so this one fails only at
  // decryption. The variants below fail earlier: one at the length check, with 94 digits instead
  // of 96, and the other for not being a record.
  const challenge = {
    id: 'a'.repeat(32),
    publicKey: 'b'.repeat(64),
    nonce: 'c'.repeat(48),
    ciphertext: 'd'.repeat(96),
  };
  for (const riddle of [challenge, { ...challenge, ciphertext: 'd'.repeat(94) }, 'riddle']) {
    // Emptied for each riddle, so that a single `create` shows that no second request with a
    // device claim followed.
    server.operations.length = 0;
    server.fate = () => ({ reply: { challenge: riddle } });
    await expect(createAccount(registration)).rejects.toThrow('Не удалось проверить подключение. Повторите вход.');
    expect(server.operations).toEqual(['create']);
  }
});

test('a registration that finds an account of the same profile asks for its password', async () => {
  const registration = await confirmedRegistration(server, { recoveryKey: generateRecoveryKey() });
  await createUnheard(registration);
  // The device and its profile are the same, but login and recovery key differ from those of the
  // account that was really made.
  const again = { ...registration, login: 'somebody-else', recoveryKey: generateRecoveryKey() };
  const failure = await createAccount({ ...again, password: NEW_PASSWORD }).catch(error => error);
  expect(failure).toBeInstanceOf(ExistingAccountError);
  // The error names the login on the server, not the one just typed, so that the person knows
  // which account to enter.
  expect(failure.login).toBe(registration.login);
  // With the first password the repeat signs in and returns the first key. Returning the newly
  // generated one would leave the person with a key that doesn't open the account.
  expect(await createAccount(again)).toBe(registration.recoveryKey);
});

test('an account that was made after a sign-out opens by signing in, too', async () => {
  await register(server);
  await signOutAccount();
  const registration = await confirmedRegistration(server);
  await createUnheard(registration);
  // The device still counts as signed out and holds the identity it prepared for registering.
  // `signIn` recognises that identity as its own and commits it as a registration.
  await signIn(registration.login, PASSWORD);
  expect(await readAccount()).toMatchObject({ login: registration.login });
});

test('a mistyped password deletes nothing, and the right one all that names the profile', async () => {
  const { login } = await register(server);
  await saveContact(boris);
  await exportRecoveryKey(login, generateRecoveryKey());
  const { publicKey } = await getIdentity();
  // Gives the profile some messaging state, so that the check after the mistyped password has
  // something to find.
  await secureMessaging.beginInstance(publicKey);
  // The derived key is compared with the one in the account record, so a mistake is noticed before
  // any `delete` request.
  await expect(deleteOwnAccount('not the password')).rejects.toThrow('Не подошёл логин или пароль.');
  expect(await secureMessaging.status(publicKey)).not.toBeNull();
  expect(server.operations).not.toContain('delete');

  await deleteOwnAccount(PASSWORD);
  // Deletion first leaves a mark on the signed-out profile; `finishDeletedProfile` then does the
  // clearing that the names below are checked for.
  expect(nativeProfile.signedOutProfile()).toMatchObject({ deleted: true });
  await nativeProfile.finishDeletedProfile();
  const stores = [...Object.values(copyOfDevice()), blobTable.held, files.held];
  const left = stores.flatMap(store => [...store.keys()]);
  // Looks at the names of entries in all the gathered stores, not at their contents.
  expect(left.filter(name => name.includes(publicKey) || name.includes('recovery-key'))).toEqual([]);
  // Passes only if the server accepts a registration letter for the login of the deleted account.
  await requestRegistrationEmail(login, `${login}@example.org`, undefined);
});

test.each([
  ['another account', false],
  ['a new one of the same login', true],
])('the other phone of a deleted account can be cleared, too, and then takes %s', async (_, isSameLogin) => {
  const { login } = await register(server);
  const other = await takePhone();
  await signIn(login, PASSWORD);
  await deleteOwnAccount(PASSWORD);
  await takePhone();
  // In the second case the login is the same but the account is new, with another password and
  // another profile.
  const next = await register(server, isSameLogin ? { login, password: NEW_PASSWORD } : {});

  await takePhone(other);
  // The old phone still has its own record, so the old password passes the local check although
  // the server's account is gone.
  await deleteOwnAccount(PASSWORD);
  await nativeProfile.finishDeletedProfile();
  // Signing in also shows that the late deletion didn't take the new account with it, even under
  // the same login.
  await signIn(next.login, next.password);
  expect(await readAccount()).toMatchObject({ login: next.login });
});

test("a forgotten password is replaced, yet never by somebody else's account", async () => {
  const recoveryKey = generateRecoveryKey();
  const { login, email } = await register(server, { recoveryKey });
  const annas = await takePhone();
  await register(server);
  // Every attempt asks for a new code, so none of them depends on a token that an earlier one may
  // have used up.
  const verified = async () => {
    const { id } = await requestPasswordRecovery(email);
    return verifyPasswordRecovery(id, server.codeFor(email));
  };
  // The phone now in hand is signed in to another account. Resetting there would replace that
  // profile, so it is refused although code and key are right.
  await expect(resetRecoveredPassword(await verified(), recoveryKey, NEW_PASSWORD)).rejects.toThrow(
    'Войдите в тот же аккаунт, чтобы открыть сохранённую переписку.',
  );

  // A phone without an account knows no key, so here the typed one counts.
  await takePhone();
  await expect(resetRecoveredPassword(await verified(), generateRecoveryKey(), NEW_PASSWORD)).rejects.toThrow(
    'Неверный ключ восстановления.',
  );
  await resetRecoveredPassword(await verified(), recoveryKey, NEW_PASSWORD);
  expect(await readAccount()).toMatchObject({ login, recoveryKey });

  // The phone that was signed in knows the key, and is shut out until it has the new password.
  await takePhone(annas);
  await saveContact(boris);
  // The reset gave the account a new token, and this phone still sends the old one. The contact
  // saved above has to wait.
  await expect(syncAccount()).rejects.toThrow();
  // The key comes from this phone's own account record, which is preferred to a typed one.
  await resetRecoveredPassword(await verified(), '', 'third quiet words');
  await syncAccount();
  // Nothing is pending any more, so the change made while shut out has gone up.
  expect((await readAccount())?.pending).toBeUndefined();
});

/**
 * `prepare` does its work while the server answers and returns the action under test, which must
 * bear being called twice. `check` looks at the result, whether it took one call or two.
 */
type Step = { prepare(): Promise<() => Promise<unknown>>; check(): Promise<void> };

/**
 * A record alone could hold a token that the server doesn't accept, so this also uploads a change.
 */
const isSignedIn = async () => {
  expect(await readAccount()).toMatchObject({ revision: expect.any(Number) });
  expect(await loadSettings()).toMatchObject({ displayName: 'Анна' });
  await saveContact(boris);
  await syncAccount();
};

const steps: Record<string, Step> = {
  registration: {
    async prepare() {
      const registration = await confirmedRegistration(server);
      return () => createAccount(registration);
    },
    check: isSignedIn,
  },
  'registration after a sign-out': {
    async prepare() {
      await register(server);
      await signOutAccount();
      const registration = await confirmedRegistration(server);
      return () => createAccount(registration);
    },
    check: isSignedIn,
  },
  'sign-in': {
    async prepare() {
      const { login } = await register(server);
      await signOutAccount();
      return () => signIn(login, PASSWORD);
    },
    check: isSignedIn,
  },
  'new password': {
    async prepare() {
      const recoveryKey = generateRecoveryKey();
      const { email } = await register(server, { recoveryKey });
      await signOutAccount();
      const { id } = await requestPasswordRecovery(email);
      const verified = await verifyPasswordRecovery(id, server.codeFor(email));
      return () => resetRecoveredPassword(verified, recoveryKey, NEW_PASSWORD);
    },
    check: isSignedIn,
  },
  upload: {
    async prepare() {
      await register(server);
      await saveContact(boris);
      return syncAccount;
    },
    // Reads the contact on another phone, as the local list would show it even if the upload had
    // failed.
    async check() {
      const { login } = (await readAccount())!;
      await takePhone();
      await signIn(login, PASSWORD);
      expect(await listContacts()).toMatchObject([boris]);
    },
  },
  deletion: {
    async prepare() {
      await register(server);
      return () => deleteOwnAccount(PASSWORD);
    },
    check: async () => expect(nativeProfile.signedOutProfile()).toMatchObject({ deleted: true }),
  },
};

test.each(Object.entries(steps))('%s: a server that is gone at any moment costs one more try', async (_, step) => {
  for (const broken of ['unsent', 'unanswered'] as const) {
    // `at` is the number of requests answered before the failure. For an action of two requests, 0
    // breaks the first, 1 the second, and 2 none, which leaves `isBroken` false and ends the loop.
    for (let at = 0, isBroken = true; isBroken; at++) {
      await takePhone();
      // Runs before the failing `fate` is set, so its own requests aren't counted.
      const act = await step.prepare();
      isBroken = false;
      let left = at;
      // Once gone, it stays away until the person tries again.
      server.fate = () => {
        if (left-- > 0) return 'answered';
        // The first failing request gets the fate under test and those after it are unsent. If the
        // server came back at once, the sign-in that a password reset tries after a failure could
        // succeed and hide the error.
        const fate = isBroken ? 'unsent' : broken;
        isBroken = true;
        return fate;
      };
      const outcome = await act().catch(error => error);
      server.fate = () => 'answered';
      if (isBroken) {
        expect(outcome).toEqual(new Error(NO_ANSWER));
        // The app may have been closed meanwhile.
        await nativeProfile.initialize();
        // Repeats the very same action with the same prepared data, as a second tap would.
        await act();
      }
      await step.check();
    }
  }
});
