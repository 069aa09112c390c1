import type { ComponentType, Ref } from 'react';
import { View, type ViewProps } from 'react-native';

export type PlainViewProps = Pick<ViewProps, 'style' | 'aria-hidden' | 'children'> & { ref?: Ref<View> };

/** A view that does nothing but stand there. For rows, of which many are drawn quickly. */
export const PlainView: ComponentType<PlainViewProps> = View;
