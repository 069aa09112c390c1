/*
 * A card with two buttons: one hands the call diagnostics to the share sheet, the other clears
 * them. Both run through the same helper, so they share one busy flag and one line for a failure.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { shareSheet } from '@/platform/share-sheet';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { clearCallDiagnosticsReport, exportCallDiagnosticsReport } from './diagnostics-report';

/** Sends or clears what the device has noted of calls. Nothing of it leaves the device in another way. */
export function CallDiagnosticsPanel() {
  // One flag disables both buttons, so the notes can't be cleared from here while a report is
  // still being read.
  const { isBusy, run } = useTask();
  const [failure, say] = useNotice();
  // Whatever was thrown, the notice gets the fixed text of the button. That text is still a key
  // here and is translated where it is drawn.
  const act = (action: () => Promise<void>, failureText: string) => void run(action, say, () => failureText);
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Диагностика звонков')}
      </SectionText>
      <SectionText style={g.small}>
        {t(
          'Технические показатели последних звонков без записи звука, имён и переписки. Хранятся временно на устройстве и отправляются только по вашей кнопке.',
        )}
      </SectionText>
      <Button disabled={isBusy} onPress={() => act(send, 'Не удалось отправить диагностику. Попробуйте ещё раз.')}>
        {t('Отправить диагностику')}
      </Button>
      <Button
        secondary
        disabled={isBusy}
        onPress={() => act(clearCallDiagnosticsReport, 'Не удалось очистить диагностику. Попробуйте ещё раз.')}
      >
        {t('Очистить диагностику')}
      </Button>
      {failure && (
        <SectionText accessibilityRole="alert" style={g.error}>
          {t(failure.text)}
        </SectionText>
      )}
    </View>
  );
}

async function send(): Promise<void> {
  // When reading the report fails, no sheet opens and the failure goes on to the notice.
  const report = await exportCallDiagnosticsReport();
  await shareSheet.shareReport(report, t('Диагностика звонков'), 'rivu-diagnostics.json');
}
