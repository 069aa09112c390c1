import { Image, type ImageSourcePropType } from 'react-native';

export type StillPictureProps = { source: ImageSourcePropType; width: number; height: number; testID?: string };

/** A picture of the app in a row of a list, whole in its place. */
export function StillPicture({ source, width, height, testID }: StillPictureProps) {
  return <Image testID={testID} source={source} resizeMode="contain" fadeDuration={0} style={{ width, height }} />;
}
