/*
 * Draws a photo or video in a row with its neighbours and turns fingers, wheel and buttons into
 * zoom, paging or dismissal. The zoom model holds the true scale and position; `apply` copies them
 * to animated values, and React state keeps the scale just for the buttons. One gesture object
 * lives as long as the component and reads the newest props through `latest`. `place` has to
 * measure the stage before touches can be turned into points on it. When the page key changes, the
 * zoom starts anew and the row glides on from where it stood.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import {
  Animated,
  type GestureResponderEvent,
  type NativeTouchEvent,
  Pressable,
  StyleSheet,
  View,
  type ViewStyle,
} from 'react-native';
import { t } from '@/core/i18n/language';
import { appState } from '@/platform/app-state';
import { placeOf } from '@/platform/view-place';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useExcludeSwipeReply } from '@/ui/kit/windows/swipe-back';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { keyPress } from '../recording/key-press';
import type { Box } from './picture-spots';
import type { Point } from './quick-zoom';
import { createStageGesture } from './stage-gesture';
import { StillPicture } from './still-picture';
import type { ViewerMotion } from './viewer-motion';
import { useWheelZoom } from './wheel-zoom';
import { createMediaZoom, LARGEST, type ZoomTransform } from './zoom-model';

/** A photo or video that can be looked at. */
type MediaPage = {
  /** The same for the same one, wherever it stands. */
  key: string;
  /** Its small picture, seen until it is there itself. */
  still: string | undefined;
};

/** The one before or after it. */
type MediaNeighbour = MediaPage & { show: () => void };

/**
 * While `busy` holds, gestures find no neighbour, though both are still drawn beside the page.
 */
export type MediaNavigation = {
  previous?: MediaNeighbour | undefined;
  next?: MediaNeighbour | undefined;
  /** One of them is being loaded. */
  busy: boolean;
  /** Why it can't be, translated. */
  error: string;
};

type NativeMediaZoomProps = {
  page: MediaPage;
  navigation?: MediaNavigation | undefined;
  /** A photo: two taps enlarge it. */
  image?: boolean;
  /** The content has controls of its own, which take the taps. */
  hasControls?: boolean;
  /** A tap. */
  onTap?: () => void;
  tapLabel?: string;
  /**
   * Counts as true when left out, so the zoom buttons are there unless a caller hides them.
   */
  showControls?: boolean;
  controlsTop?: number;
  controlsRight?: number;
  /** How the content comes and goes; without it, it is there, and isn't pulled away. */
  motion?: ViewerMotion;
  /**
   * Without it a pull down isn't begun at all, because the gesture gets `canDismiss` as false.
   */
  onDismiss?: () => void;
  /** Where the stage is in the window, once it is there. */
  onPlaced?: (box: Box) => void;
  style?: ViewStyle;
  /** The content fills the stage, is shown whole in its middle, and reports its width by height. */
  children: (report: (aspect: number) => void) => ReactNode;
};

/**
 * What one press on a button adds or takes: 1 becomes 1.5, then 2.
 */
const STEP = 0.5;
const GLIDE_MS = 200;
/**
 * Lies between two pages. With a width of 400 and a gap of 16 the neighbours stand at -416 and
 * 416.
 */
const GAP = uiSize(16);

