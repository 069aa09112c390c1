/*
 * Shows the install guide as a gallery entry, inside a View whose gap goes through uiSize.
 */
import { View } from 'react-native';
import { InstallGuide } from '@/features/help/install-guide';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { GalleryEntry } from '../entries';

export const entry: GalleryEntry = {
  title: 'Icon on the home screen',
  draw: () => (
    <View style={{ gap: uiSize(20) }}>
      <InstallGuide />
    </View>
  ),
};
