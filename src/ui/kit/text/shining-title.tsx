import { Animated, Easing, StyleSheet, View } from 'react-native';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { themePreference } from '@/ui/theme/theme-preference';
import { useSwing } from '@/ui/theme/use-swing';
import { useAppVisible } from '../windows/chat-cover';
import { SectionText } from './section-text';
import { uiSize } from './ui-scale';

const SWEEP_MS = 3500;
const EASING = Easing.bezier(0.42, 0, 0.58, 1);
/** Where the light stands for those who want less motion. */
const STILL = 0.4;
/** How far the light reaches to each side, as a part of the line. */
const REACH = 0.45;

/** A word over which a light wanders. The control around it has to say it aloud. */
export function ShiningTitle({ children }: { children: string }) {
  const isDark = themePreference() === 'dark';
  const isStill = useReducedMotion();
  const way = useSwing(useAppVisible() && !isStill, SWEEP_MS, EASING, isStill ? STILL : 0);
  const letters = [...children];
  const [base, light] = isDark ? ['#6cbcff', '#e4f5ff'] : ['#0765ca', '#71c4ff'];
  return (
    <View aria-hidden importantForAccessibility="no-hide-descendants" style={styles.line}>
      {letters.map((letter, index) => {
        // The light begins before the first letter and ends behind the last one.
        const [dark, bright, darkAgain] = [0, REACH, 2 * REACH].map(
          part => (index / letters.length + part) / (1 + 2 * REACH),
        );
        const opacity = way.interpolate({
          inputRange: [dark!, bright!, darkAgain!],
          outputRange: [0, 1, 0],
          extrapolate: 'clamp',
        });
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: letters have nothing else, and stay in their places
          <View key={index}>
            <SectionText style={[styles.letter, { color: base }]}>{letter}</SectionText>
            <Animated.View style={[StyleSheet.absoluteFill, { opacity }]}>
              <SectionText style={[styles.letter, { color: light }]}>{letter}</SectionText>
            </Animated.View>
          </View>
        );
      })}
    </View>
  );
}

const styles = StyleSheet.create({
  line: { flex: 1, flexDirection: 'row' },
  letter: { fontSize: uiSize(23), fontWeight: '900', letterSpacing: uiSize(-0.4) },
});
