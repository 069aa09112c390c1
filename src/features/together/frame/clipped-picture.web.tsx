import type { ClippedPictureProps } from './clipped-picture';

/** One element of the browser's own: a frame has nine of them, and the package's own images all measure themselves. */
export function ClippedPicture({ source, window, picture }: ClippedPictureProps) {
  return (
    <div
      style={{
        ...window,
        position: 'absolute',
        // A picture delivered with the app turns into its address.
        backgroundImage: `url("${source}")`,
        backgroundPosition: `${picture.left}px ${picture.top}px`,
        backgroundSize: `${picture.width}px ${picture.height}px`,
        backgroundRepeat: 'no-repeat',
      }}
    />
  );
}
