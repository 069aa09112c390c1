import type { CSSProperties } from 'react';
import { type StyleProp, StyleSheet, type TextStyle, type ViewStyle } from 'react-native';

type Resolve = (style: StyleProp<ViewStyle | TextStyle>) => [className: string, style?: CSSProperties | null];

/** What an element of the browser's own needs for a style. There the style sheet itself can be called. */
export function elementStyle(style: StyleProp<ViewStyle | TextStyle>) {
  const [className, inline] = (StyleSheet as unknown as Resolve)(style);
  return { className, style: inline ?? undefined };
}

/** The same for an element that stands in for a view. */
export function viewStyle(style: StyleProp<ViewStyle>) {
  return elementStyle([baseOfViews, style]);
}

/** What every view begins with. The ending of its name makes it one class, and not one for each line. */
export const baseOfViews = StyleSheet.create({
  view$raw: {
    alignContent: 'flex-start',
    alignItems: 'stretch',
    backgroundColor: 'transparent',
    border: '0 solid black',
    boxSizing: 'border-box',
    display: 'flex',
    flexBasis: 'auto',
    flexDirection: 'column',
    flexShrink: 0,
    listStyle: 'none',
    margin: 0,
    minHeight: 0,
    minWidth: 0,
    padding: 0,
    position: 'relative',
    textDecoration: 'none',
    zIndex: 0,
  } as ViewStyle,
}).view$raw;
