import { t } from '@/core/i18n/language';
import type { Notice } from '@/ui/kit/hooks/use-task';
import { RevealedPart } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** What a screen has to say about the last attempt. It stays until the next one: what stands below must not move under a finger. */
export function NoticeLine({ notice }: { notice: Notice | undefined }) {
  if (!notice) return null;
  return (
    <SectionText key={notice.id} accessibilityRole="alert" style={g.error}>
      {t(notice.text)}
    </SectionText>
  );
}

/** The same below a long form, where it may appear out of sight. */
export function RevealedNotice({ notice }: { notice: Notice | undefined }) {
  return (
    notice && (
      <RevealedPart key={notice.id}>
        <NoticeLine notice={notice} />
      </RevealedPart>
    )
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
