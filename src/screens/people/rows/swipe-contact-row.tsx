/*
 * Lays the content of a row over two rails and slides it sideways to uncover one of them. The
 * gesture object owns the offset and decides what a pull means; it reports this through `onPull`,
 * and the component draws the matching rail. Whether the row is open belongs to the parent: a
 * swipe ends in `onReveal`, and the `open` that comes back sets the place of rest. After each
 * render the gesture gets the latest props.
 */
import { type ReactNode, useLayoutEffect, useState } from 'react';
import { Animated, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useExcludeSwipeReply } from '@/ui/kit/windows/swipe-back';
import { createRowSwipe, type Pull } from './row-swipe';

type SwipeContactRowProps = {
  name: string;
  /** Of the delete button, read out; translated. */
  deleteLabel?: string;
  /** On the delete button in place of its icon. */
  actionText?: string;
  /**
   * Width of both rails and also the farthest that the content moves, so an open row uncovers
   * exactly its buttons.
   */
  railWidth?: number;
  /** The look of a favourite, who leaves the favourites by the swipe that takes others in. */
  favorite?: boolean;
  /** The buttons behind the row are shown. */
  open: boolean;
  /**
   * Stops new swipes and the buttons behind the row, but doesn't close a row that is open.
   */
  disabled?: boolean;
  /**
   * When false, the row stays closed even with `open` set, which hides the sound button too.
   */
  allowDelete?: boolean;
  backgroundColor?: string;
  soundEnabled?: boolean;
  /**
   * Without it there is no sound button, and the delete button takes the whole rail.
   */
  onToggleSound?: (() => void) | undefined;
  /**
   * Without it a closed row doesn't claim a pull to the right.
   */
  onFavorite?: (() => void) | undefined;
  /**
   * Called with false as well, for instance just before `onFavorite`. The parent has to answer
   * with `open`, else the buttons vanish once the finger is lifted.
   */
  onReveal: (open: boolean) => void;
  onDelete: () => void;
  children?: ReactNode;
};

/** A row that is pulled to the left to reach what lies behind it, and to the right to change the favourites. */
export function SwipeContactRow({
  name,
  deleteLabel,
  actionText,
  railWidth = uiSize(104),
  favorite = false,
  open,
  disabled = false,
  allowDelete = true,
  backgroundColor = '#fbfdff',
  soundEnabled = true,
  onToggleSound,
  onFavorite,
  onReveal,
  onDelete,
  children,
}: SwipeContactRowProps) {
  const excludeSwipe = useExcludeSwipeReply();
  // Changes only when the kind of pull does; the movement itself goes through the animated offset
  // and needs no render.
  const [pull, setPull] = useState<Pull>();
  const isOpen = open && allowDelete;
  const rules = { railWidth, isOpen, disabled, allowDelete, onFavorite, onReveal, onPull: setPull };
  // Made once, because the offset and the state of a running gesture must outlive a render.
  const [swipe] = useState(() => createRowSwipe(rules));
  // Runs after each render and must stay above the next effect: `settle` reads `swipe.rules`. If a
  // row of width 104 opens, the offset has to become −104; with the order reversed it would still
  // see the closed row and stay at 0.
  useLayoutEffect(() => {
    swipe.rules = rules;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another place of rest moves the row
  useLayoutEffect(() => swipe.settle(), [swipe, isOpen, railWidth]);

  return (
    <View
      onStartShouldSetResponderCapture={() => {
        // Asked when a touch begins, for rows where a pull to the right has a meaning: closing or
        // the favourites. The false leaves the touch to the children and to the swipe.
        if (isOpen || onFavorite) excludeSwipe?.();
        return false;
      }}
      style={[styles.row, { borderRadius: uiSize(favorite ? 18 : 16) }]}
    >
      {(pull === 'favorite' || pull === 'armed') && (
        <View
          aria-hidden
          importantForAccessibility="no-hide-descendants"
          style={[styles.favoriteRail, pull === 'armed' && styles.armed, { width: railWidth }]}
        >
          <Icon name="star" size={24} color="#df9d1b" filled />
          <SectionText style={styles.favoriteText}>{t(favorite ? 'Убрать контакт' : 'В избранное')}</SectionText>
        </View>
      )}
      {(isOpen || pull === 'delete') && (
        <View style={[styles.rail, { width: railWidth }]}>
          {onToggleSound && (
            <Pressable
              accessibilityRole="button"
              accessibilityLabel={t(soundEnabled ? 'Выключить звук: ' : 'Включить звук: ') + name}
              disabled={disabled}
              onPress={onToggleSound}
              style={[styles.action, styles.sound]}
            >
              <Icon name={soundEnabled ? 'speaker' : 'speakerOff'} color="#ffffff" />
            </Pressable>
          )}
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={deleteLabel ?? t('Удалить контакт: ') + name}
            disabled={disabled}
            onPress={onDelete}
            style={[styles.action, styles.deletion]}
          >
            {actionText ? (
              <SectionText style={styles.actionText}>{actionText}</SectionText>
            ) : (
              <Icon name="trash" color="#ffffff" />
            )}
          </Pressable>
        </View>
      )}
      <Animated.View
        {...swipe.handlers}
        style={[styles.content, { backgroundColor, transform: [{ translateX: swipe.offset }] }]}
      >
        {children}
      </Animated.View>
    </View>
  );
}

/**
 * Both rails fill the height of the row and differ in the side they stick to.
 */
const rail = { position: 'absolute', top: 0, bottom: 0 } as const;

const styles = StyleSheet.create({
  row: { overflow: 'hidden' },
  // Else a browser would take the swipe itself, and leave the page.
  content: { touchAction: 'pan-y pinch-zoom' } as object,
  favoriteRail: {
    ...rail,
    left: 0,
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(4),
    pointerEvents: 'none',
    backgroundColor: '#fff0bc',
  },
  armed: { backgroundColor: '#ffe5a1' },
  favoriteText: { fontSize: uiSize(12), fontWeight: '600', textAlign: 'center', color: '#98620f' },
  rail: { ...rail, right: 0, flexDirection: 'row' },
  action: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  sound: { backgroundColor: '#288bd5' },
  deletion: { backgroundColor: '#d93e4b' },
  actionText: { fontSize: uiSize(14), fontWeight: '600', textAlign: 'center', color: '#ffffff' },
});
