import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { Button } from '@/ui/kit/controls/button';
import { QuestionWindow } from '@/ui/kit/windows/question-window';
import { useAnswer } from '@/ui/kit/windows/use-answer';

/** "favorite" takes the contact out of the favourites, "contact" deletes or blocks it. */
export type ContactRemovalRequest = { contact: Contact; kind: 'favorite' | 'contact' };

type ContactRemovalProps = {
  request: ContactRemovalRequest;
  onConfirm: () => Promise<void>;
  onBlock: () => Promise<void>;
  onClose: () => void;
};

const CALL_FIRST = 'Сначала завершите текущий звонок.';

/** Asks before somebody leaves the favourites, or is deleted on both sides. It closes once that has worked. */
export function ContactRemoval({ request, onConfirm, onBlock, onClose }: ContactRemovalProps) {
  const { isBusy, notice, answer } = useAnswer(onClose, explain);
  const { contact, kind } = request;
  const isDeletion = kind === 'contact';
  return (
    <QuestionWindow
      title={t(isDeletion ? 'Удалить или добавить в чёрный список?' : 'Убрать из избранного?')}
      name={contact.name}
      detail={t(
        isDeletion
          ? 'Контакт будет удалён у вас обоих вместе с перепиской, файлами, конвертами и историей звонков. Это нельзя отменить. На другом устройстве очистка выполнится при подключении к серверу. Файлы, сохранённые вне «RUVI», останутся. Чёрный список блокирует общение без такого удаления.'
          : 'Карточка исчезнет из избранного. Контакт останется в общем списке.',
      )}
      notice={notice}
      isBusy={isBusy}
      onClose={onClose}
    >
      <Button danger disabled={isBusy} onPress={() => answer(onConfirm)}>
        {t(isBusy ? 'Подождите…' : isDeletion ? 'Удалить контакт' : 'Убрать из избранного')}
      </Button>
      {isDeletion && (
        <Button danger softDanger disabled={isBusy} onPress={() => answer(onBlock)}>
          {t('В чёрный список')}
        </Button>
      )}
    </QuestionWindow>
  );
}

/** Only a call in the way is something that the user can end. */
function explain(failure: unknown): string {
  const text = failure instanceof Error ? failure.message : '';
  return text === CALL_FIRST || text === t(CALL_FIRST)
    ? CALL_FIRST
    : 'Не удалось выполнить действие. Попробуйте ещё раз.';
}
