import { useState } from 'react';
import { type ImageSourcePropType, PixelRatio, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { memo } from '@/ui/theme/look';
import { useActivityLayout } from './activity-layout';
import { ClippedPicture } from './clipped-picture';

/** A framed picture. `left` to `bottom` are the widths of its edges, which are never stretched across. */
export type ActivityNineSliceArt = {
  source: ImageSourcePropType;
  width: number;
  height: number;
  left: number;
  top: number;
  right: number;
  bottom: number;
};

type ActivityNineSliceProps = { art: ActivityNineSliceArt; scale?: number; style?: StyleProp<ViewStyle> };

/** Draws `art` over the whole of the box around it, whatever the shape of that. */
export function ActivityNineSlice({ art, scale, style }: ActivityNineSliceProps) {
  const layout = useActivityLayout();
  const [{ width, height }, setSize] = useState({ width: 0, height: 0 });
  return (
    <View
      {...covered}
      style={[StyleSheet.absoluteFill, coveredStyle, style]}
      onLayout={({ nativeEvent: { layout: next } }) => {
        setSize(known => (known.width === next.width && known.height === next.height ? known : next));
      }}
    >
      <Slices art={art} width={width} height={height} scale={scale ?? layout.scale} />
    </View>
  );
}

type Slicing = { art: ActivityNineSliceArt; width: number; height: number; scale: number };

const Slices = memo(function Slices(slicing: Slicing) {
  return nineSlices(slicing).map(({ key, ...places }) => (
    <ClippedPicture key={key} source={slicing.art.source} {...places} />
  ));
});

/** The parts of `art` in a box of this size. */
export function nineSlices({ art, width, height, scale }: Slicing) {
  const columns = cut(art.width, art.left, art.right, width, scale);
  const rows = cut(art.height, art.top, art.bottom, height, scale);
  return rows.flatMap(row =>
    columns.map(column => ({
      key: `${row.part} ${column.part}`,
      window: { left: column.start, top: row.start, width: column.length, height: row.length },
      picture: { left: column.offset, top: row.offset, width: column.whole, height: row.whole },
    })),
  );
}

/** The picture in one direction: its edges with `scale`, or smaller where the room is less, and what is between them. */
function cut(size: number, first: number, last: number, room: number, scale: number) {
  const edge = Math.min(scale, room / Math.max(1, first + last));
  const source = [0, first, size - last, size];
  const target = [0, first * edge, room - last * edge, room].map(PixelRatio.roundToNearestPixel);
  return [0, 1, 2].flatMap(part => {
    const length = target[part + 1]! - target[part]!;
    const drawn = source[part + 1]! - source[part]!;
    if (length <= 0 || drawn <= 0) return [];
    const stretch = length / drawn;
    return {
      part,
      start: target[part]!,
      // A part reaches a pixel into the next one: else a seam would show.
      length: length + (part < 2 ? 1 / PixelRatio.get() : 0),
      offset: -source[part]! * stretch,
      whole: size * stretch,
    };
  });
}
