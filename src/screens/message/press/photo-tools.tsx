/*
 * Puts a button with three dots on a photo and opens a menu of two tools near it. A press first
 * measures the button, then stores a place that keeps the menu within the window, and then shows
 * it. Choosing a tool, dismissing the menu or setting `disabled` hides it again, while the place
 * is kept, so the modal stays mounted with `visible` off. The menu itself is `MessageContextMenu`
 * without emoji and error.
 */
import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { placeOf } from '@/platform/view-place';
import { useWindowSize } from '@/platform/window-frame';
import { TouchReach } from '@/ui/kit/controls/touch-reach';
import { PlainPress } from '@/ui/kit/light/plain-press';
import { PlainView } from '@/ui/kit/light/plain-view';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { colors } from '@/ui/theme/themed-styles';
import { MessageContextMenu } from './context-menu';

type PhotoMessageToolsProps = {
  /** Forwards a copy on which what is private is covered. */
  onCleanCopy: (() => void) | undefined;
  /** Asks where something is on the photo. */
  onPhotoPoint: (() => void) | undefined;
  disabled?: boolean;
  /** For a tile of an album. */
  compact?: boolean;
};

/**
 * The least room between the menu and each side of the window.
 */
const EDGE = 12;
const GAP = 5;
/**
 * The most the menu takes; a narrow window makes it narrower.
 */
const WIDTH = chatUiSize(264);
/**
 * Assumed, not measured: it serves only to hold the menu above the bottom of the window. Whoever
 * adds an action or makes the rows taller must raise it too.
 */
const HEIGHT = chatUiSize(108);

/** The three dots in the corner of a photo, and what can be done with it. */
export function PhotoMessageTools({
  onCleanCopy,
  onPhotoPoint,
  disabled = false,
  compact = false,
}: PhotoMessageToolsProps) {
  const button = useRef<View>(null);
  const window = useWindowSize();
  /** Where the menu opened last. Most photos only pass by. */
  const [place, setPlace] = useState<{ left: number; top: number; width: number }>();
  const [isOpen, setOpen] = useState(false);
  // Else a menu that is open at that moment would stay, with both its rows dead through `busy`.
  useEffect(() => {
    if (disabled) setOpen(false);
  }, [disabled]);
  // Has to stay below the hooks, which must run in the same order at every render though the tools
  // may come and go. With one tool given, the menu still lists both, the other one disabled.
  if (!onCleanCopy && !onPhotoPoint) return null;

  const open = async () => {
    // Measured at every opening, since the button may have moved since the last one.
    const { x, y, width, height } = await placeOf(button.current!);
    const menuWidth = Math.min(WIDTH, window.width - 2 * EDGE);
    // The right edges of menu and button are lined up, then the window's limits apply, `EDGE`
    // last. Unscaled, in a window of 400 by 800, a button of 36 at x 340 and y 700 gives left
    // min(112, 124) = 112 and top min(741, 680) = 680: the menu covers the button rather than
    // leave the window.
    setPlace({
      left: Math.max(EDGE, Math.min(x + width - menuWidth, window.width - menuWidth - EDGE)),
      top: Math.max(EDGE, Math.min(y + height + GAP, window.height - HEIGHT - EDGE)),
      width: menuWidth,
    });
    setOpen(true);
  };
  const close = () => setOpen(false);
  // Closing comes first, so a tool that throws doesn't leave the menu open.
  const choose = (tool: (() => void) | undefined) => () => {
    close();
    tool?.();
  };
  return (
    <>
      <PlainPress
        ref={button}
        accessibilityRole="button"
        accessibilityLabel={t('Действия с фото')}
        aria-expanded={isOpen}
        disabled={disabled}
        hitSlop={compact ? 9 : 4}
        onPress={event => {
          // The press is for the dots alone and must not go on to what they lie on.
          event.stopPropagation();
          void open();
        }}
        // It isn't for the message below.
        onLongPress={() => {}}
        style={[styles.button, compact && styles.compact, disabled && styles.faded]}
      >
        <TouchReach reach={compact ? 9 : 4} />
        {['top', 'middle', 'bottom'].map(dot => (
          <PlainView key={dot} style={[styles.dot, compact && styles.smallDot]} />
        ))}
      </PlainPress>
      {place && (
        <SequencedModal visible={isOpen} transparent animationType="fade" onRequestClose={close}>
          <MenuBackdrop onDismiss={close} color="#102f4b29" label={t('Закрыть')} />
          <View aria-modal style={[styles.menu, place, { borderColor: colors.line }]}>
            <MessageContextMenu
              showReactions={false}
              busy={disabled}
              error=""
              actions={[
                {
                  title: t('Переслать чистую копию'),
                  icon: 'shield',
                  disabled: !onCleanCopy,
                  run: choose(onCleanCopy),
                },
                { title: t('Покажи где'), icon: 'photo', disabled: !onPhotoPoint, run: choose(onPhotoPoint) },
              ]}
            />
          </View>
        </SequencedModal>
      )}
    </>
  );
}

/**
 * `menu` has no left, top or width of its own; `place` brings them. `compact` and `smallDot` stand
 * later in their style lists, and so replace the full sizes.
 */
const styles = StyleSheet.create({
  button: {
    position: 'absolute',
    top: chatUiSize(6),
    right: chatUiSize(6),
    zIndex: 2,
    width: chatUiSize(36),
    height: chatUiSize(36),
    alignItems: 'center',
    justifyContent: 'center',
    gap: chatUiSize(2.5),
    borderRadius: chatUiSize(18),
    backgroundColor: '#00000066',
  },
  compact: { width: chatUiSize(26), height: chatUiSize(26), gap: chatUiSize(2) },
  faded: { opacity: 0.45 },
  dot: { width: chatUiSize(4.5), height: chatUiSize(4.5), borderRadius: chatUiSize(3), backgroundColor: '#ffffff' },
  smallDot: { width: chatUiSize(3), height: chatUiSize(3) },
  menu: {
    position: 'absolute',
    borderWidth: 1,
    borderRadius: chatUiSize(18),
    overflow: 'hidden',
    boxShadow: '0 6px 24px rgba(20,45,66,0.25)',
  },
});
