import type { Ref } from 'react';
import { StyleSheet, type View, type ViewStyle } from 'react-native';
import { elementStyle } from './element-style.web';
import type { PlainViewProps } from './plain-view';

/** An element of the browser's own: what a view has for touches and measuring takes longer to make than what it shows. */
export function PlainView({ ref, style, ...rest }: PlainViewProps) {
  // In a browser a view is its element.
  return <div {...rest} {...elementStyle([base.view$raw, style])} ref={ref as Ref<View & HTMLDivElement>} />;
}

// What every view begins with. The ending of its name makes it one class, and not one for each line.
const base = StyleSheet.create({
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
});
