import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { Button } from '@/ui/kit/pages/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { useThemePreference } from '@/ui/theme/theme-preference';

type ListEndProps = {
  hasMore: boolean;
  disabled: boolean;
  onMore: () => void;
  /** A Russian source text. */
  exportLabel: string;
  onExport: () => void;
};

/** What follows the complaints that are loaded: the next ones, and a file of those that are shown. */
export function ListEnd({ hasMore, disabled, onMore, exportLabel, onExport }: ListEndProps) {
  useLanguage();
  useThemePreference();
  return (
    <>
      {hasMore && (
        <Button secondary disabled={disabled} onPress={onMore}>
          {t('Показать ещё')}
        </Button>
      )}
      <Button secondary disabled={disabled} onPress={onExport}>
        {t(exportLabel)}
      </Button>
      <SectionText style={g.small}>
        {t('В файл попадут только уже загруженные записи. Неполная выгрузка будет отмечена.')}
      </SectionText>
    </>
  );
}
