import { Image, StyleSheet } from 'react-native';

export type FillingPictureProps = {
  /** A picture delivered with the app is known by its number, which in a browser turns into its address. */
  uri: string | number;
  /** Read out. */
  label?: string | undefined;
  resizeMode?: 'cover' | 'contain';
  /** It is drawn. */
  onLoad?: (() => void) | undefined;
  onError?: (() => void) | undefined;
};

/** A picture as large as what it stands in. */
export function FillingPicture({ uri, label, resizeMode = 'cover', ...events }: FillingPictureProps) {
  return (
    <Image
      source={typeof uri === 'number' ? uri : { uri }}
      accessibilityLabel={label}
      resizeMode={resizeMode}
      fadeDuration={0}
      {...events}
      style={StyleSheet.absoluteFill}
    />
  );
}
