/*
 * Lays an image over the whole area of its parent, and takes its size from there. As it is
 * memoized, a steady `source` spares it the parent's renders.
 */
import { memo } from 'react';
import { Image, type ImageSourcePropType, StyleSheet, View } from 'react-native';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';

type PlateProps = { source: ImageSourcePropType; mode?: 'stretch' | 'cover' | 'repeat'; opacity?: number };

/** A picture behind all that its parent shows: neither touched nor read out. */
export const Plate = memo(function Plate({ source, mode = 'stretch', opacity = 1 }: PlateProps) {
  return (
    <View {...covered} style={[StyleSheet.absoluteFill, coveredStyle, { opacity }]}>
      <Image source={source} resizeMode={mode} fadeDuration={0} style={styles.whole} />
    </View>
  );
});

/**
 * Fills the wrapper; `resizeMode` decides how the picture fits.
 */
const styles = StyleSheet.create({ whole: { width: '100%', height: '100%' } });
