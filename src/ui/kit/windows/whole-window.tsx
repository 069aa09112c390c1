import type { ReactNode } from 'react';
import { View } from 'react-native';
import { useInsets } from '@/platform/window-frame';
import { colors } from '../../theme/themed-styles';
import { g } from '../pages/page-styles';

/** Fills a window of its own, clear of cameras and bars. */
export function WholeWindow({ children }: { children?: ReactNode }) {
  const { top, right, bottom, left } = useInsets();
  const edges = { paddingTop: top, paddingRight: right, paddingBottom: bottom, paddingLeft: left };
  return <View style={[g.flex, edges, { backgroundColor: colors.background }]}>{children}</View>;
}
