import { t } from '@/core/i18n/language';
import { InstallGuide } from '@/features/help/install-guide';
import { BrandText } from '@/ui/kit/brand/wordmark';
import { Button } from '@/ui/kit/controls/button';
import { Page } from '@/ui/kit/pages/page';

/** The first page for somebody who was sent the link to the app for browsers. `goOn` leads into the app right here. */
export function InstallPage({ goOn }: { goOn: () => void }) {
  return (
    <Page screen="install">
      <BrandText size={34} />
      <Button secondary onPress={goOn}>
        {t('Вход в web-приложение')}
      </Button>
      <InstallGuide />
    </Page>
  );
}
