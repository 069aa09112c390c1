/*
 * Offers to hand the recovery key to the server, or states that a code by e-mail is already
 * enough. The account record tells whether there is a key left to share, and the server's policy
 * tells whether it takes one; the offer needs both. Pressing the button runs
 * `prepareEmailOnlyRecovery` through the parent's `run`, with `say` for its messages.
 */
import { useEffect, useState } from 'react';
import { registrationEmailPolicy } from '@/account/service/confirmation';
import { prepareEmailOnlyRecovery } from '@/account/session/email-only-recovery';
import type { AccountRecord } from '@/account/vault/account-record';
import { language, t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import type { RunTask } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

/** What it means that the server has the recovery key. Said before it gets it. */
export const sharedKeyText =
  'Сервер будет хранить ваш ключ восстановления. Для нового пароля хватит кода из письма, но тот, кто управляет сервером, сможет открыть сохранённую копию аккаунта.';

type SharedKeyProps = {
  account: AccountRecord;
  compact: boolean;
  disabled: boolean;
  run: RunTask;
  say: (text: string) => void;
};

/** Where the server offers to keep the recovery key, the person decides whether it gets it. */
export function SharedKey({ account, compact, disabled, run, say }: SharedKeyProps) {
  const currentLanguage = language();
  const [isOffered, setOffered] = useState(false);
  // Without a key on record, or with one already shared, the policy isn't even requested.
  const canShare = account.recoveryKey !== undefined && !account.isKeyShared;
  useEffect(() => {
    if (!canShare) return;
    // An answer that comes after unmounting, or after the language or `canShare` changed, is
    // dropped.
    let isCurrent = true;
    registrationEmailPolicy(currentLanguage).then(
      ({ emailOnlyRecovery }) => isCurrent && setOffered(emailOnlyRecovery),
      // Then it is offered another time.
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [canShare, currentLanguage]);
  // Stands before the offer, so the button gives way to this line as soon as the parent passes the
  // updated account.
  if (account.isKeyShared)
    return <SectionText style={g.small}>{t('Для нового пароля хватит кода из письма.')}</SectionText>;
  // Hidden until the server has said yes, so a slow or failed request shows no offer.
  if (!canShare || !isOffered) return null;
  return (
    <>
      <Button compact={compact} secondary disabled={disabled} onPress={() => void run(prepareEmailOnlyRecovery, say)}>
        {t('Восстанавливать доступ кодом из письма')}
      </Button>
      <SectionText style={g.small}>{t(sharedKeyText)}</SectionText>
    </>
  );
}
