/*
 * Draws a cropped piece of a photo as a button, with a pin whose numbered head stands off from the
 * point. The size given from outside loses its border first; canvasView then decides which part of
 * the picture fills the rest, and placeInView finds the tip in it. The picture, the SVG marks and
 * the number share those coordinates and are stacked in that order. When the loaded picture
 * reports its ratio, the state changes and all of it is worked out anew.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Circle, Path, Rect, Svg } from 'react-native-svg';
import type { PhotoPoint } from '@/core/formats/photo-point';
import { t } from '@/core/i18n/language';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { SectionText } from '@/ui/kit/text/section-text';
import { usePhotoPointLook } from '../look/appearance';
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

/** A small piece of the photo around a point, with its number. */
export function PhotoPointThumbnail(props: PhotoPointThumbnailProps) {
  const { photo, point, number, width, height, disabled, onPress } = props;
  const { pin, thumbnail: look, titleFont } = usePhotoPointLook();
  const { border, radius, spot } = look;
  // Starts from the ratio known at mounting and gives way to what the picture reports. A later
  // change of photo.ratio alone doesn't reach this state.
  const [ratio, setRatio] = useState(photo.ratio);
  // React Native counts the border into the width, so it comes off twice: 100 wide with a border
  // of 2 leaves 96 to draw in.
  const inner = { width: width - 2 * border, height: height - 2 * border };
  const aspect = inner.width / inner.height;
  // While no ratio is known, the photo is taken to have the shape of the frame, so there is
  // something to place the pin in from the first render.
  const view = canvasView({
    width: inner.width,
    maxHeight: inner.height,
    ratio: ratio ?? aspect,
    aspect,
    focus: point,
  });
  const tip = placeInView(point, view);
  // Keeps the head's edge 3 away from the sides: with a side of 90 and radius 10, a centre at 85
  // moves to 77. Where a side is too short for both limits, the lower one wins.
  const inside = (at: number, side: number) => Math.max(radius + 3, Math.min(at, side - radius - 3));
  // The head goes above the tip unless it has too little room there. With radius 10, a tip at y 20
  // is under 31 and gets its head below, at 47; a tip at 40 gets it above, at 14.5.
  const head = {
    x: inside(tip.x + look.lean, inner.width),
    y: inside(tip.y + (tip.y < 3.1 * radius ? 2.7 : -2.55) * radius, inner.height),
  };
  return (
    <PhotoPointButton
      label={`${t('На весь экран')} · ${t('Точка №{0} на фото', [number])}`}
      disabled={disabled}
      onPress={onPress}
      style={[styles.frame, { width, height, borderWidth: border, borderColor: look.borderColour }]}
    >
      <View style={[styles.picture, view.picture, { left: -view.left, top: -view.top }]}>
        <LocalPicture uri={photo.url} onRatio={setRatio} onFailure={photo.onError} />
      </View>
      <Svg aria-hidden width={inner.width} height={inner.height} style={styles.marks}>
        {pin.body === 'wedge' ? (
          <Path d={`M${tip.x} ${tip.y}L${head.x - 6} ${head.y}H${head.x + 6}Z`} fill={pin.colour} stroke={look.line} />
        ) : (
          <Path d={`M${tip.x} ${tip.y}L${head.x} ${head.y}`} stroke={pin.colour} strokeWidth={2.5} />
        )}
        {spot.frame && (
          <Rect
            x={tip.x - spot.frame.width / 2}
            y={tip.y - spot.frame.height / 2}
            {...spot.frame}
            fill="none"
            stroke={pin.colour}
            strokeWidth={2}
          />
        )}
        {spot.ring && <Circle cx={tip.x} cy={tip.y} r={spot.ring} fill="none" stroke={pin.colour} strokeWidth={2} />}
        {spot.dot && <Circle cx={tip.x} cy={tip.y} r={spot.dot} fill={pin.colour} />}
        <Circle cx={head.x} cy={head.y} r={radius} fill={pin.fill} stroke={look.line} strokeWidth={1.6} />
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
            color: pin.ink,
            fontFamily: titleFont,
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
