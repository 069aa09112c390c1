import { type ComponentProps, useLayoutEffect, useRef } from 'react';
import { StyleSheet, Text } from 'react-native';

const STEP = 0.03;
/** Browsers round the sizes of what they measure. */
const ROUNDING = 1;

/** Browsers know no text that shrinks to fit. */
export function FittingText({
  adjustsFontSizeToFit: _,
  minimumFontScale = 0.1,
  onLayout,
  ...rest
}: ComponentProps<typeof Text>) {
  const text = useRef<Text>(null);
  const size = StyleSheet.flatten(rest.style)?.fontSize ?? 14;
  const shrink = () => {
    const element = text.current as unknown as HTMLElement | null;
    if (!element) return;
    for (let scale = 1; ; scale -= STEP) {
      element.style.fontSize = `${size * Math.max(scale, minimumFontScale)}px`;
      if (scale <= minimumFontScale || fits(element)) return;
    }
  };
  useLayoutEffect(shrink);
  return (
    <Text
      {...rest}
      ref={text}
      onLayout={event => {
        shrink();
        onLayout?.(event);
      }}
    />
  );
}

const fits = ({ scrollWidth, clientWidth, scrollHeight, clientHeight }: HTMLElement) =>
  scrollWidth <= clientWidth && scrollHeight <= clientHeight + ROUNDING;
