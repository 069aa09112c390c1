import { Image, StyleSheet } from 'react-native';
import { LocalPicture } from '../resource/local-picture';

type StillPictureProps = { uri: string; onFailure?: () => void };

/** A small picture, whole, in the middle of its container: a file of the app's, or one that came within a message. */
export function StillPicture({ uri, onFailure }: StillPictureProps) {
  if (!uri.startsWith('data:')) return <LocalPicture uri={uri} resizeMode="contain" onFailure={onFailure} />;
  return (
    <Image source={{ uri }} resizeMode="contain" fadeDuration={0} onError={onFailure} style={StyleSheet.absoluteFill} />
  );
}
