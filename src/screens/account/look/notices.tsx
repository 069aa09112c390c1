import { t } from '@/core/i18n/language';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { Notice } from '../use-task';

/** What a screen has to say about the last attempt. */
export function NoticeLine({ notice }: { notice: Notice | undefined }) {
  if (!notice) return null;
  return (
    <TransientNotice key={notice.id} accessibilityRole="alert" style={g.error}>
      {t(notice.text)}
    </TransientNotice>
  );
}

/** What is wrong with the field above. Stays until it is right. */
export function FieldIssue({ text }: { text: string | undefined }) {
  if (!text) return null;
  return (
    <SectionText matchIos accessibilityRole="alert" style={looks.issue}>
      {t(text)}
    </SectionText>
  );
}

const looks = themedStyles(() => ({
  issue: { fontSize: uiSize(12), lineHeight: uiSize(17), color: colors.errorInk },
}));
