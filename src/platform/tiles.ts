import { type ImageStyle, PixelRatio } from 'react-native';

const scale = PixelRatio.get();
const side = `${100 / scale}%` as const;

/**
 * For a picture that is repeated all over its parent. A phone draws the copies in the dots of its screen, which are so many
 * that nothing would be seen of them.
 */
export const tiled: ImageStyle = { width: side, height: side, transform: [{ scale }], transformOrigin: 'top left' };
