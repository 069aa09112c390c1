import { createContext, useContext } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { artwork } from '@/platform/artwork';
import { tiled } from '@/platform/tiles';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { memo } from '@/ui/theme/look';
import type { ActivityFrame } from './activity-frame';
import { type Navigation, useActivityLayout } from './activity-layout';
import { ClippedPicture } from './clipped-picture';

/** The frame of the activity around a component; null where there is none. */
export const ActivityFrameContext = createContext<ActivityFrame | null>(null);

/** How much of the drawing, at its sides, goes on beside the column of the pages. */
const SIDE = 24;
/** A drawing over the whole screen is stretched below this height alone. */
const KEPT = 228;

type PlateSectionProps = {
  frame: ActivityFrame;
  width: number;
  /** The part of the drawing, by its heights there. */
  from: number;
  to: number;
  /** Where it lies. */
  top: number;
  height: number;
};

function PlateSection({ frame, width, from, to, top, height }: PlateSectionProps) {
  if (height <= 0 || to <= from) return null;
  const scale = height / (to - from);
  return (
    <ClippedPicture
      source={frame.art}
      window={{ left: 0, top, width, height }}
      picture={{ left: 0, top: -from * scale, width, height: frame.depth * scale }}
    />
  );
}

/** The drawing of the head, behind its labels and buttons. */
export const ActivityPlate = memo(function ActivityPlate(props: { frame: ActivityFrame; navigation: Navigation }) {
  const { frame, navigation } = props;
  const { width, bodyStart } = useActivityLayout();
  return (
    <View {...covered} style={[StyleSheet.absoluteFill, styles.plate]}>
      {frame.ground && <View style={{ height: bodyStart, backgroundColor: frame.ground }} />}
      {navigation.slice(1).map(({ source, target }, index) => {
        const above = navigation[index]!;
        return (
          <PlateSection
            key={source}
            frame={frame}
            width={width}
            from={above.source}
            to={source}
            top={above.target}
            height={target - above.target}
          />
        );
      })}
    </View>
  );
});

type ActivityCanvasProps = {
  frame: ActivityFrame;
  /** How wide the screen is beside the column of the pages. */
  left: number;
  right: number;
  /** Repeated over the whole screen. */
  grain?: string | undefined;
};

/** Behind everything: the drawing goes on to the edges of the window. */
export const ActivityCanvas = memo(function ActivityCanvas({ frame, left, right, grain }: ActivityCanvasProps) {
  const { width: column, bodyStart, extraHeight, px } = useActivityLayout();
  const { art, w, h, body, depth } = frame;
  const height = Math.max(0, bodyStart + px(depth - body) + (depth === h ? extraHeight : 0));
  const strips = [
    { key: 'left', at: 0, width: left, whole: (w * left) / SIDE, shift: 0 },
    { key: 'right', at: left + column, width: right, whole: (w * right) / SIDE, shift: right - (w * right) / SIDE },
  ];
  return (
    <View {...covered} style={[StyleSheet.absoluteFill, coveredStyle]}>
      {grain && <Image source={artwork(grain)} resizeMode="repeat" fadeDuration={0} style={tiled} />}
      {strips.map(
        ({ key, at, width, whole, shift }) =>
          width > 0 && (
            <ClippedPicture
              key={key}
              source={art}
              window={{ left: at, top: 0, width, height }}
              picture={{ left: shift, top: 0, width: whole, height }}
            />
          ),
      )}
    </View>
  );
});

/** The drawing below the head. A page has it as the first thing of what scrolls, which it lies behind. */
export function ActivityScrollingPlate() {
  const frame = useContext(ActivityFrameContext);
  const { width, refBodyStart, extraHeight, px } = useActivityLayout();
  if (!frame || frame.depth <= refBodyStart) return null;
  const isFull = frame.depth === frame.h;
  const split = isFull ? Math.min(frame.depth, KEPT) : frame.depth;
  const kept = px(split - refBodyStart);
  const rest = px(frame.depth - split) + (isFull ? extraHeight : 0);
  return (
    <View {...covered} style={[styles.plate, styles.corner, { width, height: kept + rest }]}>
      <PlateSection frame={frame} width={width} from={refBodyStart} to={split} top={0} height={kept} />
      <PlateSection frame={frame} width={width} from={split} to={frame.depth} top={kept} height={rest} />
    </View>
  );
}

/** Leads from the head into a page: the first thing in that. */
export function ActivityBackdropBridge() {
  const bridge = useContext(ActivityFrameContext)?.bridge;
  const { width, px } = useActivityLayout();
  if (!bridge) return null;
  return (
    <View {...covered} style={[styles.plate, styles.corner]}>
      <Image
        source={bridge.picture}
        resizeMode="stretch"
        fadeDuration={0}
        style={{ width, height: px(bridge.height) }}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  plate: { ...coveredStyle, overflow: 'hidden' },
  corner: { position: 'absolute', top: 0, left: 0 },
});
