/*
 * Draws a button that fetches the support contact, opens the chat with it and shows a failure
 * underneath.
 */
import { supportContact } from '@/account/invitations/support-contact';
import { t } from '@/core/i18n/language';
import { useMessenger } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { FailureNotice } from '@/ui/kit/notices/failure-notice';

/** Opens the chat with the support. The first time it becomes a contact. */
export function SupportButton() {
  const open = useMessenger(messenger => messenger.open);
  // While the task runs the button is disabled, so a second press can't start another request.
  const { isBusy, run } = useTask();
  const [notice, say] = useNotice();
  // The contact is awaited before open is called, so when it can't be had no chat opens and the
  // notice tells why.
  return (
    <>
      <Button secondary disabled={isBusy} onPress={() => void run(async () => open(await supportContact()), say)}>
        {t('Чат службы поддержки')}
      </Button>
      <FailureNotice notice={notice} />
    </>
  );
}
