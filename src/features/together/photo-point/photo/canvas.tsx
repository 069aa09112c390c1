/*
 * Draws a photo with its pins and turns a finger on it into a point. `canvasView` works out the
 * size of the frame and which part of the photo it shows, and pins, ring and press targets are
 * placed from that one result. During a drag the point lives in the `moving` record: `useDrag`
 * writes it, `MovingPin` reads it, and the rest of the canvas is not drawn again for a mere move.
 * When the finger leaves, the point goes to `onPoint`, and the `point` prop rules again from the
 * next draw.
 */
import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { type GestureResponderEvent, Image, type ImageSourcePropType, Pressable, StyleSheet, View } from 'react-native';
import { createKeptRecord, type KeptRecord, usePart } from '@/basics/use-part';
import { type PhotoPoint, photoPointFromPixels } from '@/core/formats/photo-point';
import { t } from '@/core/i18n/language';
import { placeOf } from '@/platform/view-place';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useExcludeSwipeReply } from '@/ui/kit/windows/swipe-back';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { PhotoPointIcon, type PhotoPointIconName } from '../look/icon';
import { PhotoPointPin, PIN } from '../look/pin';
import { type CanvasView, canvasView, pinInView, placeInView } from './canvas-view';
import { moveProps } from './moves';
import { PointRing } from './point-ring';
import { ring } from './ring';

/** A file of the app, or a picture that it brings. */
export type CanvasPhoto = { url?: string; source?: ImageSourcePropType; ratio?: number | undefined };

/** Another point of the photo. */
export type PhotoPointMarker = { key: string; point: PhotoPoint; number: number; isFinal: boolean };

/**
 * Where the point is at this moment. While a finger moves it, only what reads it here is drawn again; the page hears of it when
 * the finger has left.
 */
export type MovingPoint = KeptRecord<PhotoPoint>;

export type PhotoPointCanvasProps = {
  /**
   * `source` wins over `url`; without a `source` there has to be a `url`.
   */
  photo: CanvasPhoto;
  /** What the photo is called. */
  label: string;
  /**
   * The owner keeps it. After a drop the pin returns to this value, so a new point stays only when
   * the owner passes it back in.
   */
  point: PhotoPoint;
  number?: number;
  /** False as long as nobody has put the point anywhere. */
  isPlaced?: boolean;
  isFinal?: boolean;
  /**
   * Drawn also without `onMarker`, but then they cannot be pressed.
   */
  markers?: readonly PhotoPointMarker[];
  onMarker?: ((key: string) => void) | undefined;
  /** A finger puts the point where it touches the photo. Without it the point stays. */
  onPoint?: ((point: PhotoPoint) => void) | undefined;
  /** The photo can be seen. */
  onReady?: () => void;
  onError?: () => void;
  /** Width by height of the frame, when it shows a part of the photo only. */
  aspect?: number | undefined;
  maxHeight?: number;
  /**
   * When absent, 12 for a frame with an `aspect` and 0 for a whole photo.
   */
  corner?: number;
  /** A button in the corner. */
  action?: CanvasAction | undefined;
  /** Shows the photo as large as the window. */
  onExpand?: (() => void) | undefined;
  /** For what else follows the finger. */
  moving?: MovingPoint;
  /**
   * Hides the pin of `point` alone; the ring and the other markers stay.
   */
  hidesPin?: boolean;
};

export type CanvasAction = {
  label: string;
  icon?: PhotoPointIconName;
  /** Points at it with these words. */
  hint?: string | undefined;
  disabled?: boolean;
  run: () => void;
};

/**
 * Stands in as the focus of the frame, and as the start of a drag, while the point is not placed.
 */
const MIDDLE: PhotoPoint = { x: 0.5, y: 0.5 };

