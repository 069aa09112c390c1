/*
 * Draws a settings card with two buttons that add or remove invented contacts. Both go through
 * `change`: the stored test list is altered, the contact book is refreshed, and then a result line
 * is set. Success and failure share that line, so a new outcome replaces the old one.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { contactBook } from '@/model/contacts/contact-book';
import { fillTestContacts } from '@/model/contacts/test-contacts';
import { Button } from '@/ui/kit/controls/button';
import { useTask } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

/** Fills the home screen with people who don't exist, and takes them away again. */
export function TestContacts() {
  // Holds the Russian text, which `t` translates while drawing. An empty string draws no line.
  const [result, setResult] = useState('');
  const { isBusy, run } = useTask();
  // `true` removes the test contacts, `false` adds them. Both buttons are disabled while either
  // change runs.
  const change = (remove: boolean) =>
    void run(
      async () => {
        await fillTestContacts(remove);
        // Awaited before the result is set, so the success text waits for the refresh. If this or
        // the step before it rejects, that text is skipped.
        await contactBook.refresh();
        setResult(
          remove
            ? 'Тестовые контакты удалены.'
            : 'Готово: 12 тестовых контактов, 4 в избранном. Вернитесь на главную страницу.',
        );
      },
      setResult,
      () => 'Не удалось изменить тестовый список. Попробуйте ещё раз.',
    );
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Тестовое наполнение')}
      </SectionText>
      <SectionText style={g.body}>
        {t(
          '12 вымышленных собеседников для просмотра главной страницы. Они не отвечают на сообщения и звонки. Ваши контакты сохранятся.',
        )}
      </SectionText>
      <Button compact disabled={isBusy} onPress={() => change(false)}>
        {t('Добавить тестовые контакты')}
      </Button>
      <Button compact secondary disabled={isBusy} onPress={() => change(true)}>
        {t('Убрать тестовые контакты')}
      </Button>
      {result !== '' && (
        <SectionText accessibilityLiveRegion="polite" style={g.small}>
          {t(result)}
        </SectionText>
      )}
    </View>
  );
}
