import { type ComponentProps, useLayoutEffect, useRef } from 'react';
import { StyleSheet, Text } from 'react-native';

const STEP = 0.03;
/** Letters may reach a pixel out of their line. */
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

function fits(element: HTMLElement): boolean {
  const { scrollWidth, clientWidth, scrollHeight, clientHeight } = element;
  if (scrollWidth > clientWidth || scrollHeight > clientHeight + ROUNDING) return false;
  // These are whole numbers: a part of a pixel too much is cut off as well.
  const text = document.createRange();
  text.selectNodeContents(element);
  return text.getBoundingClientRect().width <= element.getBoundingClientRect().width;
}
