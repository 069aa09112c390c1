import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useChallengeLook, usePlace, useUnits } from './challenge-look';
import { ChallengeSurface } from './surface';

type PhotoFrameProps = {
  /** In units of the page; without it the photo is as large as the page has it. */
  size?: readonly [width: number, height: number];
  children?: ReactNode;
};

/** A box this wide in pixels has an edge as wide as it is drawn. */
const WHOLE_EDGE = 225;

/** A photo or video as the look frames it. */
export function PhotoFrame({ size, children }: PhotoFrameProps) {
  const { photo = [167, 98] } = usePlace();
  const { relay } = useChallengeLook();
  const unit = useUnits();
  const [width, height] = (size ?? photo).map(unit) as [number, number];
  return (
    <View style={[styles.frame, { width, height, borderRadius: unit(relay.hasRoad ? 10 : 7) }]}>
      <View style={styles.photo}>{children}</View>
      <ChallengeSurface kind="photo-edge" scale={(Math.min(1, width / WHOLE_EDGE) * unit(1)) / 2} />
    </View>
  );
}

const styles = StyleSheet.create({
  frame: { alignSelf: 'center', maxWidth: '100%', overflow: 'hidden' },
  // It never shows beside its edge, wherever between two pixels that ends.
  photo: { position: 'absolute', top: 1, left: 1, right: 1, bottom: 1 },
});
