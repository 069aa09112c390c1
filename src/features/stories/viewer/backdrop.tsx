import { Image, StyleSheet, View } from 'react-native';

/** Behind a status, and in its place until it is there: its small picture as a glow of colours. */
export function StoryBackdrop({ preview }: { preview: string | undefined }) {
  if (!preview) return null;
  return (
    <View style={styles.backdrop}>
      <Image source={{ uri: preview }} resizeMode="cover" blurRadius={12} fadeDuration={0} style={styles.glow} />
    </View>
  );
}

const styles = StyleSheet.create({
  backdrop: { ...StyleSheet.absoluteFill, overflow: 'hidden', opacity: 0.7, pointerEvents: 'none' },
  // Its blurred edges lie outside.
  glow: { position: 'absolute', inset: -24 },
});
