import { View } from 'react-native';
import { BrandText } from '@/ui/kit/brand/wordmark';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { GalleryEntry } from '../entries';

export const entry: GalleryEntry = {
  title: 'Wordmark',
  draw: () => (
    <View style={{ alignItems: 'flex-start', gap: uiSize(12) }}>
      {[72, 36, 20].map(size => (
        <View key={size} style={{ flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(20) }}>
          <BrandText size={size} />
          <BrandText size={size} locale="ru" interactive={false} />
        </View>
      ))}
    </View>
  ),
};
