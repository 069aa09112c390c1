import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { openLink } from '@/platform/open-link';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { type AdminRegionPanel, panelAddress } from './models';

type RegionPanelProps = { panel: AdminRegionPanel | undefined; onError: (text: string) => void };

/** What can be said here of the other region's server. */
export function RegionPanel({ panel, onError }: RegionPanelProps) {
  const open = async (origin: string) => {
    onError('');
    try {
      await openLink(panelAddress(origin));
    } catch (failure) {
      onError(failureText(failure));
    }
  };
  const { isConfigured = false, origin } = panel ?? {};
  return (
    <>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t(isConfigured ? 'Адрес сервера настроен' : 'Сервер не подключён')}
      </SectionText>
      <SectionText style={g.body}>
        {t(
          'У каждого сервера своя база, учётные записи, права администратора и журнал. Данные российского сервера сюда не копируются.',
        )}
      </SectionText>
      {origin !== undefined && (
        <>
          <SectionText style={g.small}>
            {t('Доступность и регион другого сервера здесь не проверяются. Для его панели потребуется отдельный вход.')}
          </SectionText>
          <Button secondary onPress={() => void open(origin)}>
            {t('Открыть панель другого сервера')}
          </Button>
        </>
      )}
    </>
  );
}
