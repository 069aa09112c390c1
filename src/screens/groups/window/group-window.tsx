/*
 * Puts content into a modal card: a header with the title and a close button, a scrolling body,
 * and below it a failure notice and a footer when there are any. The back request, the backdrop
 * and the button all leave through one `close`, which does nothing while `busy`. The outer view is
 * measured and styled by `useComposerViewport`, and the scroll view's own keyboard avoidance is
 * switched off.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { groupProps } from '@/ui/kit/controls/group-props';
import type { Notice } from '@/ui/kit/hooks/use-task';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { useComposerViewport } from '@/ui/kit/keyboard/composer-viewport';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { cardLooks } from '@/ui/kit/windows/card-looks';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type GroupWindowProps = {
  /** Translated. */
  title: string;
  /**
   * Only a request: the window stays until the parent hides it or stops drawing it.
   */
  onClose: () => void;
  /** While something runs the window can't be left. */
  busy?: boolean;
  /**
   * Affects only the space between the children.
   */
  compact?: boolean;
  /**
   * Limits the card to a width of 280 instead of 520 and to 65% of the height, with a smaller
   * title and less padding.
   */
  smallWindow?: boolean;
  /** Between the title and the button that closes the window. */
  headerAction?: ReactNode;
  /**
   * Counts as true when left out, so a caller may simply mount the window to show it.
   */
  visible?: boolean;
  /** Called when a window that was hidden is gone. */
  onDismiss?: () => void;
  /** What went wrong. It is seen wherever the content is scrolled to, and so is the footer. */
  failure?: Notice | undefined;
  /**
   * Its padding is drawn only along with it, so without a footer no empty strip is left.
   */
  footer?: ReactNode;
  children: ReactNode;
};

/** The window in which groups are made, set up and looked at. Its content scrolls. */
export function GroupWindow(props: GroupWindowProps) {
  const { title, onClose, busy = false, compact = false, smallWindow = false, headerAction, children } = props;
  const { visible = true, onDismiss, failure, footer } = props;
  const viewport = useComposerViewport();
  // The backdrop and the close button are disabled while busy, but `onRequestClose` has no such
  // switch. This check is what holds the window open when, for example, Android's back button is
  // pressed.
  const close = () => {
    if (!busy) onClose();
  };
  // `smallWindow` is looked at first: with both flags the gap is 8 before scaling, with `compact`
  // alone 12, with neither 18.
  const gap = uiSize(smallWindow ? 8 : compact ? 12 : 18);
  // `onDismiss` is spread in so that the prop is absent, not undefined, when there is none. The
  // notice has the failure's id as its key: a second failure with the same text gets a fresh
  // notice instead of the state of the one before.
  return (
    <SequencedModal
      transparent
      animationType="fade"
      visible={visible}
      onRequestClose={close}
      onShow={viewport.reveal}
      {...(onDismiss && { onDismiss })}
    >
      <View
        ref={viewport.ref}
        onLayout={viewport.onLayout}
        collapsable={false}
        style={[cardLooks.room, viewport.style]}
      >
        <MenuBackdrop onDismiss={close} disabled={busy} color="#102b4480" />
        <View
          aria-modal
          {...groupProps('dialog', title)}
          style={[cardLooks.card, smallWindow ? styles.small : styles.usual]}
        >
          <View style={looks.header}>
            <SectionText
              accessibilityRole="header"
              numberOfLines={2}
              style={[g.heading, styles.title, smallWindow && styles.smallTitle]}
            >
              {title}
            </SectionText>
            {headerAction}
            <CloseButton
              size={22}
              label={t('Закрыть')}
              disabled={busy}
              onPress={close}
              style={({ pressed }) => (pressed || busy) && styles.dimmed}
            />
          </View>
          <ServiceScrollView
            keyboardAvoidanceEnabled={false}
            keyboardShouldPersistTaps="handled"
            style={styles.body}
            contentContainerStyle={{ gap, padding: uiSize(smallWindow ? 14 : 18) }}
          >
            {children}
          </ServiceScrollView>
          {failure && (
            <TransientNotice key={failure.id} accessibilityRole="alert" style={[g.error, styles.failure]}>
              {t(failure.text)}
            </TransientNotice>
          )}
          {footer && <View style={styles.footer}>{footer}</View>}
        </View>
      </View>
    </SequencedModal>
  );
}

/**
 * Only the header's looks need a theme colour, for the line beneath it.
 */
const looks = themedStyles(() => ({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(8),
    paddingLeft: uiSize(18),
    paddingRight: uiSize(6),
    borderBottomWidth: 1,
    borderColor: colors.line,
  },
}));

/**
 * `flexGrow: 0` keeps the body from stretching past its content, so a window with little in it
 * stays low. The title's `flex: 1` pushes the header action and the close button to the far end.
 */
const styles = StyleSheet.create({
  usual: { maxWidth: uiSize(520) },
  small: { maxWidth: uiSize(280), maxHeight: '65%' },
  title: { flex: 1, paddingVertical: uiSize(12) },
  smallTitle: { fontSize: uiSize(17), lineHeight: uiSize(23) },
  dimmed: { opacity: 0.5 },
  body: { flexGrow: 0 },
  failure: { marginHorizontal: uiSize(18), marginVertical: uiSize(8) },
  footer: { paddingHorizontal: uiSize(18), paddingTop: uiSize(8), paddingBottom: uiSize(18) },
});
