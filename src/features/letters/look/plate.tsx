import { useState } from 'react';
import { Image, type ImageSourcePropType, StyleSheet, View } from 'react-native';
import { tiled } from '@/platform/tiles';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { memo } from '@/ui/theme/look';

type PlateProps = { source: ImageSourcePropType; mode?: 'stretch' | 'cover' | 'repeat'; opacity?: number };

const RETRY_MS = 5000;

/** A picture behind all that its parent shows: neither touched nor read out. */
export const Plate = memo(function Plate({ source, mode = 'stretch', opacity = 1 }: PlateProps) {
  const [failures, setFailures] = useState(0);
  return (
    <View {...covered} style={[StyleSheet.absoluteFill, coveredStyle, { opacity }]}>
      <Image
        // A browser that has lost the server fetches it again only for a new one.
        key={failures}
        source={source}
        resizeMode={mode}
        fadeDuration={0}
        onError={() => setTimeout(setFailures, RETRY_MS, failures + 1)}
        style={mode === 'repeat' ? tiled : styles.whole}
      />
    </View>
  );
});

const styles = StyleSheet.create({ whole: { width: '100%', height: '100%' } });
