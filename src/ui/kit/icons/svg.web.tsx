/*
 * Draws SVG with the browser's own elements, turning the label and the style into what those
 * understand.
 */
import type { ReactNode } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { elementStyle } from '../light/element-style.web';

type SvgProps = {
  width: number | string;
  height: number | string;
  viewBox: string;
  preserveAspectRatio?: string;
  role?: 'img';
  accessibilityLabel?: string;
  'aria-hidden'?: boolean;
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
};

/** The browser's own elements draw the same, and are made much more quickly. */
export function Svg({ accessibilityLabel, style, ...rest }: SvgProps) {
  return <svg aria-label={accessibilityLabel} {...rest} {...elementStyle(style)} />;
}

/**
 * A string in place of a component makes React create that element and pass the properties on
 * unchanged.
 */
export const Path = 'path';
export const Circle = 'circle';
export const G = 'g';
