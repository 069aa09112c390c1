/*
 * Shows a photo in a modal of its own over a backdrop, with buttons for the stories and for
 * closing. It holds no state about being open: the backdrop, the cancel button and the system's
 * request to close all call `onClose`, and the caller answers by turning `visible` off.
 * `onDismiss` comes from the modal separately, which lets the caller keep this component mounted
 * until the window has gone.
 */
import { type ReactNode, useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useStatusOf } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { Icon, type IconName } from '../icons/icon';
import { focusInto } from '../keyboard/focus';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { MenuBackdrop } from '../windows/anchored-menu';
import { SequencedModal, type SequencedModalProps } from '../windows/sequenced-modal';
import { WholePhoto } from './whole-photo';

type AvatarPhotoPreviewProps = {
  name: string;
  /**
   * Without it the square gets a dark, rounded backing.
   */
  photo?: string;
  peer?: string;
  /** Closes the preview and opens the contact's stories. */
  onStories: () => void;
  onClose: () => void;
} & Pick<SequencedModalProps, 'visible' | 'onDismiss'>;

/** A person's photo as large as the window allows. */
export function AvatarPhotoPreview(props: AvatarPhotoPreviewProps) {
  const { name, photo, peer, onStories, onClose, visible, onDismiss } = props;
  const insets = useInsets();
  // Focus is sent here when the modal shows. The column holds the photo and the buttons but not
  // the backdrop, which is its sibling.
  const column = useRef<View>(null);
  // Seen and unseen stories both count; just `undefined` means that there are none, and then the
  // button stays in place but is disabled.
  const hasStories = useStatusOf(peer) !== undefined;
  // The insets are added to the margin rather than replacing it, so the content keeps its 16 units
  // of distance from a notch or a system bar too.
  const room = {
    paddingTop: insets.top + uiSize(16),
    paddingBottom: insets.bottom + uiSize(16),
    paddingHorizontal: uiSize(16),
  };
  return (
    <SequencedModal
      visible={visible}
      transparent
      animationType="fade"
      onRequestClose={onClose}
      onDismiss={onDismiss}
      onShow={() => focusInto(column.current)}
    >
      <View testID="contact-avatar-preview" aria-modal style={[styles.window, room]}>
        <MenuBackdrop onDismiss={onClose} color="#071d3144" label={t('Закрыть просмотр')} />
        <View ref={column} style={styles.column}>
          <View style={[styles.square, !photo && styles.withoutPhoto]}>
            <WholePhoto name={name} photo={photo} color="#ffffff" />
          </View>
          <View style={styles.actions}>
            <Action icon="reel" disabled={!hasStories} onPress={onStories}>
              {t('История')}
            </Action>
            <Action icon="close" onPress={onClose}>
              {t('Отмена')}
            </Action>
          </View>
        </View>
      </View>
    </SequencedModal>
  );
}

type ActionProps = { icon: IconName; disabled?: boolean; onPress: () => void; children: ReactNode };

/**
 * A disabled button looks like a pressed one, at half opacity. `Pressable` doesn't call `onPress`
 * while it is disabled, so the callers needn't check again.
 */
function Action({ icon, disabled = false, onPress, children }: ActionProps) {
  return (
    <Pressable
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.action, (pressed || disabled) && styles.faded]}
    >
      <Icon name={icon} size={22} color="#ffffff" />
      <SectionText style={styles.actionText}>{children}</SectionText>
    </Pressable>
  );
}

/**
 * `box-none` on `column` lets a touch between its children fall through to the backdrop, which
 * closes the preview; without it the column would swallow such touches. In a low window `square`
 * is the part that shrinks, because `flexShrink` is set there and the row of buttons keeps its
 * height. An action's radius of 22 is half its least height of 44, which makes its ends round.
 */
const styles = StyleSheet.create({
  window: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  column: { width: '100%', maxWidth: uiSize(420), maxHeight: '85%', gap: uiSize(16), pointerEvents: 'box-none' },
  square: { width: '100%', aspectRatio: 1, flexShrink: 1, alignItems: 'center', justifyContent: 'center' },
  // White letters need something dark behind them.
  withoutPhoto: { borderRadius: uiSize(24), backgroundColor: '#071d31b3' },
  actions: { flexDirection: 'row', justifyContent: 'center', gap: uiSize(12) },
  action: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(8),
    minHeight: uiSize(44),
    paddingHorizontal: uiSize(18),
    borderRadius: uiSize(22),
    backgroundColor: '#071d31b3',
  },
  actionText: { fontSize: uiSize(15), fontWeight: '600', color: '#ffffff' },
  faded: { opacity: 0.5 },
});