/** Where one photo or video is looked at: fingers enlarge and move it, push it aside for the next one, or pull it away. */
export function NativeMediaZoom(props: NativeMediaZoomProps) {
  const { page, image = false, hasControls = false, onTap, motion, showControls = true } = props;
  const { previous, next, busy = false } = props.navigation ?? {};
  const isStill = useReducedMotion();
  const excludeSwipe = useExcludeSwipeReply();
  const stage = useRef<View>(null);
  // In coordinates of the window, and all zero until `place` has measured. A ref, because the
  // gesture reads it between renders; the width is also state, since the neighbours' places are
  // rendered from it.
  const box = useRef<Box>({ x: 0, y: 0, width: 0, height: 0 });
  const [width, setWidth] = useState(0);
  // Falls behind the model while fingers move and catches up when the gesture ends, which spares a
  // render for each move.
  const [scale, setScale] = useState(1);
  // The initializer runs once, so the model and animated values stay the same objects through all
  // renders.
  const [{ model, x, y, size }] = useState(() => ({
    model: createMediaZoom(),
    x: new Animated.Value(0),
    y: new Animated.Value(0),
    size: new Animated.Value(1),
  }));
  const pager = usePager(page, previous, next, busy, width + GAP);

  // The frame asked for last. It is cancelled on unmount, so no late frame writes to a stage that
  // is gone.
  const frame = useRef(0);
  useEffect(() => () => cancelAnimationFrame(frame.current), []);
  // Sets the values at once while fingers lead or motion is reduced; otherwise the three glide
  // together, so that scale and position arrive at the same time.
  const apply = useSteadyHandler((shown: ZoomTransform, glides = false) => {
    const parts = [
      [x, shown.x],
      [y, shown.y],
      [size, shown.scale],
    ] as const;
    if (!glides || isStill) {
      for (const [part, value] of parts) part.setValue(value);
      return;
    }
    Animated.parallel(
      parts.map(([part, toValue]) => Animated.timing(part, { toValue, duration: GLIDE_MS, useNativeDriver: true })),
    ).start();
  });
  // The state takes what the model settled on and not `next`, because the model may keep the scale
  // within its bounds.
  const zoom = (next: number, focus?: Point) => {
    apply(model.zoom(next, focus), true);
    setScale(model.read().scale);
  };

  // It goes back to the chat as it came.
  const isLeaving = motion?.isLeaving;
  // The leaving motion's transform is put around the zoom's, so an enlarged picture has to shrink
  // to 1 to fit the place it goes to.
  useEffect(() => {
    if (isLeaving) apply(model.zoom(1), true);
  }, [isLeaving, apply, model]);

  // The gesture is created once, and its callbacks would otherwise keep the props of the first
  // render. The effect has no dependency list, so it runs after each commit.
  const latest = useRef(props);
  useLayoutEffect(() => {
    latest.current = props;
  });
  // 1 asks for the next one and -1 for the previous. Busy navigation counts as none, so a second
  // step can't begin while one is loading.
  const neighbour = (direction: 1 | -1) => {
    const { navigation } = latest.current;
    return navigation?.busy ? undefined : direction > 0 ? navigation?.next : navigation?.previous;
  };
  const [gesture] = useState(() =>
    createStageGesture(model, () => ({
      isImage: latest.current.image ?? false,
      width: box.current.width,
      canDismiss: latest.current.onDismiss !== undefined,
      hasNeighbour: direction => neighbour(direction) !== undefined,
      // A double tap isn't led by fingers and glides. Led moves can come more often than the
      // screen draws, so the waiting frame is replaced, and it reads the model only when it runs:
      // three moves in one frame give one update.
      onTransform(shown, isLed) {
        if (!isLed) return apply(shown, true);
        cancelAnimationFrame(frame.current);
        frame.current = requestAnimationFrame(() => apply(model.read()));
      },
      onDrag: pager.push,
      onPull: down => latest.current.motion?.pull.setValue(down),
      // The neighbour is looked up again when the step happens, and may be gone by then.
      onStep: direction => pager.turn(direction, () => neighbour(direction)?.show()),
      onDismiss: () => latest.current.onDismiss?.(),
      // Both are put back, since a drag has moved the row and a pull has moved the motion.
      onReturn() {
        pager.back();
        latest.current.motion?.release();
      },
      onTap: () => latest.current.onTap?.(),
      onEnd: () => setScale(model.read().scale),
    })),
  );
  // An app that goes to the background may not get the end of a touch, so the gesture is broken
  // off, and a half-done drag or pull returns.
  useEffect(() => appState.watch(state => state !== 'active' && gesture.cancel()), [gesture]);
  useWheelZoom(
    stage,
    useSteadyHandler((factor: number, at: Point) => {
      // The factor multiplies the scale: 2 with a factor of 1.1 asks for 2.2. It doesn't glide,
      // since wheel events follow one another closely.
      apply(model.zoom(model.read().scale * factor, at));
      setScale(model.read().scale);
    }),
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: another one is seen as it is
  useLayoutEffect(() => {
    // Done in a layout effect, before the screen is drawn, so a new page isn't seen with the zoom
    // of the old one. The layout has no ratio here; `report` brings it later.
    model.reset();
    apply(model.layout(box.current.width, box.current.height));
    setScale(1);
  }, [page.key, image, model, apply]);
  const report = useSteadyHandler((aspect: number) => {
    // A ratio of zero, a negative one or `NaN` fails this test, and the layout stays as it was.
    if (aspect > 0) apply(model.layout(box.current.width, box.current.height, aspect));
  });
  // The box has to be in window coordinates, as touches are, while `onLayout` gives it relative to
  // the parent. Measuring is asynchronous, so `onPlaced` is read from `latest` only afterwards.
  const place = async () => {
    box.current = await placeOf(stage.current!);
    setWidth(box.current.width);
    apply(model.layout(box.current.width, box.current.height));
    latest.current.onPlaced?.(box.current);
  };

  // From window to stage: with the stage at y 90, a touch at `pageY` 300 lies at 210.
  const onStage = ({ pageX, pageY }: Pick<NativeTouchEvent, 'pageX' | 'pageY'>) => ({
    x: pageX - box.current.x,
    y: pageY - box.current.y,
  });
  // A third finger and those after it are ignored.
  const pointsOf = ({ nativeEvent: { touches } }: GestureResponderEvent) => touches.slice(0, 2).map(onStage);
  // Runs again for each finger that joins, so the gesture starts over from the fingers then down.
  const begin = (event: GestureResponderEvent) => {
    const points = pointsOf(event);
    // The surrounding swipe has to stand back where the stage needs sideways movement itself: for
    // two fingers, an enlarged picture or a neighbour.
    if (points.length > 1 || model.read().scale > 1 || previous || next) excludeSwipe?.();
    gesture.begin(points, event.timeStamp);
  };
  // With controls of its own, the content keeps a single finger as long as it isn't enlarged; two
  // fingers go to the stage.
  const isWanted = ({ nativeEvent: { touches } }: GestureResponderEvent) =>
    touches.length > 1 || model.read().scale > 1 || !hasControls;

  // The place comes from the index before gaps are dropped, so a missing previous one still leaves
  // the page at 0 and the next at 1. Keys let a neighbour keep its view when it moves to the
  // middle.
  const pages = [previous, page, next].flatMap((each, index) => (each ? [{ ...each, place: index - 1 }] : []));
  return (
    <View
      ref={stage}
      onLayout={place}
      onStartShouldSetResponder={isWanted}
      onMoveShouldSetResponder={isWanted}
      onResponderGrant={begin}
      onResponderStart={begin}
      onResponderMove={event => gesture.move(pointsOf(event), event.timeStamp)}
      onResponderEnd={event => {
        const left = pointsOf(event);
        // The last finger is left to `onResponderRelease`; otherwise its lift would be handled
        // twice.
        if (left.length) gesture.lift(left, onStage(event.nativeEvent), event.timeStamp);
      }}
      onResponderRelease={event => gesture.lift([], onStage(event.nativeEvent), event.timeStamp)}
      onResponderTerminationRequest={() => !gesture.isLeading()}
      onResponderTerminate={gesture.cancel}
      style={[styles.stage, props.style]}
    >
      <Animated.View
        style={[
          StyleSheet.absoluteFill,
          hasControls ? styles.through : styles.untouchable,
          { transform: [{ translateX: pager.offset }] },
        ]}
      >
        {pages.map(({ key, still, place }) => (
          <Animated.View
            key={key}
            aria-hidden={place !== 0}
            style={[
              StyleSheet.absoluteFill,
              styles.through,
              place === 0
                ? {
                    opacity: motion?.opacity,
                    transform: [...(motion?.transform ?? []), { translateX: x }, { translateY: y }, { scale: size }],
                  }
                : { transform: [{ translateX: place * (width + GAP) }] },
            ]}
          >
            {still && <StillPicture uri={still} />}
            {place === 0 && props.children(report)}
          </Animated.View>
        ))}
      </Animated.View>
      {/* Beside the buttons: a button can't hold others. The stage itself takes the fingers. */}
      {onTap && <View role="button" aria-label={props.tapLabel} {...keyPress(onTap)} style={StyleSheet.absoluteFill} />}
      {showControls && (
        <ZoomButtons
          scale={scale}
          zoom={zoom}
          opacity={motion?.barsOpacity}
          top={props.controlsTop}
          right={props.controlsRight}
        />
      )}
    </View>
  );
}

/** The row in which the photos and videos lie side by side. */
function usePager(
  page: MediaPage,
  previous: MediaPage | undefined,
  next: MediaPage | undefined,
  busy: boolean,
  step: number,
) {
  const isStill = useReducedMotion();
  const [offset] = useState(() => new Animated.Value(0));
  // A natively driven value can't be read from JavaScript at will, so a listener notes where the
  // row is.
  const place = useRef(0);
  useEffect(() => {
    const listener = offset.addListener(({ value }) => {
      place.current = value;
    });
    return () => offset.removeListener(listener);
  }, [offset]);
  const glide = useSteadyHandler((toValue: number) => {
    if (isStill) offset.setValue(toValue);
    else Animated.timing(offset, { toValue, duration: GLIDE_MS, useNativeDriver: true }).start();
  });

  // Another one in the middle: the row stays where the eye has it, and goes on from there.
  const before = useRef({ shown: page.key, previous: previous?.key, next: next?.key });
  // Moves the origin to the new page without a visible jump. With a step of 416 and the row at
  // -100, the next page is seen at 316; once it is the middle one, the offset becomes -100 + 416 =
  // 316 and glides to 0. A page that was no neighbour gives direction 0 and appears in place.
  useLayoutEffect(() => {
    const { shown, ...beside } = before.current;
    before.current = { shown: page.key, previous: previous?.key, next: next?.key };
    if (shown === page.key) return;
    const direction = page.key === beside.next ? 1 : page.key === beside.previous ? -1 : 0;
    offset.setValue(direction && place.current + direction * step);
    glide(0);
  });
  useEffect(() => {
    // One that couldn't be had goes back.
    if (!busy) glide(0);
  }, [busy, glide]);

  return {
    offset,
    push: (x: number) => offset.setValue(x),
    back: () => glide(0),
    turn: useSteadyHandler((direction: 1 | -1, show: () => void) => {
      // The next page lies to the right, so the row goes left. `show` doesn't wait for the glide;
      // when the page changes, the layout effect goes on from there.
      glide(-direction * step);
      show();
    }),
  };
}

type ZoomButtonsProps = {
  scale: number;
  zoom: (scale: number) => void;
  opacity: ViewerMotion['barsOpacity'] | undefined;
  top: number | undefined;
  right: number | undefined;
};

function ZoomButtons({ scale, zoom, opacity, top = uiSize(8), right = uiSize(8) }: ZoomButtonsProps) {
  // `next` is the scale that a press asks for, worked out at render from the `scale` shown.
  const button = (label: string, sign: string, next: number, disabled = false) => (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={() => zoom(next)}
      style={[styles.button, disabled && styles.faded]}
    >
      <SectionText style={[styles.sign, next === 1 && styles.scale]}>{sign}</SectionText>
    </Pressable>
  );
  // The row claims touches that start on it, so one between the buttons doesn't begin a gesture of
  // the stage. The label is rounded to tenths: 1.25 reads 1.3×.
  return (
    <Animated.View onStartShouldSetResponder={() => true} style={[styles.buttons, { top, right, opacity }]}>
      {button(t('Уменьшить кадр'), '−', scale - STEP, scale <= 1)}
      {button(t('Сбросить масштаб'), `${Math.round(scale * 10) / 10}×`, 1)}
      {button(t('Увеличить кадр'), '+', scale + STEP, scale >= LARGEST)}
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  // Else a browser would take the fingers itself.
  stage: { touchAction: 'none', userSelect: 'none' } as object,
  through: { pointerEvents: 'box-none' },
  untouchable: { pointerEvents: 'none' },
  buttons: {
    position: 'absolute',
    flexDirection: 'row',
    alignItems: 'center',
    borderRadius: uiSize(8),
    backgroundColor: '#00000066',
  },
  button: { minWidth: uiSize(40), height: uiSize(40), alignItems: 'center', justifyContent: 'center' },
  faded: { opacity: 0.35 },
  sign: { fontSize: uiSize(24), color: '#ffffff' },
  scale: { minWidth: uiSize(44), fontSize: uiSize(13), textAlign: 'center' },
});
