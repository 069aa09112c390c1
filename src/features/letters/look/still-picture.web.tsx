import type { ImageURISource } from 'react-native';
import type { StillPictureProps } from './still-picture';

const RETRY_MS = 5000;

/** The browser's own element: there are many in a list that is flung, and an `Image` measures and loads for itself. */
export function StillPicture({ source, width, height, testID }: StillPictureProps) {
  const { uri } = source as ImageURISource;
  return (
    <img
      data-testid={testID}
      src={uri}
      alt=""
      draggable={false}
      onLoad={({ currentTarget: { style } }) => {
        style.visibility = 'visible';
      }}
      // Without the server the browser draws a frame around nothing, for good.
      onError={({ currentTarget: picture }) => {
        picture.style.visibility = 'hidden';
        setTimeout(() => {
          if (picture.isConnected) picture.src = uri!;
        }, RETRY_MS);
      }}
      style={{ width, height, flexShrink: 0, objectFit: 'contain' }}
    />
  );
}
