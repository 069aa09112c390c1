import { t } from '@/core/i18n/language';
import type { Notice } from '../hooks/use-task';
import { g } from '../pages/page-styles';
import { TransientNotice } from './transient-notice';

/** Says why something didn't work, and leaves by itself. */
export function FailureNotice({ notice }: { notice: Notice | undefined }) {
  if (!notice) return null;
  return (
    <TransientNotice key={notice.id} accessibilityRole="alert" style={g.error}>
      {t(notice.text)}
    </TransientNotice>
  );
}
