/*
 * Draws the answer field and two send buttons for the open talk. Typed text goes through
 * mailbox.write and comes back as state.text, so nothing typed is held here; both buttons call
 * mailbox.send and differ in whether the next waiting request opens afterwards.
 */
import { usePart } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { AdminField } from '../form/fields';
import type { SupportMailbox } from './support-mailbox';

const LONGEST_REPLY = 4000;

export function Reply({ mailbox }: { mailbox: SupportMailbox }) {
  const { text, hasThread, sending, isUnconfirmed } = usePart(mailbox, state => ({
    text: state.text,
    hasThread: state.thread !== undefined,
    sending: state.sending,
    isUnconfirmed: state.unconfirmed !== undefined,
  }));
  // An unconfirmed answer locks the field but not the buttons: send repeats the stored reply, so
  // the text must stay as it is.
  const isReady = !sending && hasThread && text.trim() !== '';
  return (
    <>
      <AdminField
        label="Ответ пользователю"
        value={text}
        onChange={mailbox.write}
        multiline
        limit={LONGEST_REPLY}
        disabled={sending || isUnconfirmed || !hasThread}
      />
      <Button disabled={!isReady} onPress={() => void mailbox.send(true)}>
        {t(isUnconfirmed ? 'Повторить отправку' : 'Ответить и открыть следующее')}
      </Button>
      <Button secondary disabled={!isReady} onPress={() => void mailbox.send(false)}>
        {t('Отправить ответ')}
      </Button>
    </>
  );
}
