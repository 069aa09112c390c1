import { expect, test } from 'vitest';
import { accountServerBeforeEach, register, takePhone } from '../account.fixture';
import { requestPasswordRecovery, verifyPasswordRecovery } from '../service/confirmation';
import { readAccount } from '../vault/account-record';
import { generateRecoveryKey } from '../vault/recovery-key';
import { prepareEmailOnlyRecovery } from './email-only-recovery';
import { resetRecoveredPassword } from './password-reset';

const server = accountServerBeforeEach({ emailOnlyRecovery: true });

test('a server that offers it lets people back in by a letter alone', async () => {
  const recoveryKey = generateRecoveryKey();
  const { email } = await register(server, { recoveryKey });
  await prepareEmailOnlyRecovery();
  await takePhone();
  await prepareEmailOnlyRecovery();
  expect(server.operations.filter(operation => operation === 'recovery-enable-email')).toHaveLength(1);

  const { id } = await requestPasswordRecovery(email);
  const verified = await verifyPasswordRecovery(id, server.codeFor(email));
  await resetRecoveredPassword(verified, '', 'other quiet words');
  expect(await readAccount()).toMatchObject({ recoveryKey });
});
