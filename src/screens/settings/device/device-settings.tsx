/*
 * Draws one row that opens the device's settings for the app, with an alert below it if that
 * fails. Where the platform offers no such settings, nothing is drawn.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { hasAppSettings, openAppSettings } from '@/platform/open-link';
import { useTask } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { Row, RowGroup } from '../hub/settings-row';

/** The way back to permissions that were refused. */
export function NativeDeviceSettings() {
  // Russian text of the last failure, translated while drawing. Empty means no notice.
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  // Stands below the hooks, since React needs the same hooks in the same order on each render.
  if (!hasAppSettings) return null;
  const open = () =>
    void run(
      openAppSettings,
      setError,
      () => 'Не удалось открыть настройки устройства. Откройте настройки Rivu на телефоне.',
    );
  return (
    <>
      <RowGroup>
        <Row
          title={t('Открыть настройки устройства')}
          detail={t('Разрешения Rivu, камера, микрофон, уведомления и работа в фоне')}
          icon="settings"
          isDisabled={isBusy}
          onPress={open}
        />
      </RowGroup>
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(error)}
        </TransientNotice>
      )}
    </>
  );
}
