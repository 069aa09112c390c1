/*
 * Builds the frame in which a page scrolls, and the parts that depend on that frame. `Page` hands
 * two things down by context: whether buttons are low, and a function that scrolls to a given
 * view. `RevealedPart` takes that function when it appears and passes its own view, so it needs no
 * reference to the scroll view. The scroll view itself sits in `AccountKeyboardViewport`, which
 * gives up the space of the keyboard, and `Step` draws the heading and progress of a numbered
 * step.
 */
import { type ReactNode, useContext, useEffect, useLayoutEffect, useRef } from 'react';
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { t } from '@/core/i18n/language';
import { colors } from '../../theme/themed-styles';
import { LowButtons } from '../controls/button';
import { useSteadyHandler } from '../hooks/steady-handler';
import { useComposerViewport } from '../keyboard/composer-viewport';
import { useDragDismissal } from '../keyboard/drag-dismissal';
import { RevealPart, scrollToPart } from '../keyboard/service-scroll-view';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { ignoreClicksFromBefore } from '../windows/stray-clicks';
import { g } from './page-styles';

/** A scrolling page. `screen` names what it shows: a change leads back to the top, and some screens have a layout of their own. */
export function Page({ screen, children }: { screen: string; children?: ReactNode }) {
  const scroll = useRef<ScrollView>(null);
  const dismissal = useDragDismissal();
  // `RevealedPart` runs its effect again when this function changes. It has to stay the same one
  // between drawings, or each drawing of the page would scroll back to parts that are already out.
  const reveal = useSteadyHandler((part: View) => void scrollToPart(scroll.current, part));
  const isEntry = screen === 'account-entry' || screen === 'signed-out';
  // Matches by prefix: "connect-a" and "connect:a" count, while "connect" alone and "reconnect-a"
  // don't.
  const isConnection = /^connect[-:]/.test(screen);
  // Begins with the first screen, so that mounting isn't taken for a change.
  const shown = useRef(screen);
  // A layout effect runs before the browser or device paints, so the new screen is never seen at
  // the scroll position of the old one.
  useLayoutEffect(() => {
    // Stands before the comparison because it is needed on the first mount too, not just when the
    // screen changes.
    ignoreClicksFromBefore();
    if (shown.current === screen) return;
    shown.current = screen;
    scroll.current?.scrollTo({ y: 0, animated: false });
  }, [screen]);
  return (
    <LowButtons.Provider value={isConnection}>
      <AccountKeyboardViewport>
        <ScrollView
          ref={scroll}
          {...dismissal}
          style={g.flex}
          contentContainerStyle={[g.page, isEntry && styles.entry, isConnection && styles.connection]}
          keyboardShouldPersistTaps="handled"
        >
          <RevealPart.Provider value={reveal}>{children}</RevealPart.Provider>
        </ScrollView>
      </AccountKeyboardViewport>
    </LowButtons.Provider>
  );
}

/** A part of a page that may appear out of sight: the page then scrolls to it. */
export function RevealedPart({ style, children }: { style?: StyleProp<ViewStyle>; children?: ReactNode }) {
  const reveal = useContext(RevealPart);
  const part = useRef<View>(null);
  // Refs are attached before effects run, so both this view and the scroll view of the page above
  // are there by now, even when they mount together.
  useEffect(() => {
    if (part.current) reveal(part.current);
  }, [reveal]);
  return (
    <View ref={part} style={style}>
      {children}
    </View>
  );
}

/** Takes the free space and ends above the keyboard. */
export function AccountKeyboardViewport({ children }: { children?: ReactNode }) {
  // The ref and `onLayout` must go to the same view, the one that also takes the resulting style.
  // `collapsable={false}` below keeps that view in the native tree, where Android might otherwise
  // drop it and leave nothing to measure.
  const { ref, onLayout, style } = useComposerViewport();
  return (
    <View ref={ref} onLayout={onLayout} collapsable={false} style={[g.flex, style]}>
      {children}
    </View>
  );
}

/**
 * `number` counts from one. With number 2 of total 4 the segments 1 and 2 are blue and the other
 * two keep the pale colour of `g.segment`; with 0 none is blue.
 */
type StepProps = { number: number; total: number; title: string; children?: ReactNode };

/** The head of one step among several. */
export function Step({ number, total, title, children }: StepProps) {
  const progress = `${t('ШАГ')} ${number}  ${t('ИЗ')} ${total}`;
  return (
    <View style={styles.step}>
      <SectionText style={g.step}>{progress}</SectionText>
      <View style={g.track}>
        {Array.from({ length: total }, (_, index) => index + 1).map(step => (
          <View key={step} style={[g.segment, step <= number && { backgroundColor: colors.blue }]} />
        ))}
      </View>
      <SectionText accessibilityRole="header" style={g.title}>
        {title}
      </SectionText>
      {!!children && <SectionText style={g.body}>{children}</SectionText>}
    </View>
  );
}

/**
 * `entry` and `connection` are laid over `g.page` and replace its paddings. Their `flexGrow` lets
 * a short page fill the height of the scroll view, while a long one still scrolls.
 */
const styles = StyleSheet.create({
  entry: { flexGrow: 1, paddingBottom: uiSize(32) },
  connection: { flexGrow: 1, paddingTop: uiSize(12), paddingBottom: uiSize(8) },
  step: { gap: uiSize(12) },
});
