import { StyleSheet, type TextStyle } from 'react-native';
import { elementStyle } from '@/ui/kit/light/element-style.web';
import { useSectionFontScale } from '@/ui/kit/text/section-text';
import { sharedStyle } from '@/ui/theme/shared-style';
import type { ClockTextProps } from './clock-text';

/** All rows have one: the browser's own element is made much more quickly. */
export function ClockText({ time, fontSize, color }: ClockTextProps) {
  const size = sharedStyle({ fontSize: fontSize * useSectionFontScale(), color });
  return <div {...elementStyle([styles.clock, size])}>{time}</div>;
}

const styles = StyleSheet.create({ clock: { fontFamily: 'System', whiteSpace: 'nowrap' } as TextStyle });
