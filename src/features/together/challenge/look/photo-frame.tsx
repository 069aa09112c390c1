import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useUnits } from './challenge-look';
import { ChallengeSurface } from './surface';

type PhotoFrameProps = {
  /** In units of the page. */
  width: number;
  height: number;
  children?: ReactNode;
};

/** A photo or video as the look frames it. */
export function PhotoFrame({ width, height, children }: PhotoFrameProps) {
  const unit = useUnits();
  return (
    <View style={[styles.frame, { width: unit(width), height: unit(height), borderRadius: unit(5) }]}>
      {children}
      {width > 60 && <ChallengeSurface kind="photo-edge" />}
    </View>
  );
}

const styles = StyleSheet.create({ frame: { alignSelf: 'center', maxWidth: '100%', overflow: 'hidden' } });
