/*
 * Offers a button that asks `profileReport` for a text, shows that text below and lets the user
 * copy it. Nothing is checked until the button is pressed. The button is disabled while the check
 * runs, and an earlier report stays in view until the new one replaces it.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { clipboard } from '@/platform/clipboard';
import { Button } from '@/ui/kit/controls/button';
import { useTask } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { profileReport } from './profile-report';

/** Looks for what is stored of the profile, and changes nothing. With `compact` it has no frame and no heading. */
export function ProfileRecovery({ compact = false }: { compact?: boolean }) {
  // Empty means that there is no report yet; the result and its copy button are hidden then.
  const [report, setReport] = useState('');
  const [isCopied, setCopied] = useState(false);
  const { isBusy, run } = useTask();
  // Takes back the "copied" label first, since the clipboard holds the earlier report and not the
  // one that is coming.
  const check = () => {
    setCopied(false);
    void run(
      async () => setReport(await profileReport()),
      () => {},
    );
  };
  // A clipboard that fails counts as not copied, so the button keeps offering the copy.
  const copy = async () => setCopied(await clipboard.setText(report).catch(() => false));
  return (
    <View style={compact ? { gap: uiSize(10) } : g.card}>
      {!compact && (
        <>
          <SectionText accessibilityRole="header" style={g.heading}>
            {t('Не видите своих контактов?')}
          </SectionText>
          <SectionText style={g.body}>
            {t('Проверим сохранённые данные на этом устройстве. Ничего не удаляем и не регистрируем заново.')}
          </SectionText>
        </>
      )}
      <Button compact disabled={isBusy} onPress={check}>
        {t(isBusy ? 'Проверяем…' : 'Проверить сохранённый профиль')}
      </Button>
      {report !== '' && (
        <>
          <SectionText accessibilityLiveRegion="polite" style={g.small}>
            {report}
          </SectionText>
          <SectionText style={g.small}>
            {t('Проверка относится только к этому устройству. Данные не изменены.')}
          </SectionText>
          <Button compact secondary onPress={() => void copy()}>
            {t(isCopied ? 'Проверка скопирована' : 'Скопировать результат проверки')}
          </Button>
        </>
      )}
    </View>
  );
}
