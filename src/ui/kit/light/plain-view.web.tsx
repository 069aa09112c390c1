import type { Ref } from 'react';
import type { View } from 'react-native';
import { viewStyle } from './element-style.web';
import type { PlainViewProps } from './plain-view';

/** An element of the browser's own: what a view has for touches and measuring takes longer to make than what it shows. */
export function PlainView({ ref, style, ...rest }: PlainViewProps) {
  // In a browser a view is its element.
  return <div {...rest} {...viewStyle(style)} ref={ref as Ref<View & HTMLDivElement>} />;
}
