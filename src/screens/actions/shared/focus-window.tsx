/*
 * Lays a message and its menu over the dimmed chat in a modal window. The modal spans the whole
 * window, so an invisible view left in the chat is measured, and the paddings put the column over
 * the chat alone. A press beside the column falls through to the backdrop, which closes the menu.
 */
import { type ReactNode, useRef } from 'react';
import { ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useScreenInsets } from '@/platform/window-frame';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { MenuBackdrop, useAnchorRectangle } from '@/ui/kit/windows/anchored-menu';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';

type FocusWindowProps = {
  /** The message that the menu is about. */
  preview?: ReactNode;
  /** Read out as the window's name. */
  title?: string;
  /**
   * Puts the message and its menu at the right edge, otherwise at the left.
   */
  isOwn: boolean;
  /**
   * Stops only the backdrop. A close request from the system still reaches onClose, so the caller
   * has to decide there.
   */
  busy: boolean;
  onClose: () => void;
  children: ReactNode;
};

/** A message above what can be done with it; the rest of the chat steps back. */
export function FocusWindow({ preview, title, isOwn, busy, onClose, children }: FocusWindowProps) {
  const insets = useScreenInsets();
  const { width, height } = useWindowDimensions();
  const chat = useRef<View>(null);
  // A wide window shows more than the chat.
  const room = useAnchorRectangle(chat, true, `${width} ${height}`) ?? { x: 0, width };
  // In a window 1200 wide with the chat at x 400 and 800 wide, the left padding is 400 + EDGE and
  // the right one 0 + EDGE. Until the chat is measured, the whole width counts as its room.
  const place = {
    paddingTop: insets.top + EDGE,
    paddingBottom: insets.bottom + EDGE,
    paddingLeft: room.x + EDGE,
    paddingRight: width - room.x - room.width + EDGE,
  };
  return (
    <>
      <View ref={chat} style={styles.chat} />
      <SequencedModal transparent animationType="fade" onRequestClose={onClose}>
        <MenuBackdrop onDismiss={onClose} color="#102f4b99" disabled={busy} label={t('Закрыть меню')} />
        <View style={[styles.place, place]}>
          <View aria-modal aria-label={title} style={[styles.column, isOwn && styles.own]}>
            {preview && (
              <ScrollView
                style={[styles.preview, { maxHeight: height * 0.4 }]}
                contentContainerStyle={isOwn && styles.own}
              >
                <View style={styles.untouchable}>{preview}</View>
              </ScrollView>
            )}
            <ScrollView style={styles.menu}>{children}</ScrollView>
          </View>
        </View>
      </SequencedModal>
    </>
  );
}

/**
 * Read only while rendering, when the module has been evaluated, so it may stand below the
 * component.
 */
const EDGE = uiSize(12);

const styles = StyleSheet.create({
  chat: { position: 'absolute', inset: 0, pointerEvents: 'none' },
  place: { flex: 1, justifyContent: 'center', pointerEvents: 'box-none' },
  column: { flexShrink: 1, gap: uiSize(10), alignItems: 'flex-start', pointerEvents: 'box-none' },
  own: { alignItems: 'flex-end' },
  preview: { flexGrow: 0, width: '100%', pointerEvents: 'box-none' },
  untouchable: { maxWidth: '86%', pointerEvents: 'none' },
  menu: { flexGrow: 0, flexShrink: 1, width: '100%', maxWidth: uiSize(330), borderRadius: uiSize(18) },
});
