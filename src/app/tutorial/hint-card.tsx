/*
 * Draws the card of one hint at the rectangle it is given and reports its laid-out height back
 * through `measured`. Only the left, top and width of that rectangle are applied; the texts decide
 * the height. Until the caller marks the card as ready it is laid out but transparent, so that a
 * position based on a guessed height is never seen. The onward button goes through `next`, while
 * the cross ends the tutorial session in the store directly.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { language } from '@/core/i18n/language';
import { skipTutorialSession } from '@/model/tutorial/tutorial-store';
import { tutorialControls, tutorialCopy } from '@/model/tutorial/tutorial-tips.words';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { Hint } from './find-hint';
import { hintPalette } from './hint-palette';
import type { Rectangle } from './placement';

type HintCardProps = Pick<Hint, 'id' | 'index' | 'total'> & {
  card: Rectangle;
  /** Until then it is only laid out. */
  isReady: boolean;
  /**
   * True while `next` waits for the hint to be recorded. It disables the onward button alone; the
   * cross keeps working.
   */
  isBusy: boolean;
  /**
   * Called on every layout. The caller looks for a place again only if the height differs from the
   * remembered one, so repeated layouts of equal height start no loop.
   */
  measured: (height: number) => void;
  next: () => void;
};

export function HintCard({ id, index, total, card, isReady, isBusy, measured, next }: HintCardProps) {
  const copy = tutorialCopy(id, language());
  // An id without copy draws nothing, and then no height is reported either.
  if (!copy) return null;
  const { paper, ink, muted, line, accent } = hintPalette();
  const controls = tutorialControls(language());
  // `index` counts from 1: of three hints the first two offer `next` and the third `done`, and a
  // single hint offers `done` at once.
  const onward = index === total ? controls.done : controls.next;
  return (
    <View
      accessibilityLiveRegion="polite"
      testID="tutorial-hint"
      onLayout={({ nativeEvent }) => measured(nativeEvent.layout.height)}
      style={[
        styles.card,
        { left: card.x, top: card.y, width: card.width, backgroundColor: paper, borderColor: line },
        !isReady && styles.unseen,
      ]}
    >
      <SectionText accessibilityRole="header" style={[styles.title, { color: ink }]}>
        {copy.title}
      </SectionText>
      <SectionText style={[styles.body, { color: muted }]}>{copy.body}</SectionText>
      <View style={styles.foot}>
        <SectionText style={[styles.counter, { color: muted }]}>{`${index} / ${total}`}</SectionText>
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={onward}
          disabled={isBusy}
          hitSlop={uiSize(6)}
          onPress={next}
          style={styles.next}
        >
          <SectionText style={[styles.onward, { color: accent }]}>{`${onward}\u3000→`}</SectionText>
        </Pressable>
      </View>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={controls.close}
        onPress={() => skipTutorialSession()}
        style={styles.close}
      >
        <SectionText style={[styles.cross, { color: muted }]}>×</SectionText>
      </Pressable>
    </View>
  );
}

/**
 * `unseen` hides by opacity because the card must stay mounted to be measured, and it lets touches
 * through meanwhile. The title's right padding keeps it clear of the absolutely placed cross: 18
 * of the card plus 24 of its own make 42, more than the 38 of the button.
 */
const styles = StyleSheet.create({
  card: {
    position: 'absolute',
    padding: uiSize(18),
    paddingBottom: uiSize(8),
    borderWidth: 1,
    borderRadius: uiSize(20),
    borderBottomLeftRadius: uiSize(7),
    boxShadow: `0 ${uiSize(8)}px ${uiSize(24)}px #725b9d33`,
  },
  unseen: { opacity: 0, pointerEvents: 'none' },
  title: { paddingRight: uiSize(24), fontFamily: 'serif', fontSize: uiSize(21), lineHeight: uiSize(26) },
  body: { marginTop: uiSize(6), fontSize: uiSize(13), lineHeight: uiSize(18) },
  foot: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', marginTop: uiSize(4) },
  counter: { fontSize: uiSize(12) },
  next: { justifyContent: 'center', minHeight: uiSize(44) },
  onward: { fontSize: uiSize(14), fontWeight: '600' },
  close: {
    position: 'absolute',
    top: 0,
    right: 0,
    width: uiSize(38),
    height: uiSize(38),
    alignItems: 'center',
    justifyContent: 'center',
  },
  cross: { fontSize: uiSize(20), lineHeight: uiSize(24) },
});