/** A photo with its points. It is the one place where a finger becomes a point. */
export function PhotoPointCanvas(props: PhotoPointCanvasProps) {
  const { photo, label, point, number = 1, isPlaced = true, isFinal = false, markers = [], onMarker, onPoint } = props;
  const { aspect, maxHeight = 360, corner, action, onExpand, hidesPin = false } = props;
  const { pin, background } = usePhotoPointLook();
  // A first guess until the layout is measured. The measured width is kept at 1 or more, since it
  // ends up as a divisor when pins are placed.
  const [width, setWidth] = useState(260);
  // An absent ratio, or one of 0, counts as a square until `LocalPicture` reports the real one. A
  // `source` picture reports none here, so its ratio has to come with the photo. Only the first
  // value of the prop is taken.
  const [ratio, setRatio] = useState(photo.ratio || 1);
  /** While a finger moves the point, the photo stands still below it. */
  const [held, hold] = useState<PhotoPoint>();
  // Used when the caller has nothing else that follows the finger. It is made once, so that its
  // readers keep the same record from draw to draw.
  const [ownPoint] = useState(() => createKeptRecord(point));
  const { moving = ownPoint } = props;
  // If the point may no longer be moved, a drag under way ends here, as its handlers are gone and
  // no release would arrive.
  if (held && !onPoint) hold(undefined);
  // Skipped during a drag: any redraw of the page would otherwise throw the pin back to the old
  // point. Readers are told in the layout effect below, not in the middle of a render.
  if (!held) moving.put(point);
  // biome-ignore lint/correctness/useExhaustiveDependencies: told once it is drawn
  useLayoutEffect(moving.notify, [moving, point.x, point.y, held]);

  // `held` is where the drag began, not where the finger is. If the focus followed the finger, a
  // cut photo would slide away below it and the same touch would mean another point.
  const view = canvasView({ width, maxHeight, ratio, aspect, focus: held ?? (isPlaced ? point : MIDDLE) });
  const frame = useRef<View>(null);
  const drag = useDrag({
    frame,
    isHeld: !!held,
    view,
    moving,
    // The same focus as in the draw before, so the cut does not jump when the finger lands.
    onHold: () => hold(isPlaced ? point : MIDDLE),
    onDrop: () => hold(undefined),
    onPoint,
  });
  // A point not yet placed gets its pin as soon as a finger is down. The ring waits until the
  // finger has left, and its key mounts it anew for each new point, so it starts from the
  // beginning.
  const isMarked = isPlaced || !!held;
  return (
    <View onLayout={({ nativeEvent }) => setWidth(Math.max(1, nativeEvent.layout.width))} style={styles.room}>
      <View
        ref={frame}
        testID="photo-point-canvas"
        accessible
        role="img"
        accessibilityLabel={label}
        {...(onPoint && moveProps(point, onPoint))}
        {...drag}
        style={[
          styles.frame,
          {
            width: view.width,
            height: view.height,
            borderRadius: corner ?? (aspect ? 12 : 0),
            backgroundColor: background,
          },
          onPoint && (styles.placing as object),
        ]}
      >
        <View testID="photo-point-image" style={[styles.picture, view.picture, { left: -view.left, top: -view.top }]}>
          {photo.source ? (
            <Image source={photo.source} resizeMode="stretch" style={view.picture} />
          ) : (
            <LocalPicture uri={photo.url!} onRatio={setRatio} onShown={props.onReady} onFailure={props.onError} />
          )}
        </View>
        {markers.map(marker => (
          <OtherPin key={marker.key} marker={marker} view={view} />
        ))}
        {isMarked && !held && <Ring place={placeInView(point, view)} key={`${point.x} ${point.y}`} />}
        {isMarked && !hidesPin && (
          <MovingPin moving={moving} view={view} lean={pin.lean} number={number} isFinal={isFinal} />
        )}
      </View>
      {onMarker && (
        // Screen readers tell nothing of what lies in a picture.
        <View style={[styles.targets, { width: view.width, height: view.height }]}>
          {markers.map(({ key, point: place, number: other }) => (
            <Pressable
              key={key}
              testID="photo-point-other-marker"
              accessibilityRole="button"
              accessibilityLabel={t('№{0}', [other])}
              onPress={() => onMarker(key)}
              style={[styles.target, movedTo(placeInView(place, view))]}
            />
          ))}
        </View>
      )}
      <View style={[styles.controls, { width: view.width }]}>
        {action && <ActionButton action={action} frame={view} />}
        {onExpand && (
          <PhotoPointButton id="photo-point-expand" label={t('На весь экран')} onPress={onExpand} style={styles.round}>
            <PhotoPointIcon name="expand" size={20} color="#ffffff" />
          </PhotoPointButton>
        )}
      </View>
    </View>
  );
}

