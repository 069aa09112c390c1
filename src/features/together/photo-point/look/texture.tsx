import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { usePhotoPointLook } from './appearance';
import { StretchedArt } from './art';

/** All looks have these: the pictures of their things, as stretched over whatever is made of them. */
type PhotoPointMaterial = 'header' | 'paper' | 'accent';

export function PhotoPointTexture({ kind, opacity = 1 }: { kind: PhotoPointMaterial; opacity?: number }) {
  const { id } = usePhotoPointLook();
  return <StretchedArt name={`${id}-${kind}`} opacity={opacity} />;
}

/** Lies behind a whole page. */
export function PhotoPointBackdrop({ children }: { children: ReactNode }) {
  return (
    <View aria-hidden style={[StyleSheet.absoluteFill, styles.backdrop]}>
      {children}
    </View>
  );
}

/** The sheet that pages are written on, in some looks. */
export function PhotoPointStationery({ children }: { children?: ReactNode }) {
  const { id, sheet } = usePhotoPointLook();
  if (!sheet) return null;
  return (
    <PhotoPointBackdrop>
      <StretchedArt name={`${id}-stationery`} />
      {children}
    </PhotoPointBackdrop>
  );
}

const styles = StyleSheet.create({ backdrop: { overflow: 'hidden', pointerEvents: 'none' } });
