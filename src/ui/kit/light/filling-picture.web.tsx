import { fetchOnceOnline } from '@/platform/missed-pictures.web';
import type { FillingPictureProps } from './filling-picture';

/** The package's own image loads it twice, and measures itself while the list around it moves. */
export function FillingPicture({ uri, label, resizeMode = 'cover', onLoad, onError }: FillingPictureProps) {
  const address = String(uri);
  return (
    <img
      // Another picture begins anew: the one before may be broken.
      key={address}
      src={address}
      alt=""
      role={label ? 'img' : undefined}
      aria-label={label}
      draggable={false}
      onLoad={({ currentTarget }) => {
        currentTarget.style.opacity = '';
        onLoad?.();
      }}
      onError={({ currentTarget }) => {
        // A browser draws a frame and a torn sheet in place of a broken picture.
        currentTarget.style.opacity = '0';
        onError?.();
        fetchOnceOnline(currentTarget, address, ({ isConnected }) => isConnected);
      }}
      style={{ ...filling, objectFit: resizeMode }}
    />
  );
}

const filling = { position: 'absolute', inset: 0, width: '100%', height: '100%' } as const;
