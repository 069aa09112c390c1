import { Image, StyleSheet } from 'react-native';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { photoLabel } from './avatar-picture';

/** Fills its container with a person's photo, uncut, or stands in its middle as the first letters of their name. */
export function WholePhoto({ name, photo, color }: { name: string; photo: string | undefined; color: string }) {
  if (!photo) {
    return (
      <SectionText style={[styles.initials, { color }]}>
        {[...name.trim()].slice(0, 2).join('').toUpperCase()}
      </SectionText>
    );
  }
  return (
    <Image
      source={{ uri: photo }}
      accessibilityLabel={photoLabel(name)}
      resizeMode="contain"
      style={StyleSheet.absoluteFill}
    />
  );
}

const styles = StyleSheet.create({ initials: { fontSize: uiSize(80) } });
