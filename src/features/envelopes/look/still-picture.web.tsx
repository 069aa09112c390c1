import type { ImageURISource } from 'react-native';
import type { StillPictureProps } from './still-picture';

/** The browser's own element: there are many in a list that is flung, and an `Image` measures and loads for itself. */
export function StillPicture({ source, width, height, testID }: StillPictureProps) {
  return (
    <img
      data-testid={testID}
      src={(source as ImageURISource).uri}
      alt=""
      draggable={false}
      style={{ width, height, flexShrink: 0, objectFit: 'contain' }}
    />
  );
}
