/*
 * Chooses the buttons at the foot of a support page from the page, the draft and the selection.
 * The checks run in order: compose, preview, a running selection, and then the button that starts
 * a new envelope. SupportMailbox leaves this footer out on the letter page, so the last two cases
 * belong to the list.
 */
import { t } from '@/core/i18n/language';
import { useEnvelopeAppearance } from '../../look/appearance';
import { SupportMailboxButton } from '../../look/mailbox-button';
import { SelectionFooter } from '../selection-footer';
import type { SupportScreen } from './use-support-screen';

/** What is done with the page above it. An open letter has its own buttons. */
export function SupportFooter({ screen }: { screen: SupportScreen }) {
  const { mailbox, selection, list, back } = screen;
  const { page, loaded, busy, canPreview } = mailbox;
  const { id, palette, plainNew } = useEnvelopeAppearance('support');
  const button = { palette, lookId: id };
  if (page === 'compose') {
    return (
      <SupportMailboxButton
        {...button}
        testID="support-preview-button"
        treatment="compose"
        label={t('Посмотреть перед отправкой')}
        disabled={!canPreview}
        onPress={screen.preview}
      />
    );
  }
  // Label, lock and action all turn on peer and must change together. With a recipient the button
  // sends and needs canPreview; without one it leads back to the compose page and is blocked only
  // while the mailbox is busy.
  if (page === 'preview') {
    const { peer } = mailbox.draft;
    return (
      <>
        <SupportMailboxButton
          {...button}
          testID="support-send"
          label={t(peer ? 'Отправить конверт' : 'Выберите близкого человека')}
          disabled={peer ? !canPreview : busy}
          onPress={peer ? screen.send : back}
        />
        <SupportMailboxButton {...button} secondary label={t('Изменить')} disabled={busy} onPress={back} />
      </>
    );
  }
  // Being defined is what counts here: a selection that holds nothing yet still replaces the
  // create button.
  if (selection.refs) {
    return (
      <SelectionFooter {...button} selection={selection} areFavorites={list.filter === 'favorites'} onBack={back} />
    );
  }
  // Waits for the mailbox to load, so no new envelope is begun before the stored state is there.
  return (
    <SupportMailboxButton
      {...button}
      testID="support-create"
      plus
      label={t('Создать конверт')}
      disabled={!loaded || busy}
      solid={plainNew}
      onPress={screen.write}
    />
  );
}
