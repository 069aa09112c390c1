import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

/** Texts in Russian, shown in the language of the interface. People can copy from them. */
export function Paragraphs({ texts }: { texts: readonly string[] }) {
  return texts.map(text => (
    <SectionText key={text} selectable style={g.body}>
      {t(text)}
    </SectionText>
  ));
}
