import { View, type ViewProps } from 'react-native';

/** A view that only takes touches. For rows, of which many are drawn quickly. */
export const PlainTouch: React.ComponentType<ViewProps> = View;
