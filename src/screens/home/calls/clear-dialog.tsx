import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { QuestionWindow } from '@/ui/kit/windows/question-window';
import { useAnswer } from '@/ui/kit/windows/use-answer';

type CallHistoryClearConfirmationProps = {
  /** How many calls would go. */
  count: number;
  onConfirm: () => Promise<void>;
  onClose: () => void;
};

const explain = () => 'Не удалось очистить список звонков. Попробуйте ещё раз.';

/** Asks before the calls that are shown are deleted. It closes once that has worked. */
export function CallHistoryClearConfirmation({ count, onConfirm, onClose }: CallHistoryClearConfirmationProps) {
  const { isBusy, notice, answer } = useAnswer(onClose, explain);
  return (
    <QuestionWindow
      title={t('Очистить список звонков?')}
      name={t('Удалить показанные записи звонков: {0}?', [count])}
      notice={notice}
      isBusy={isBusy}
      onClose={onClose}
    >
      <Button danger disabled={isBusy} onPress={() => answer(onConfirm)}>
        {t(isBusy ? 'Сохраняем…' : 'Очистить')}
      </Button>
    </QuestionWindow>
  );
}
