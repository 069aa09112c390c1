import { t } from '@/core/i18n/language';
import { showAlert } from '@/platform/alert-dialog';

/** Asks whoever goes back from something half written, which is kept nowhere. */
export function askToDiscard(discard: () => void): void {
  showAlert(t('Удалить черновик?'), undefined, [
    { text: t('Отмена'), style: 'cancel' },
    { text: t('Удалить'), style: 'destructive', onPress: discard },
  ]);
}
