import { type ComponentProps, type ComponentPropsWithRef, createContext, type ReactNode, useContext } from 'react';
import { type StyleProp, StyleSheet, type TextStyle } from 'react-native';
import { memo } from '../../theme/look';
import { sharedStyle } from '../../theme/shared-style';
import { isPlainText, PlainText } from '../light/plain-text';
import { AppText } from './app-text';
import { AppTextInput } from './app-text-input';
import { FittingText } from './fitting-text';
import { uiSize } from './ui-scale';

const BASE_SIZE = 14;
const SECTION_SCALE = 1.06;

const FontScale = createContext(1);
const InsideText = createContext(false);

/** Enlarges the type of everything inside; sections in sections never make it smaller. */
export function SectionTypography(props: { enabled: boolean; scale?: number; children?: ReactNode }) {
  const outer = useContext(FontScale);
  const scale = props.enabled ? Math.max(outer, props.scale ?? SECTION_SCALE) : outer;
  return <FontScale.Provider value={scale}>{props.children}</FontScale.Provider>;
}

/** For lengths that grow with a section's text, such as the height of a field. */
export function useSectionFontScale(): number {
  return useContext(FontScale);
}

/** `matchIos` pins a text to the size it was designed with: neither a section nor the system's font setting enlarges it. */
export const SectionText = memo(function SectionText({
  style,
  matchIos = false,
  ...rest
}: ComponentProps<typeof AppText> & { matchIos?: boolean }) {
  const scale = useSectionFontScale();
  const isNested = useContext(InsideText);
  const pinned = matchIos ? { allowFontScaling: false } : undefined;
  const shown = sectionStyle(style, scale, matchIos, isNested);
  if (!isNested && isPlainText(rest)) return <PlainText {...rest} style={shown} />;
  const Text = rest.adjustsFontSizeToFit ? FittingText : AppText;
  return (
    <InsideText.Provider value={true}>
      <Text {...rest} {...pinned} style={shown} />
    </InsideText.Provider>
  );
});

export function SectionTextInput({
  style,
  matchIos = false,
  ...rest
}: ComponentPropsWithRef<typeof AppTextInput> & { matchIos?: boolean }) {
  const scale = useSectionFontScale();
  const pinned = matchIos ? { allowFontScaling: false } : undefined;
  return <AppTextInput {...rest} {...pinned} style={sectionStyle(style, scale, matchIos, false)} />;
}

function sectionStyle(
  style: StyleProp<TextStyle>,
  scale: number,
  matchIos: boolean,
  isNested: boolean,
): StyleProp<TextStyle> {
  if (!matchIos && scale <= 1) return style;
  const { fontSize, lineHeight } = StyleSheet.flatten(style) ?? {};
  // A text inside a text takes over the size of the outer one, which is enlarged already.
  const size = typeof fontSize === 'number' ? fontSize : isNested ? undefined : uiSize(BASE_SIZE);
  if (matchIos) {
    return [{ includeFontPadding: false, fontFamily: 'sans-serif', ...(size && { fontSize: size }) }, style];
  }
  return [
    style,
    sharedStyle({
      ...(size !== undefined && { fontSize: size * scale }),
      ...(typeof lineHeight === 'number' && { lineHeight: lineHeight * scale }),
    }),
  ];
}
