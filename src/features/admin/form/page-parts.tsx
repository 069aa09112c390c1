import { t } from '@/core/i18n/language';
import { isGenericServerTimeout } from '@/core/i18n/readable-errors';
import { useNoticeVisible } from '@/core/i18n/use-notice-visible';
import { Button } from '@/ui/kit/controls/button';
import { RevealedPart } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

type AdminPageHeadProps = {
  /** A Russian source text. */
  title: string;
  /** Nobody leaves while something runs. */
  busy: boolean;
  onLeave: () => void;
};

/** With what every page of the panel begins. */
export function AdminPageHead({ title, busy, onLeave }: AdminPageHeadProps) {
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
  if (text === '') return null;
  return (
    <SectionText accessibilityLiveRegion="polite" style={g.good}>
      {t(text)}
    </SectionText>
  );
}

type AdminFailureProps = {
  /** A Russian source text, or nothing. */
  text: string;
};

/**
 * Says for a while what went wrong with something that an administrator has asked for, and comes into sight: the pages are long.
 * Elsewhere nobody hears of a server that is slow; here it leaves people with a press that did nothing.
 */
export function AdminFailure({ text }: AdminFailureProps) {
  const said = t(isGenericServerTimeout(text) ? 'Сервер слишком долго не отвечает. Попробуйте ещё раз.' : text);
  if (!useNoticeVisible(said)) return null;
  return (
    <RevealedPart>
      <SectionText accessibilityRole="alert" style={g.error}>
        {said}
      </SectionText>
    </RevealedPart>
  );
}
