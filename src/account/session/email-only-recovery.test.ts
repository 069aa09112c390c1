/*
 * Follows a recovery key from the device to a server that may keep it, and then resets a password
 * with a mailed code and no typed key. Until the key is handed over, verifying a code doesn't
 * return it.
 */
import { expect, test } from 'vitest';
import { accountServerBeforeEach, register, takePhone } from '../account.fixture';
import { registrationEmailPolicy, requestPasswordRecovery, verifyPasswordRecovery } from '../service/confirmation';
import { readAccount } from '../vault/account-record';
import { generateRecoveryKey } from '../vault/recovery-key';
import { syncAccount } from '../vault/vault-sync';
import { prepareEmailOnlyRecovery } from './email-only-recovery';
import { resetRecoveredPassword } from './password-reset';

const server = accountServerBeforeEach({ emailOnlyRecovery: true });

test('a server that keeps recovery keys gets one from whoever wants it, and then a letter is enough', async () => {
  const recoveryKey = generateRecoveryKey();
  const { email } = await register(server, { recoveryKey });
  const verified = async () => {
    const { id } = await requestPasswordRecovery(email);
    return verifyPasswordRecovery(id, server.codeFor(email));
  };
  // An ordinary upload must not share the key, even though this server's policy would allow it.
  await syncAccount();
  expect(await verified()).not.toHaveProperty('emailRecoveryRoot');

  await prepareEmailOnlyRecovery();
  await syncAccount();
  expect(await readAccount()).toMatchObject({ recoveryKey, isKeyShared: true });
  // The new phone has no record to take the key from, so it must come with the verified code.
  await takePhone();
  await resetRecoveredPassword(await verified(), '', 'other quiet words');
  expect(await readAccount()).toMatchObject({ recoveryKey });
});

test('whose address nobody has checked keeps the key alone', async () => {
  // The same server offers this for one argument and not for the other.
  expect(await registrationEmailPolicy('de')).toMatchObject({ emailOnlyRecovery: true });
  expect(await registrationEmailPolicy('ru')).toMatchObject({ emailOnlyRecovery: false });
});
