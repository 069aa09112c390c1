/*
 * Frames any tool's window as a sheet at the lower edge of a modal, with a title, a cross and a
 * scrolling body. It keeps no state: the caller decides when it is mounted and answers `onClose`
 * by taking it away. While `busy` is set, the swipe, the modal's own request to close and the
 * cross are all held back.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { TogetherBrandHeader } from '@/ui/kit/brand/brand-footer';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { TogetherToolModal } from '@/ui/kit/windows/tool-host';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';

type ToolsSheetProps = {
  /**
   * Shown as it comes, so the caller translates it first.
   */
  title: string;
  /** Something is being saved: nobody leaves meanwhile. */
  busy?: boolean;
  onClose: () => void;
  /**
   * Lie inside the scroll view, with the brand header after them.
   */
  children: ReactNode;
};

/** A sheet at the lower end of the chat, for what people can do in it. */
export function TogetherToolsSheet({ title, busy = false, onClose, children }: ToolsSheetProps) {
  const insets = useInsets();
  // Read on each render, as the style sheet below is made once at load and would keep the colours
  // of that moment.
  const { scrim, paper, ink, line } = warmTogetherPalette();
  return (
    <TogetherToolModal
      swipeBack={!busy}
      onRequestClose={() => {
        // A request that comes while busy is dropped and not kept for later: it has to be made
        // again once saving is over.
        if (!busy) onClose();
      }}
    >
      <View style={[styles.ground, { backgroundColor: scrim }]}>
        <View
          aria-modal
          accessibilityViewIsModal
          style={[styles.sheet, { backgroundColor: paper, marginTop: insets.top, paddingBottom: insets.bottom }]}
        >
          <View style={styles.header}>
            <SectionText accessibilityRole="header" style={[styles.title, { color: ink }]}>
              {title}
            </SectionText>
            <Pressable
              accessibilityRole="button"
              accessibilityLabel={t('Закрыть')}
              disabled={busy}
              onPress={onClose}
              style={[styles.close, { borderColor: line }, busy && styles.faded]}
            >
              <SectionText style={[styles.cross, { color: ink }]}>×</SectionText>
            </Pressable>
          </View>
          <ServiceScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.body}>
            {children}
            <TogetherBrandHeader />
          </ServiceScrollView>
        </View>
      </View>
    </TogetherToolModal>
  );
}

/**
 * `flexShrink` and `maxHeight` keep a long sheet within the window, so that its body scrolls.
 */
const styles = StyleSheet.create({
  ground: { flex: 1, justifyContent: 'flex-end', alignItems: 'center' },
  sheet: {
    flexShrink: 1,
    width: '100%',
    maxWidth: uiSize(560),
    maxHeight: '95%',
    borderTopLeftRadius: uiSize(24),
    borderTopRightRadius: uiSize(24),
    overflow: 'hidden',
  },
  header: { flexDirection: 'row', alignItems: 'center', gap: uiSize(12), padding: uiSize(16) },
  title: { flex: 1, fontSize: uiSize(20), fontWeight: '700' },
  close: {
    width: uiSize(44),
    height: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderRadius: uiSize(22),
  },
  cross: { fontSize: uiSize(24) },
  faded: { opacity: 0.5 },
  body: { flexGrow: 1, gap: uiSize(12), paddingHorizontal: uiSize(16) },
});
