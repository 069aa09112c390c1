/*
 * Turns a joint style into pictures: page grounds, preview paper, seals and small marks. Pictures
 * with a fixed shape pass through `JointImage`, which gives them a height, and grounds go straight
 * to `Plate`, which fills its parent. Nothing here keeps state.
 */
import { Image, type ImageSourcePropType, StyleSheet, View } from 'react-native';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { type JointStyle, jointArt } from '../joint-designs';
import { Plate } from '../plate';

const { lamps, shores, lab, stage } = jointArt;

type JointImageProps = {
  source: ImageSourcePropType;
  /** Its width by its height. */
  ratio: number;
  mode?: 'stretch' | 'cover';
};

/** A picture as wide as its parent. */
export function JointImage({ source, ratio, mode = 'stretch' }: JointImageProps) {
  // `Plate` is laid over its parent and adds no height, so the ratio must make the box: a width of
  // 350 at 2.8 gives 125.
  return (
    <View {...covered} style={[coveredStyle, { width: '100%', aspectRatio: ratio }]}>
      <Plate source={source} mode={mode} />
    </View>
  );
}

/** Behind a whole page. The `list` is that of letters that wait to be opened. */
export function JointBackdrop({ styleId, list }: { styleId: JointStyle; list: boolean }) {
  // Silk belongs to one style and to its waiting list alone. It decides three things together: the
  // picture, filling the page in place of tiling, and the strip at the foot.
  const silk = styleId === 'j3' && list;
  const material = { j1: lamps.paper, j2: shores.paper, j3: silk ? lab.silk : lab.paper, j4: stage.silk }[styleId];
  // The trims are pushed to the foot of the page by `backdrop`. The ground takes no part in that
  // layout, and comes first so that it stays behind them.
  return (
    <View {...covered} style={[StyleSheet.absoluteFill, coveredStyle, styles.backdrop]}>
      <Plate source={material} mode={silk ? 'cover' : 'repeat'} />
      {styleId === 'j2' && <JointImage source={shores.trim} ratio={2.8} />}
      {silk && <JointImage source={lab.strip} ratio={4.6} />}
      {styleId === 'j4' && !list && <JointImage source={stage.wings} ratio={4.6} />}
    </View>
  );
}

/**
 * Not the same as the page grounds: `j4` has its stock here and silk there, and `j3` keeps its
 * paper in every case.
 */
const papers = { j1: lamps.paper, j2: shores.paper, j3: lab.paper, j4: stage.stock };

export function JointPreviewPaper({ styleId }: { styleId: JointStyle }) {
  return <Plate source={papers[styleId]} mode="repeat" />;
}

/**
 * Only `j2` has a seal of its own; every other style gets the one from the stage.
 */
export function JointSeal({ styleId }: { styleId: JointStyle }) {
  return styleId === 'j2' ? (
    <JointImage source={shores.seal} ratio={3.19} />
  ) : (
    <JointImage source={stage.seal} ratio={2.48} />
  );
}

/** The perforation above and below a photo. */
export function JointFilmEdge() {
  return <Image source={lab.film} resizeMode="stretch" fadeDuration={0} style={styles.film} />;
}

/**
 * The words are in the picture, so the label is all that a screen reader can say.
 */
export function JointDarkroomWordmark() {
  return <Image source={lab.wordmark} accessible aria-label="Rivu" resizeMode="contain" style={styles.wordmark} />;
}

/** Stands for one of the two: this person, or the other one. */
export function JointLampPortrait({ peer = false }: { peer?: boolean }) {
  return <Image source={peer ? lamps.peer : lamps.own} fadeDuration={0} style={styles.portrait} />;
}

const styles = StyleSheet.create({
  backdrop: { justifyContent: 'flex-end' },
  film: { width: '100%', height: 10 },
  wordmark: { width: 83, height: 42 },
  portrait: { width: 48, height: 48, borderRadius: 24 },
});
