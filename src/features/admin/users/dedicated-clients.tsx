/*
 * Draws the controls for the draft of dedicated clients: save, load the list anew, and what came
 * of it. It holds no choices itself; the count and the messages come from the draft's state.
 */
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminSuccess } from '../form/page-parts';
import { LIST_CHANGED, type useAdminQualityAccess } from './quality-access';

type DedicatedClientsProps = ReturnType<typeof useAdminQualityAccess> & {
  /** Something else is under way. */
  isBusy: boolean;
  onSaved: () => void;
  onReload: () => Promise<void>;
};

/** Saves who was chosen in the list below, on all of its pages. */
export function DedicatedClients({ draft, state, isBusy, onSaved, onReload }: DedicatedClientsProps) {
  const { busy, authorized, dirty, conflict, error, notice } = state;
  // Missing rights lock both buttons. A conflict locks saving alone, so that loading the list anew
  // stays open as the way out of it.
  const isLocked = isBusy || busy || !authorized;
  const save = async () => {
    // The draft turns a failed request into `false` and an error text in the state, so nothing has
    // to be caught here.
    if (await draft.save()) onSaved();
  };
  // A conflict noticed while comparing lists brings no error text, so LIST_CHANGED is shown for
  // it; the comparison with `error` keeps the same sentence from appearing twice.
  return (
    <>
      <SectionText style={g.small}>
        {t('Выделенным клиентам доступны ручные настройки качества. HD доступно всем.')}
      </SectionText>
      <Button disabled={isLocked || dirty === 0 || conflict} onPress={() => void save()}>
        {`${t(busy ? 'Сохраняем…' : 'Сохранить изменения')}${dirty > 0 ? ` (${dirty})` : ''}`}
      </Button>
      {(dirty > 0 || conflict) && (
        <Button secondary disabled={isLocked} onPress={() => void onReload()}>
          {t('Загрузить актуальный список')}
        </Button>
      )}
      {conflict && error !== LIST_CHANGED && (
        <SectionText accessibilityRole="alert" style={g.error}>
          {t(LIST_CHANGED)}
        </SectionText>
      )}
      {error !== '' && (
        <SectionText accessibilityRole="alert" style={g.error}>
          {t(error)}
        </SectionText>
      )}
      <AdminSuccess text={notice} />
    </>
  );
}
