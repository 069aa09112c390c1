/*
 * Shows a card with one button that opens the system's settings, and an alert under it when that
 * fails.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { androidRuntime } from '@/native/android-runtime';
import { hasAppSettings, openAppSettings } from '@/platform/open-link';
import { Button } from '@/ui/kit/controls/button';
import { useTask } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

/** The way to where the phone's system governs calls. */
export function MediaPermissionSettings() {
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  // Stands after both hooks, since React needs them called in the same order at each render.
  if (!hasAppSettings) return null;
  // `??` looks at what the native call returns: a missing method leads on to `openAppSettings`,
  // while a promise that rejects doesn't and ends in the text below. Being `async`, the task turns
  // a thrown error into a rejection too.
  const open = () =>
    void run(
      async () => androidRuntime().openCallNotificationSettings?.() ?? openAppSettings(),
      setError,
      () => 'Не удалось открыть настройки. Откройте их вручную.',
    );
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Камера и микрофон')}
      </SectionText>
      <Button compact secondary icon="speaker" disabled={isBusy} onPress={open}>
        {t('Системные настройки')}
      </Button>
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(error)}
        </TransientNotice>
      )}
    </View>
  );
}
