import { useEffect } from 'react';
import { t } from '@/core/i18n/language';
import { showAlert } from '@/platform/alert-dialog';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import type { BackSlot } from '../section-props';

type BackOptions = {
  /** There are changes that leaving would lose: it asks first. */
  dirty?: boolean;
  /** Nobody leaves while something runs. */
  busy?: boolean;
  /** False while a page inside this one has the say. */
  enabled?: boolean;
};

/** The way out of a page, for its own button and for the device's “back” alike. */
export function useAdminBack(backRef: BackSlot, onBack: () => void, options: BackOptions = {}): () => void {
  const { dirty = false, busy = false, enabled = true } = options;
  useBegunWork(dirty);
  const leave = useSteadyHandler(() => {
    if (busy) return;
    if (dirty) discardAdmin(onBack);
    else onBack();
  });
  useEffect(() => {
    if (!enabled) return;
    backRef.current = leave;
    return () => {
      // A page inside may have put its own there by now.
      if (backRef.current === leave) backRef.current = undefined;
    };
  }, [backRef, leave, enabled]);
  return leave;
}

/** Asks whether unsaved changes may go, and then goes on. */
export function discardAdmin(goOn: () => void): void {
  showAlert(t('Есть несохранённые изменения'), t('Несохранённые изменения будут потеряны. Продолжить?'), [
    { text: t('Отмена'), style: 'cancel' },
    { text: t('Продолжить'), style: 'destructive', onPress: goOn },
  ]);
}
