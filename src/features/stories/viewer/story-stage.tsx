/*
 * Turns touches and the wheel into a zoom of its content or a wish for the viewer. Positions on
 * the page become positions on the stage, the zoom model computes a transform from them, and apply
 * writes it into animated values without rendering again. A wish can come only from a single
 * finger on a picture that isn't enlarged. The content is drawn once the stage has been measured,
 * because both the zoom and the fit depend on its size.
 */
import { type ReactNode, useRef, useState } from 'react';
import { Animated, type GestureResponderEvent, StyleSheet, View } from 'react-native';
import { placeOf } from '@/platform/view-place';
import { useWheelZoom } from '@/screens/media/viewer/wheel-zoom';
import { createMediaZoom, type ZoomTransform } from '@/screens/media/viewer/zoom-model';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { type Place, type Wish, wishOf } from './wish';

type StoryStageProps = {
  disabled: boolean;
  /** A finger, or the button of a mouse, is on it. */
  onTouch: (isTouched: boolean) => void;
  onZoom: (isZoomed: boolean) => void;
  onWish: (wish: Wish) => void;
  children: (size: { width: number; height: number }) => ReactNode;
};

/** Takes the fingers that lie on a status: one holds it or asks for another, two enlarge it. */
export function StoryStage({ disabled, onTouch, onZoom, onWish, children }: StoryStageProps) {
  const stage = useRef<View>(null);
  // Where the stage lies on the page. With a corner at y 50, a touch at pageY 200 is at 150 on the
  // stage.
  const corner = useRef({ x: 0, y: 0 });
  const [size, setSize] = useState({ width: 0, height: 0 });
  const [{ model, x, y, scale }] = useState(() => ({
    model: createMediaZoom(),
    x: new Animated.Value(0),
    y: new Animated.Value(0),
    scale: new Animated.Value(1),
  }));
  /** Where the one finger began; nothing once there was a second one. */
  const start = useRef<Place>(undefined);

  const apply = useSteadyHandler((shown: ZoomTransform) => {
    x.setValue(shown.x);
    y.setValue(shown.y);
    scale.setValue(shown.scale);
    onZoom(shown.scale > 1);
  });
  // The factor is relative to the present scale: at scale 2, a factor of 1.5 asks the model for 3.
  useWheelZoom(
    stage,
    useSteadyHandler((factor: number, at: { x: number; y: number }) =>
      apply(model.zoom(model.read().scale * factor, at)),
    ),
  );

  const onStage = ({ pageX, pageY }: { pageX: number; pageY: number }) => ({
    x: pageX - corner.current.x,
    y: pageY - corner.current.y,
  });
  // A third finger is ignored.
  const fingersOf = ({ nativeEvent }: GestureResponderEvent) => nativeEvent.touches.slice(0, 2).map(onStage);
  const begin = (event: GestureResponderEvent) => {
    const fingers = fingersOf(event);
    // On an enlarged picture one finger drags it, so its release mustn't ask for another status.
    const isAlone = fingers.length === 1 && model.read().scale <= 1;
    // Every further finger comes through here too and clears the start. It isn't set again when
    // one of two is lifted, so the end of a pinch makes no wish.
    start.current = isAlone ? { ...fingers[0]!, time: event.timeStamp } : undefined;
    model.begin(fingers);
    onTouch(true);
  };
  const end = () => {
    start.current = undefined;
    model.end();
    onTouch(false);
  };
  // Runs at every layout, so a turned or resized window updates the corner, the size and the
  // limits the model works with.
  const place = async () => {
    const { width, height, ...rest } = await placeOf(stage.current!);
    corner.current = rest;
    setSize({ width, height });
    apply(model.layout(width, height));
  };
  return (
    <View
      ref={stage}
      onLayout={place}
      onStartShouldSetResponder={() => !disabled}
      onMoveShouldSetResponder={() => !disabled}
      onResponderGrant={begin}
      onResponderStart={begin}
      onResponderMove={event => apply(model.move(fingersOf(event)))}
      onResponderEnd={event => model.begin(fingersOf(event))}
      onResponderRelease={event => {
        // Read before end(), which clears it. A touch taken away by the system goes to end() alone
        // and makes no wish.
        const from = start.current;
        end();
        const to = { ...onStage(event.nativeEvent), time: event.timeStamp };
        const wish = from && wishOf(from, to, size.width);
        if (wish) onWish(wish);
      }}
      onResponderTerminate={end}
      style={styles.stage}
    >
      <Animated.View style={[styles.content, { transform: [{ translateX: x }, { translateY: y }, { scale }] }]}>
        {size.width > 0 && children(size)}
      </Animated.View>
    </View>
  );
}

/**
 * The content takes no touches itself, so they land on the stage with its handlers.
 */
const styles = StyleSheet.create({
  // Else a browser would take the fingers itself.
  stage: { ...StyleSheet.absoluteFill, overflow: 'hidden', touchAction: 'none', userSelect: 'none' } as object,
  content: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
});
