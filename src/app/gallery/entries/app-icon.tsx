/*
 * Shows the app icon at four falling sizes along one bottom edge, the corners rounded to a quarter
 * of the size: 36 at 144.
 */
import { Image, View } from 'react-native';
import type { GalleryEntry } from '../entries';

const icon = require('../../../../assets/app-icon/icon.png');

export const entry: GalleryEntry = {
  title: 'App icon',
  draw: () => (
    <View style={{ flexDirection: 'row', alignItems: 'flex-end', gap: 16 }}>
      {[144, 72, 48, 24].map(size => (
        <Image key={size} source={icon} style={{ width: size, height: size, borderRadius: size / 4 }} />
      ))}
    </View>
  ),
};
