import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Circle, Path, Rect, Svg } from 'react-native-svg';
import type { PhotoPoint } from '@/core/formats/photo-point';
import { t } from '@/core/i18n/language';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { SectionText } from '@/ui/kit/text/section-text';
import { type PhotoPointTheme, photoPointSerif, usePhotoPointStyle } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { canvasView, placeInView } from './canvas-view';
import type { LoadedPhoto } from './message-photo';

type PhotoPointThumbnailProps = {
  photo: LoadedPhoto;
  point: PhotoPoint;
  number: number;
  width: number;
  height: number;
  disabled: boolean;
  onPress: () => void;
};

const borders: { [theme in PhotoPointTheme]: number } = { field: 7, lightbox: 2, tracing: 1, workshop: 1 };
const radii: { [theme in PhotoPointTheme]: number } = { field: 12, lightbox: 18, tracing: 13, workshop: 13 };
const leans: { [theme in PhotoPointTheme]: number } = { field: 4, lightbox: 0, tracing: 15, workshop: 0 };

/** A small piece of the photo around a point, with its number. */
export function PhotoPointThumbnail(props: PhotoPointThumbnailProps) {
  const { photo, point, number, width, height, disabled, onPress } = props;
  const { id, pin, pinInk, paper, line } = usePhotoPointStyle();
  const [ratio, setRatio] = useState(photo.ratio);
  const border = borders[id];
  const inner = { width: width - 2 * border, height: height - 2 * border };
  const aspect = inner.width / inner.height;
  const view = canvasView({
    width: inner.width,
    maxHeight: inner.height,
    ratio: ratio ?? aspect,
    aspect,
    focus: point,
  });
  const tip = placeInView(point, view);
  const radius = radii[id];
  const inside = (at: number, side: number) => Math.max(radius + 3, Math.min(at, side - radius - 3));
  const head = {
    x: inside(tip.x + leans[id], inner.width),
    y: inside(tip.y + (tip.y < 3.1 * radius ? 2.7 : -2.55) * radius, inner.height),
  };
  const fill = id === 'lightbox' ? '#113135' : id === 'tracing' ? '#ffffff' : pin;
  return (
    <PhotoPointButton
      label={`${t('На весь экран')} · ${t('Точка №{0} на фото', [number])}`}
      disabled={disabled}
      onPress={onPress}
      style={[styles.frame, { width, height, borderWidth: border, borderColor: id === 'field' ? paper : line }]}
    >
      <View style={[styles.picture, view.picture, { left: -view.left, top: -view.top }]}>
        <LocalPicture uri={photo.url} onRatio={setRatio} onFailure={photo.onError} />
      </View>
      <Svg aria-hidden width={inner.width} height={inner.height} style={styles.marks}>
        {id === 'workshop' ? (
          <Path d={`M${tip.x} ${tip.y}L${head.x - 6} ${head.y}H${head.x + 6}Z`} fill={pin} stroke="#fff6e8" />
        ) : (
          <Path d={`M${tip.x} ${tip.y}L${head.x} ${head.y}`} stroke={pin} strokeWidth={2.5} />
        )}
        {id === 'lightbox' && (
          <Rect x={tip.x - 12} y={tip.y - 8} width={24} height={16} fill="none" stroke={pin} strokeWidth={2} />
        )}
        {id === 'tracing' && <Circle cx={tip.x} cy={tip.y} r={12} fill="none" stroke={pin} strokeWidth={2} />}
        {id === 'field' && <Circle cx={tip.x} cy={tip.y} r={3.5} fill={pin} />}
        <Circle
          cx={head.x}
          cy={head.y}
          r={radius}
          fill={fill}
          stroke={id === 'tracing' ? pin : '#fff6e8'}
          strokeWidth={1.6}
        />
      </Svg>
      <SectionText
        matchIos
        style={[
          styles.number,
          {
            left: head.x - radius,
            top: head.y - radius,
            width: 2 * radius,
            fontSize: 1.28 * radius,
            lineHeight: 2 * radius,
            color: pinInk,
            fontFamily: photoPointSerif(id),
          },
        ]}
      >
        {number}
      </SectionText>
    </PhotoPointButton>
  );
}

const styles = StyleSheet.create({
  frame: { borderRadius: 6, overflow: 'hidden' },
  picture: { position: 'absolute' },
  marks: { position: 'absolute', top: 0, left: 0 },
  number: { position: 'absolute', fontWeight: '700', textAlign: 'center' },
});
