import { Image, type ImageStyle, StyleSheet, View } from 'react-native';
import { artwork } from '@/platform/artwork';

/** A picture that the looks have: `photoPointArt('field-paper')`. */
export const photoPointArt = (name: string) => artwork(`photo-point-reference/${name}`);

/** Lies behind what its container has, and takes its shape. */
export function StretchedArt({ name, opacity = 1 }: { name: string; opacity?: number }) {
  return (
    // A phone would leave out what its container has as padding.
    <View aria-hidden style={[StyleSheet.absoluteFill, styles.backdrop, { opacity }]}>
      <Image source={photoPointArt(name)} resizeMode="stretch" fadeDuration={0} style={styles.whole} />
    </View>
  );
}

type PlacedArtProps = { name: string; fit?: 'stretch' | 'contain' | 'cover'; style: ImageStyle };

/** A thing that lies in one place of its container. */
export function PlacedArt({ name, fit = 'cover', style }: PlacedArtProps) {
  return <Image aria-hidden source={photoPointArt(name)} resizeMode={fit} style={[styles.placed, style]} />;
}

const styles = StyleSheet.create({
  whole: { width: '100%', height: '100%' },
  backdrop: { overflow: 'hidden', pointerEvents: 'none' },
  placed: { position: 'absolute' },
});
