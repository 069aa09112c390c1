/*
 * Draws the page for one record and leaves its state to a draft store, which lives as long as the
 * page. The store loads on mounting; edits go into its draft, and saving sends that draft and
 * takes over the record that comes back. Until a record is there, the page offers loading instead
 * of the fields. After a conflict the draft can still be edited but not saved, until the record is
 * loaded anew.
 */
import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import type { AdminSectionProps } from '../section-props';
import { discardAdmin, useAdminBack } from './back-action';
import { NativeAdminDraft } from './draft-store';
import { HeldForm } from './held-form';
import { AdminFailure, AdminPageHead, AdminSuccess } from './page-parts';

export const CHANGED_BY_ANOTHER = 'Настройки уже изменены другим администратором. Ваш выбор пока сохранён в этом окне.';

type AdminEditorProps<Draft> = Pick<AdminSectionProps, 'onBack' | 'backRef'> & {
  /** A Russian source text. */
  title: string;
  /** Those of the first drawing stay in use. A write gives back what the server has stored. */
  read: () => Promise<Draft>;
  write: (draft: Draft) => Promise<Draft>;
  /** The fields. Each hands a whole new record to `edit`. */
  children: (draft: Draft, edit: (draft: Draft) => void, busy: boolean) => ReactNode;
};

/** The page on which one record of the server is edited. */
export function AdminEditor<Draft>({ title, read, write, children, onBack, backRef }: AdminEditorProps<Draft>) {
  const [store] = useState(() => new NativeAdminDraft(read, write));
  // Both functions are bound to the store, so they can be passed bare. Each change makes a new
  // state object, by which React notices it.
  const { draft, busy, authorized, conflict, error, notice } = useSyncExternalStore(store.subscribe, store.getSnapshot);
  useEffect(() => {
    void store.load();
    // An answer that arrives after the page has closed then changes nothing.
    return () => store.dispose();
  }, [store]);
  // Worked out from the saved record and the draft on each drawing. Before the first load both are
  // missing, which counts as unchanged, so leaving doesn't ask.
  const { dirty } = store;
  const leave = useAdminBack(backRef, onBack, { dirty, busy });

  return (
    <>
      <AdminPageHead title={title} busy={busy} onLeave={leave} />
      {draft === undefined ? (
        <Button disabled={busy || !authorized} onPress={() => void store.load()}>
          {t(busy ? 'Загружаем…' : 'Повторить загрузку')}
        </Button>
      ) : (
        <>
          <HeldForm isHeld={busy}>{children(draft, store.edit, busy)}</HeldForm>
          <Button disabled={busy || !dirty || conflict} onPress={() => void store.save()}>
            {t(busy ? 'Сохраняем…' : 'Сохранить изменения')}
          </Button>
          <Button secondary disabled={busy || !dirty} onPress={store.reset}>
            {t('Отменить изменения')}
          </Button>
        </>
      )}
      {conflict && (
        <>
          <SectionText accessibilityRole="alert" style={g.error}>
            {t(CHANGED_BY_ANOTHER)}
          </SectionText>
          <Button secondary disabled={busy} onPress={() => discardAdmin(() => void store.load())}>
            {t('Загрузить актуальные настройки')}
          </Button>
        </>
      )}
      <AdminFailure text={error} />
      <AdminSuccess text={notice} />
    </>
  );
}
