import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { Pressable, ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { within } from '@/basics/within';
import { t } from '@/core/i18n/language';
import { placeOf } from '@/platform/view-place';
import { useScreenInsets, useWindowSize } from '@/platform/window-frame';
import type { WindowSize } from '@/platform/window-size';
import { groupProps } from '../controls/group-props';
import { focusInto, menuKeys, neverFocused } from '../keyboard/focus';
import { SequencedModal } from './sequenced-modal';

const EDGE = 8;
const GAP = 5;
const LEAST_WIDTH = 166;
const LEAST_HEIGHT = 44;
/** With less room below, a menu opens upwards if there is more. */
const ROOM_BELOW = 192;

type Rectangle = { x: number; y: number; width: number; height: number };

/** Where the menu of an anchor stands in the window. */
export function menuPlace(
  anchor: Rectangle,
  window: WindowSize,
  insets: { top: number; bottom: number },
): { left: number; width: number; maxHeight: number } & ({ top: number } | { bottom: number }) {
  const anchorBottom = anchor.y + anchor.height;
  const below = window.height - insets.bottom - anchorBottom - EDGE;
  const above = anchor.y - insets.top - EDGE;
  const isUp = below < ROOM_BELOW && above > below;
  const width = within(anchor.width, LEAST_WIDTH, window.width - 2 * EDGE);
  return {
    left: within(anchor.x, EDGE, window.width - width - EDGE),
    width,
    maxHeight: Math.max(LEAST_HEIGHT, isUp ? above : below),
    ...(isUp ? { bottom: window.height - anchor.y + GAP } : { top: anchorBottom + GAP }),
  };
}

type AnchoredMenuProps = {
  anchor: RefObject<View | null>;
  open: boolean;
  onDismiss: () => void;
  label?: string;
  /** The box's own look: background, border, shadow. */
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
  testID?: string;
};

/** Actions beside the control that opened them. */
export function AnchoredMenu({ anchor, open, onDismiss, label, style, children, testID }: AnchoredMenuProps) {
  const window = useWindowSize();
  const insets = useScreenInsets();
  const rectangle = useAnchorRectangle(anchor, open, `${window.width} ${window.height} ${insets.top} ${insets.bottom}`);
  const box = useRef<View>(null);
  return (
    <SequencedModal
      visible={open && !!rectangle}
      transparent
      animationType="none"
      onRequestClose={onDismiss}
      onShow={() => focusInto(box.current)}
    >
      <MenuBackdrop onDismiss={onDismiss} label={t('Закрыть меню')} testID={testID && `dismiss-${testID}`} />
      {rectangle && (
        <View
          ref={box}
          {...groupProps('menu', label)}
          testID={testID}
          style={[style, styles.box, menuPlace(rectangle, window, insets)]}
          {...menuKeys}
        >
          <ScrollView style={styles.items} bounces={false} keyboardShouldPersistTaps="handled">
            {children}
          </ScrollView>
        </View>
      )}
    </SequencedModal>
  );
}

/** Measured anew whenever `surroundings` change; undefined while closed or not laid out. */
export function useAnchorRectangle(
  anchor: RefObject<View | null>,
  open: boolean,
  surroundings: string,
): Rectangle | undefined {
  const [rectangle, setRectangle] = useState<Rectangle>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the surroundings move the anchor
  useEffect(() => {
    if (!open) {
      setRectangle(undefined);
      return;
    }
    let isCurrent = true;
    if (anchor.current) {
      void placeOf(anchor.current).then(place => {
        if (isCurrent && place.width > 0 && place.height > 0) setRectangle(place);
      });
    }
    return () => {
      isCurrent = false;
    };
  }, [anchor, open, surroundings]);
  return rectangle;
}

type MenuBackdropProps = {
  onDismiss: () => void;
  color?: string;
  disabled?: boolean;
  /** Without one only a finger finds it: then something else must close what lies on it. */
  label?: string;
  testID?: string;
};

/** Fills its parent, and closes what lies on it. */
export function MenuBackdrop({
  onDismiss,
  color = 'transparent',
  disabled,
  label,
  testID = 'dismiss-menu-background',
}: MenuBackdropProps) {
  return (
    <Pressable
      {...(!label && neverFocused)}
      accessible={!!label}
      accessibilityRole={label ? 'button' : undefined}
      accessibilityLabel={label}
      aria-hidden={label ? undefined : true}
      importantForAccessibility={label ? 'auto' : 'no-hide-descendants'}
      focusable={!!label}
      tabIndex={label ? 0 : -1}
      disabled={disabled}
      onPress={onDismiss}
      testID={testID}
      style={[StyleSheet.absoluteFill, { backgroundColor: color }]}
    />
  );
}

/** Does nothing: a menu over messages and media closes at once, by itself. */
export function useDismissMessageMenu(_visible: boolean, _dismiss: () => void): void {}

const transition = {
  dismissing: false,
  open(action: () => void) {
    action();
  },
  dismissed() {},
};

/** How the action of a menu opens a window of its own: at once, without waiting for the menu to leave. */
export function useMediaMenuTransition(): typeof transition {
  return transition;
}

const styles = StyleSheet.create({
  box: { position: 'absolute' },
  items: { flexGrow: 0 },
});
