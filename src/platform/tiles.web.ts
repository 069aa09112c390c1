import type { ImageStyle } from 'react-native';

export const tiled: ImageStyle = { width: '100%', height: '100%' };
