import { t } from '@/core/i18n/language';
import { showAlert } from '@/platform/alert-dialog';
import { hasFragileWork } from './begun-work';

/** Asks whoever goes back from something half written, which is kept nowhere. */
export function askToDiscard(discard: () => void): void {
  showAlert(t('Удалить черновик?'), undefined, [
    { text: t('Отмена'), style: 'cancel' },
    { text: t('Удалить'), style: 'destructive', onPress: discard },
  ]);
}

/** Goes on at once, unless it costs somebody what they are making: then they are asked. */
export function goUnlessAsked(go: () => void): void {
  if (hasFragileWork()) askToDiscard(go);
  else go();
}
