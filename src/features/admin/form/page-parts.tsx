import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { Button } from '@/ui/kit/pages/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { useThemePreference } from '@/ui/theme/theme-preference';

type AdminPageHeadProps = {
  /** A Russian source text. */
  title: string;
  /** Nobody leaves while something runs. */
  busy: boolean;
  onLeave: () => void;
};

/** With what every page of the panel begins. */
export function AdminPageHead({ title, busy, onLeave }: AdminPageHeadProps) {
  useLanguage();
  useThemePreference();
  return (
    <>
      <Button secondary disabled={busy} onPress={onLeave}>
        {t('Назад')}
      </Button>
      <SectionText accessibilityRole="header" style={g.title}>
        {t(title)}
      </SectionText>
    </>
  );
}

/** Says that something has worked: a Russian source text, or nothing. */
export function AdminSuccess({ text }: { text: string }) {
  useLanguage();
  useThemePreference();
  if (text === '') return null;
  return (
    <SectionText accessibilityLiveRegion="polite" style={g.good}>
      {t(text)}
    </SectionText>
  );
}
