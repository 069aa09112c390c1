import { useEffect, useState } from 'react';
import { watchAndroidBackgroundPolicy } from '@/chat/personal/messenger/messenger-runtime';
import { t } from '@/core/i18n/language';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';

/** Says why the phone receives nothing while the app is out of sight. */
export function NotificationSoundPolicySync() {
  const [failure, setFailure] = useState('');
  useEffect(() => watchAndroidBackgroundPolicy(setFailure), []);
  if (failure === '') return null;
  return (
    <TransientNotice accessibilityRole="alert" style={g.error}>
      {t(failure)}
    </TransientNotice>
  );
}
