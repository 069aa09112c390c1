import { Image, StyleSheet, View } from 'react-native';
import { Path, Rect, Svg } from 'react-native-svg';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { isPaperLook, photoPointArt, usePhotoPointStyle } from './appearance';

/** All looks have these: the pictures of their things, as stretched over whatever is made of them. */
type PhotoPointMaterial = 'header' | 'paper' | 'accent' | 'detail';

export function PhotoPointTexture({ kind, opacity = 1 }: { kind: PhotoPointMaterial; opacity?: number }) {
  const { id } = usePhotoPointStyle();
  return <StretchedArt name={`${id}-${kind}`} opacity={opacity} />;
}

/** Lies behind what its container has. */
export function StretchedArt({ name, opacity = 1 }: { name: string; opacity?: number }) {
  return (
    // A phone would leave out what its container has as padding.
    <View aria-hidden style={[StyleSheet.absoluteFill, styles.backdrop, { opacity }]}>
      <Image source={photoPointArt(name)} resizeMode="stretch" fadeDuration={0} style={styles.whole} />
    </View>
  );
}

/** The width of the binding that the notebook among the looks has. What stands on its first pages keeps off that. */
export const BINDING = uiSize(20);

/** Lies behind a whole page. `isMat`: where the workshop shows its table, and the notebook its binding. */
export function PhotoPointBackdrop({ isMat }: { isMat: boolean }) {
  const { id } = usePhotoPointStyle();
  return (
    <View aria-hidden style={[StyleSheet.absoluteFill, styles.backdrop]}>
      {id === 'workshop' && isMat ? (
        <>
          <CuttingMat />
          <Image source={photoPointArt('workshop-ruler')} style={styles.ruler} />
        </>
      ) : (
        <PhotoPointTexture kind="paper" opacity={id === 'lightbox' ? 0.27 : 1} />
      )}
      {id === 'field' && isMat && (
        <View style={styles.binding}>
          <PhotoPointTexture kind="detail" />
        </View>
      )}
      {id === 'tracing' && (
        <Image source={photoPointArt('tracing-folder')} resizeMode="stretch" style={styles.folder} />
      )}
    </View>
  );
}

type PhotoPointStationeryProps = { hasGrass?: boolean; hasSprig?: boolean };

/** The sheet that the pages of two looks are written on. On that of the field something grows: `hasGrass`, `hasSprig`. */
export function PhotoPointStationery({ hasGrass = false, hasSprig = false }: PhotoPointStationeryProps) {
  const { id } = usePhotoPointStyle();
  if (!isPaperLook(id)) return null;
  return (
    <View aria-hidden style={[StyleSheet.absoluteFill, styles.backdrop]}>
      <StretchedArt name={`${id}-stationery`} />
      {hasGrass && id === 'field' && (
        <Image source={photoPointArt('field-page-grass')} resizeMode="contain" style={styles.grass} />
      )}
      {hasSprig && id === 'field' && <Image source={photoPointArt('field-lobby-sprig')} style={styles.sprig} />}
    </View>
  );
}

const lines = Array.from({ length: 34 }, (_, place) => 22 * place - 154);
const grid = lines.map(at => `M${at} -140V810M-120 ${at}H580`).join('');

function CuttingMat() {
  return (
    <Svg width="100%" height="100%" viewBox="0 0 400 640" preserveAspectRatio="xMidYMin slice">
      <Rect x={-400} width={1200} height={1600} fill="#926037" />
      <Path d="M-125 92L344 -52L518 537L36 688Z" fill="#243e54" />
      <Path d={grid} transform="rotate(-14 178 100)" stroke="#c7a578" strokeWidth={1} opacity={0.5} />
    </Svg>
  );
}

const styles = StyleSheet.create({
  whole: { width: '100%', height: '100%' },
  binding: { position: 'absolute', top: 0, bottom: 0, left: 0, width: BINDING },
  backdrop: { overflow: 'hidden', pointerEvents: 'none' },
  ruler: { position: 'absolute', top: 0, right: 0, width: uiSize(80), height: uiSize(55) },
  grass: { position: 'absolute', right: '5%', bottom: '3%', width: uiSize(137), height: uiSize(154) },
  sprig: { position: 'absolute', top: 0, right: 0, width: uiSize(53), height: uiSize(153), opacity: 0.91 },
  folder: { position: 'absolute', top: 0, left: 0, width: '100%', height: uiSize(232) },
});
