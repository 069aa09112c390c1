/*
 * Draws a time as ordinary section text in the size and colour it is given.
 */
import { SectionText } from '@/ui/kit/text/section-text';
import { sharedStyle } from '@/ui/theme/shared-style';

export type ClockTextProps = { time: string; fontSize: number; color: string };

export function ClockText({ time, fontSize, color }: ClockTextProps) {
  return <SectionText style={sharedStyle({ fontSize, color })}>{time}</SectionText>;
}
