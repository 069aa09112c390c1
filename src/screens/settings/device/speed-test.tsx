/*
 * Offers a button that opens a window in which the user can measure the connection to the server.
 * The hook does the measuring and reports a phase, then a speed or a failure; the window only
 * shows these. A check can't be started during a call.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { QualityWindow } from '@/screens/calls/quality/quality-window';
import { useQualityAccess } from '@/screens/calls/quality/use-quality-access';
import { useHub } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { useSpeedTest } from './use-speed-test';

/** Lets those who may choose the quality of their calls find out what their connection carries. */
export function ConnectionSpeedTest() {
  // The hooks of the test sit in a component of their own, so they run only where access is given.
  // A `false` draws nothing.
  return useQualityAccess() && <SpeedTest />;
}

function SpeedTest() {
  // Without a hub the chain gives `undefined`, which counts as no call.
  const isCalling = useHub(hub => hub?.calls.active !== undefined);
  const [isOpen, setOpen] = useState(false);
  // At most one of `phase`, `speed` and `hasFailed` is set, because each step of a check replaces
  // the hook's whole state. Progress, result and failure therefore never show together.
  const { phase, speed, hasFailed, start, stop } = useSpeedTest();
  // Stopping is needed here: this component stays mounted when its window shuts, so the hook's
  // cleanup on unmount would not end the check.
  const close = () => {
    stop();
    setOpen(false);
  };
  // While a phase is set, the start button is gone and the last button reads as cancel instead of
  // close; it does the same in both cases. Speeds get two decimals, so 9.5 reads 9.50.
  return (
    <>
      <Button secondary onPress={() => setOpen(true)}>
        {t('Проверить скорость связи')}
      </Button>
      <QualityWindow isOpen={isOpen} onClose={close} title={t('Скорость связи с Rivu')}>
        <SectionText style={g.body}>
          {t('Отправим и получим по 10 МБ тестовых данных. Проверка использует интернет-трафик.')}
        </SectionText>
        {phase && (
          <SectionText accessibilityLiveRegion="polite" style={g.label}>
            {t(phase === 'upload' ? 'Проверяем отправку…' : 'Проверяем получение…')}
          </SectionText>
        )}
        {speed && (
          <>
            <SectionText style={g.label}>{t('До сервера: {0} Мбит/с', [speed.uploadMbps.toFixed(2)])}</SectionText>
            <SectionText style={g.label}>{t('С сервера: {0} Мбит/с', [speed.downloadMbps.toFixed(2)])}</SectionText>
          </>
        )}
        {hasFailed && (
          <TransientNotice accessibilityRole="alert" style={g.error}>
            {t('Не удалось проверить скорость. Попробуйте позже.')}
          </TransientNotice>
        )}
        {isCalling && <SectionText style={g.body}>{t('Завершите звонок перед проверкой скорости.')}</SectionText>}
        {!phase && (
          <Button disabled={isCalling} onPress={() => void start()}>
            {t('Начать проверку')}
          </Button>
        )}
        <Button secondary onPress={close}>
          {t(phase ? 'Отмена' : 'Закрыть')}
        </Button>
      </QualityWindow>
    </>
  );
}
