import { Image, type ImageSourcePropType, StyleSheet, View } from 'react-native';

export type Place = { left: number; top: number; width: number; height: number };

export type ClippedPictureProps = {
  source: ImageSourcePropType;
  /** What is seen of it. */
  window: Place;
  /** Where all of it lies, from the window's corner. It takes this shape. */
  picture: Place;
};

export function ClippedPicture({ source, window, picture }: ClippedPictureProps) {
  return (
    <View style={[styles.window, window]}>
      <Image source={source} resizeMode="stretch" fadeDuration={0} style={[styles.picture, picture]} />
    </View>
  );
}

const styles = StyleSheet.create({
  window: { position: 'absolute', overflow: 'hidden' },
  picture: { position: 'absolute' },
});