type Drag = Pick<PhotoPointCanvasProps, 'onPoint'> & {
  frame: RefObject<View | null>;
  isHeld: boolean;
  view: CanvasView;
  moving: MovingPoint;
  onHold: () => void;
  onDrop: () => void;
};

/**
 * Gives the touch handlers for the frame, or undefined when the point is fixed. The hooks stand
 * before that early return because their order must be the same in every render.
 */
function useDrag({ frame, isHeld, view, moving, onHold, onDrop, onPoint }: Drag) {
  const leaveAlone = useExcludeSwipeReply();
  /** Where the frame begins on the page. */
  const origin = useRef({ x: 0, y: 0 });
  // It moves under the finger when the keyboard leaves.
  useLayoutEffect(() => {
    // There is no dependency list, so the frame is measured again after each draw during a drag.
    // The place arrives later; until then `follow` works with the one it had.
    if (!isHeld || !frame.current) return;
    void placeOf(frame.current).then(place => {
      origin.current = place;
    });
  });
  if (!onPoint) return undefined;
  // Goes from the page to the frame and on to the whole photo. With the frame starting at 20,
  // `left` at 200 and a finger at 120, x is 120 - 20 + 200 = 300, to be read against the full
  // width of the picture, say 800, not against that of the frame.
  const follow = ({ nativeEvent: { pageX, pageY } }: GestureResponderEvent) => {
    const [x, y] = [pageX - origin.current.x + view.left, pageY - origin.current.y + view.top];
    const next = photoPointFromPixels(x, y, view.picture.width, view.picture.height);
    // With no point to be had from these pixels, the last one stays.
    if (!next) return;
    moving.put(next);
    moving.notify();
  };
  // Also runs when the system ends the gesture, so the last point is kept then too. The owner
  // hears of it before the hold ends, since the next draw without a hold puts the prop back into
  // the record.
  const drop = () => {
    onPoint(moving.current());
    onDrop();
  };
  // Claims the touch at its start or when it moves in, and refuses to give it up when another view
  // asks, so a scrolling parent does not take over a drag.
  return {
    onStartShouldSetResponder: () => true,
    onMoveShouldSetResponder: () => true,
    onResponderTerminationRequest: () => false,
    onResponderGrant(event: GestureResponderEvent) {
      const { pageX, pageY, locationX, locationY } = event.nativeEvent;
      // Page place minus place in the frame gives the frame's beginning: 120 - 100 = 20. This
      // needs the frame itself to be what was touched, so the picture, pins and ring inside take
      // no pointer events. It spares waiting for a measurement before the first point.
      origin.current = { x: pageX - locationX, y: pageY - locationY };
      leaveAlone?.();
      onHold();
      follow(event);
    },
    onResponderMove: follow,
    onResponderRelease: drop,
    onResponderTerminate: drop,
  };
}

/**
 * Shifts by a transform, which leaves `left` and `top` free for the negative half sizes in the
 * styles. Together they put the middle of a box on the point.
 */
const movedTo = ({ x, y }: { x: number; y: number }) => ({ transform: [{ translateX: x }, { translateY: y }] });

type MovingPinProps = { moving: MovingPoint; view: CanvasView; lean: number; number: number; isFinal: boolean };

/**
 * Reads the record itself, so a move draws this pin and not the canvas. `x` and `y` place the box;
 * the rest tells the pin how to stand near an edge.
 */
function MovingPin({ moving, view, lean, number, isFinal }: MovingPinProps) {
  const { x, y, ...head } = usePart(moving, point => pinInView(point, view, lean));
  return (
    <View testID="photo-point-marker" style={[styles.pin, movedTo({ x, y })]}>
      <PhotoPointPin number={number} isFinal={isFinal} {...head} />
    </View>
  );
}

/**
 * Uses the same view as the photo, so a marker outside the shown part falls outside the frame and
 * is cut off there.
 */
