import { t } from '@/core/i18n/language';
import { showAlert } from '@/platform/alert-dialog';
import { openLink } from '@/platform/open-link';
import { safeWebUrl } from './safe-web-url';

/** Opens a web address in the device's browser, and tells when there is none that takes it. An unsafe one does nothing. */
export function chooseWebLink(value: unknown): void {
  const url = safeWebUrl(value);
  if (!url) return;
  openLink(url).catch(() => {
    showAlert(t('Не удалось открыть ссылку.'), t('Повторите попытку или выберите другой браузер.'));
  });
}
