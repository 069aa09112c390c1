import { t } from '@/core/i18n/language';
import { showAlert } from '@/platform/alert-dialog';
import { hasFragileWork, useBegunWork } from './begun-work';

/** Asks whoever goes back from something half written, which is kept nowhere. */
export function askToDiscard(discard: () => void): void {
  showAlert(t('Удалить черновик?'), undefined, [
    { text: t('Отмена'), style: 'cancel' },
    { text: t('Удалить'), style: 'destructive', onPress: discard },
  ]);
}

/** For a window whose content goes with it: says so once that `isBegun`, and gives the one way to close it, which asks then. */
export function useAskingClose(isBegun: boolean, onClose: () => void): () => void {
  useBegunWork(isBegun);
  return () => {
    if (isBegun) askToDiscard(onClose);
    else onClose();
  };
}

/** Goes on at once, unless it costs somebody what they are making: then they are asked. */
export function goUnlessAsked(go: () => void): void {
  if (hasFragileWork()) askToDiscard(go);
  else go();
}