function OtherPin({ marker, view }: { marker: PhotoPointMarker; view: CanvasView }) {
  const { pin } = usePhotoPointLook();
  const { x, y, ...head } = pinInView(marker.point, view, pin.lean);
  return (
    <View testID="photo-point-other-dot" style={[styles.pin, styles.other, movedTo({ x, y })]}>
      <PhotoPointPin number={marker.number} isFinal={marker.isFinal} {...head} />
    </View>
  );
}

/**
 * Not drawn at all with reduced motion, and told to stand still while the app is not visible.
 */
function Ring({ place: { x, y } }: { place: { x: number; y: number } }) {
  const { pin } = usePhotoPointLook();
  const isVisible = useAppVisible();
  if (useReducedMotion()) return null;
  return (
    <View style={[styles.ring, { left: x - ring.size / 2, top: y - ring.size / 2 }]}>
      <PointRing color={pin.colour} isMoving={isVisible} />
    </View>
  );
}

function ActionButton({ action, frame }: { action: CanvasAction; frame: CanvasView }): ReactNode {
  const { paper, line, ink, accent } = usePhotoPointLook();
  const { label, icon, hint, disabled = false, run } = action;
  // A low frame has too little room for the hint above the button. It then goes below the frame,
  // and its arrow points up instead of down. Its width keeps within the frame: with 200 it is at
  // most 184, and never over 230.
  const isLow = frame.height < 110;
  return (
    <>
      {hint && !disabled && (
        <View
          testID="photo-point-add-hint"
          aria-live="polite"
          style={[
            styles.hint,
            isLow ? styles.hintBelow : styles.hintAbove,
            { maxWidth: Math.max(1, Math.min(230, frame.width - 16)), backgroundColor: paper, borderColor: line },
          ]}
        >
          <SectionText style={[styles.hintText, { color: ink }]}>{hint}</SectionText>
          <SectionText style={{ color: accent }}>{isLow ? '↗' : '↘'}</SectionText>
        </View>
      )}
      <PhotoPointButton id="photo-point-add" label={label} disabled={disabled} onPress={run} style={styles.round}>
        {icon ? (
          <PhotoPointIcon name={icon} size={20} color="#ffffff" />
        ) : (
          <Icon name="plus" size={22} color="#ffffff" />
        )}
      </PhotoPointButton>
    </>
  );
}

/**
 * Wider than the dot it stands for, so that a finger can hit it; half of it is the offset in
 * `target`.
 */
const TARGET = 44;

/**
 * `targets` lies over the frame and clips presses to the shown part. Its `box-none` matters:
 * touches between the targets pass through to the frame, where they can still place the point.
 * `controls` does the same for the space around its buttons.
 */
const styles = StyleSheet.create({
  room: { width: '100%', alignItems: 'center' },
  frame: { overflow: 'hidden' },
  // Else the page scrolls under the finger.
  placing: { touchAction: 'none', userSelect: 'none', cursor: 'crosshair' } as object,
  picture: { position: 'absolute', pointerEvents: 'none' },
  pin: { position: 'absolute', left: -PIN.width / 2, top: -PIN.height / 2, pointerEvents: 'none' },
  other: { opacity: 0.72 },
  targets: { position: 'absolute', top: 0, overflow: 'hidden', pointerEvents: 'box-none' },
  target: { position: 'absolute', left: -TARGET / 2, top: -TARGET / 2, width: TARGET, height: TARGET },
  ring: { position: 'absolute', pointerEvents: 'none' },
  controls: {
    position: 'absolute',
    bottom: 0,
    flexDirection: 'row',
    justifyContent: 'flex-end',
    gap: uiSize(8),
    padding: uiSize(8),
    pointerEvents: 'box-none',
  },
  round: {
    width: 40,
    height: 40,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderColor: '#ffffff66',
    borderRadius: 20,
    backgroundColor: '#0f1c28b3',
  },
  hint: {
    position: 'absolute',
    right: 50,
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(6),
    paddingHorizontal: uiSize(10),
    paddingVertical: uiSize(6),
    borderWidth: 1,
    borderRadius: uiSize(10),
    pointerEvents: 'none',
  },
  hintAbove: { bottom: 54 },
  hintBelow: { top: '100%', marginTop: 8 },
  hintText: { flexShrink: 1, fontSize: uiSize(13) },
});
