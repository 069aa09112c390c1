import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { Button } from '@/ui/kit/controls/button';
import { QuestionWindow } from '@/ui/kit/windows/question-window';
import { useAnswer } from '@/ui/kit/windows/use-answer';

type FavoriteConfirmationProps = { contact: Contact; onConfirm: () => Promise<void>; onClose: () => void };

const adding = {
  title: 'Добавить в избранное?',
  action: 'Добавить в избранное',
  busy: 'Добавляем…',
  failure: 'Не удалось добавить в избранное. Попробуйте ещё раз.',
};
const removing = {
  title: 'Убрать из избранного?',
  action: 'Убрать контакт',
  busy: 'Сохраняем…',
  failure: 'Не удалось сохранить. Попробуйте ещё раз.',
};

/** Asks before the contact becomes a favourite, or is none any more. It closes once that has worked. */
export function FavoriteConfirmation({ contact, onConfirm, onClose }: FavoriteConfirmationProps) {
  const texts = contact.favorite ? removing : adding;
  const { isBusy, notice, answer } = useAnswer(onClose, () => texts.failure);
  return (
    <QuestionWindow
      title={t(texts.title)}
      name={contact.name}
      notice={notice}
      isBusy={isBusy}
      closesOutside
      onClose={onClose}
    >
      <Button disabled={isBusy} onPress={() => answer(onConfirm)}>
        {t(isBusy ? texts.busy : texts.action)}
      </Button>
    </QuestionWindow>
  );
}
