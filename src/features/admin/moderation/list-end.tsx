import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { exportModerationVisible } from './partial-export';

type ListEndProps = {
  model: { load(more: boolean): Promise<void>; exportVisible(exporter: typeof exportModerationVisible): Promise<void> };
  hasMore: boolean;
  disabled: boolean;
  /** A Russian source text. */
  exportLabel: string;
};

/** What follows the complaints that are loaded: the next ones, and a file of those that are shown. */
export function ListEnd({ model, hasMore, disabled, exportLabel }: ListEndProps) {
  return (
    <>
      {hasMore && (
        <Button secondary disabled={disabled} onPress={() => void model.load(true)}>
          {t('Показать ещё')}
        </Button>
      )}
      <Button secondary disabled={disabled} onPress={() => void model.exportVisible(exportModerationVisible)}>
        {t(exportLabel)}
      </Button>
      <SectionText style={g.small}>
        {t('В файл попадут только уже загруженные записи. Неполная выгрузка будет отмечена.')}
      </SectionText>
    </>
  );
}
