/*
 * Draws the question before messages are deleted: a title, the details, and a menu with a row for
 * each way to answer. It keeps no state and deletes nothing; every choice goes back through a
 * callback, and the caller supplies the progress and the error.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { MessageContextMenu } from '@/screens/message/press/context-menu';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

type MessageDeletionMenuProps = {
  /**
   * 1 gives the singular title and no count; 3 gives the plural title and a line that ends in 3.
   */
  count: number;
  /**
   * When false, the row for all stays visible but disabled.
   */
  canDeleteForAll: boolean;
  busy: boolean;
  /**
   * Handed on to the menu, which gets `busy` as well.
   */
  error: string;
  /** What the two ways of deletion mean for these messages. */
  detail: string;
  onAll: () => void;
  onMe: () => void;
  onCancel: () => void;
  /** Offers to ask again what the messages' state is. */
  onRecheck?: () => void;
  /**
   * Left out, deletion for oneself is possible.
   */
  meDisabled?: boolean;
};

export function MessageDeletionMenu({
  count,
  canDeleteForAll,
  busy,
  error,
  detail,
  onAll,
  onMe,
  onCancel,
  onRecheck,
  meDisabled = false,
}: MessageDeletionMenuProps) {
  // An empty `detail` leaves no gap, and the row for checking again exists only when onRecheck is
  // given.
  return (
    <View style={[styles.card, { backgroundColor: colors.surface }]}>
      <SectionText accessibilityRole="header" style={[styles.title, { color: colors.ink }]}>
        {t(count === 1 ? 'Удалить сообщение?' : 'Удалить сообщения?')}
      </SectionText>
      {count > 1 && (
        <SectionText
          style={[styles.detail, { color: colors.text }]}
        >{`${t('Выбрано сообщений:')} ${count}`}</SectionText>
      )}
      {detail !== '' && <SectionText style={[styles.detail, { color: colors.text }]}>{detail}</SectionText>}
      <MessageContextMenu
        showReactions={false}
        busy={busy}
        error={error}
        actions={[
          { title: t('Удалить у всех'), icon: 'trash', danger: true, disabled: !canDeleteForAll, run: onAll },
          { title: t('Удалить у меня'), icon: 'trash', danger: true, disabled: meDisabled, run: onMe },
          ...(onRecheck ? [{ title: t('Повторить проверку'), icon: 'arrowDown' as const, run: onRecheck }] : []),
          { title: t('Отмена'), icon: 'close', run: onCancel },
        ]}
      />
    </View>
  );
}

/**
 * The hidden overflow cuts the menu's rows to the card's round corners.
 */
const styles = StyleSheet.create({
  card: { paddingTop: uiSize(14), borderRadius: uiSize(18), overflow: 'hidden' },
  title: { paddingHorizontal: uiSize(14), fontSize: uiSize(18), fontWeight: '600' },
  detail: { paddingHorizontal: uiSize(14), paddingTop: uiSize(6), fontSize: uiSize(14), lineHeight: uiSize(19) },
});
