/*
 * Shows how many letters are chosen and the actions for them, which all run through `selection`.
 * Favourites change with one press, while deleting takes two: the first sets `confirm`, which
 * swaps the action buttons for a question, and the second applies the deletion. The cancel button
 * stays in both steps.
 */
import { StyleSheet } from 'react-native';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { SectionText } from '@/ui/kit/text/section-text';
import { SupportMailboxButton } from '../look/mailbox-button';
import type { EnvelopePalette } from '../looks/envelope-look';
import type { EnvelopeStyleId } from '../looks/look-list';
import type { MailboxSelection } from './selection';

type SelectionFooterProps = {
  /**
   * Owns the chosen letters, the confirm step, the busy state and the error, so this component
   * keeps none of them itself.
   */
  selection: MailboxSelection;
  /** Only favourites are listed. */
  areFavorites: boolean;
  palette: EnvelopePalette;
  lookId: EnvelopeStyleId;
  /**
   * Called by the cancel button in either step. Nothing here resets `confirm`, so that is left to
   * the owner.
   */
  onBack: () => void;
};

/** What can be done with the letters that were chosen. */
export function SelectionFooter({ selection, areFavorites, palette, lookId, onBack }: SelectionFooterProps) {
  // Being offline disables the button that starts a deletion; changing favourites isn't held back
  // by it.
  const isOnline = useSocialRuntime(({ online }) => online);
  // `busy` disables each button here, cancel included, so no second action starts while one is
  // running.
  const { selected, confirm, busy, error } = selection;
  const button = { palette, lookId };
  // With nothing chosen, neither favouriting nor deleting can begin, but cancel still works.
  const hasNone = selected.length === 0;
  return (
    <>
      <SectionText matchIos accessibilityLiveRegion="polite" style={[styles.line, { color: palette.ink }]}>
        {`${t('Выбрано:')} ${selected.length}`}
      </SectionText>
      {error !== '' && (
        <SectionText matchIos role="alert" style={[styles.line, { color: palette.ink }]}>
          {t(visibleError(error))}
        </SectionText>
      )}
      {confirm ? (
        <>
          <SectionText matchIos style={[styles.line, { color: palette.ink }]}>
            {t('Удалить у себя?')}
          </SectionText>
          <SupportMailboxButton
            {...button}
            label={t('Подтвердить удаление')}
            disabled={busy}
            onPress={() => void selection.apply('delete')}
          />
        </>
      ) : (
        <>
          <SupportMailboxButton
            {...button}
            label={t(areFavorites ? 'Убрать из избранного' : 'В избранное')}
            disabled={busy || hasNone}
            onPress={() => void selection.apply(areFavorites ? 'remove' : 'add')}
          />
          <SupportMailboxButton
            {...button}
            secondary
            label={t('Удалить выбранные')}
            disabled={busy || hasNone || !isOnline}
            onPress={() => selection.setConfirm(true)}
          />
        </>
      )}
      <SupportMailboxButton {...button} secondary label={t('Отмена')} disabled={busy} onPress={onBack} />
    </>
  );
}

const styles = StyleSheet.create({ line: { fontSize: 15, lineHeight: 20, textAlign: 'center' } });
