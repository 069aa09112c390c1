/*
 * Draws a wrapping gallery of icons, each at size 20 and 40 with its name beneath, and ends with a
 * filled star and a filled heart. The tiles come from the keys of iconPaths, so an icon added to
 * that table appears here without an edit.
 */
import { View } from 'react-native';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { iconPaths } from '@/ui/kit/icons/icon-paths';
import { AppText } from '@/ui/kit/text/app-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import type { GalleryEntry } from '../entries';

export const entry: GalleryEntry = {
  title: 'Icons',
  // Object.keys is typed as string[], so the cast is what lets each name reach Icon.
  draw: () => (
    <View style={{ flexDirection: 'row', flexWrap: 'wrap', rowGap: uiSize(14) }}>
      {(Object.keys(iconPaths) as IconName[]).map(name => (
        <View key={name} style={{ width: uiSize(92), alignItems: 'center', gap: uiSize(6) }}>
          <View style={{ flexDirection: 'row', alignItems: 'center', gap: uiSize(8) }}>
            <Icon name={name} size={20} color={colors.ink} />
            <Icon name={name} size={40} color={colors.ink} />
          </View>
          <AppText style={{ color: colors.muted, fontSize: uiSize(11) }}>{name}</AppText>
        </View>
      ))}
      <Icon name="star" filled color={colors.blue} />
      <Icon name="heart" filled color={colors.red} />
    </View>
  ),
};
