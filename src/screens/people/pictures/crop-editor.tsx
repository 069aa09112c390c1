/*
 * Lets people choose a part of a photo by dragging, pinching or pressing zoom buttons, and hands
 * back that part as a rectangle in points of the photo. The state is one `PhotoCrop`, a zoom and a
 * middle in fractions, so it doesn't depend on the size of the frame. Touch events become small
 * steps in `useCropTouch`; the editor runs them through the functions of `crop-geometry`, which
 * keep the part inside the photo. The layout of the photo is then worked out anew from the crop at
 * each drawing. Nothing can be moved or confirmed until the room is measured and the picture is
 * shown.
 */
import { useRef, useState } from 'react';
import { type GestureResponderEvent, type LayoutChangeEvent, Pressable, StyleSheet, View } from 'react-native';
import type { Size } from '@/basics/fitted-size';
import { t } from '@/core/i18n/language';
import { useScreenInsets } from '@/platform/window-frame';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { Button } from '@/ui/kit/controls/button';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { focusInto } from '@/ui/kit/keyboard/focus';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import {
  cropPhotoRect,
  initialPhotoCrop,
  PHOTO_CROP_ASPECT,
  PHOTO_CROP_MAX_ZOOM,
  type PhotoCrop,
  type PhotoCropRect,
  type PhotoVariant,
  panPhotoCrop,
  photoCropLayout,
  zoomPhotoCrop,
} from './crop-geometry';
import type { PhotoCropAsset } from './pick-photo';

/**
 * These are keys for `t`, translated when the title is drawn, so the language isn't fixed on
 * loading.
 */
const TITLES: { readonly [Variant in PhotoVariant]: string } = {
  avatar: 'Настроить аватарку',
  cover: 'Настроить обложку',
  wallpaper: 'Обои чата',
};
/**
 * Stands until the first layout. It makes the frame 0 wide, and the frame with its photo isn't
 * drawn yet.
 */
const noSize: Size = { width: 0, height: 0 };

type PhotoCropEditorProps = {
  asset: PhotoCropAsset;
  variant: PhotoVariant;
  /** Called once: with the chosen part, or null when the user gave up. */
  onResult: (part: PhotoCropRect | null) => void;
};

/** A window in which people move and zoom a photo until the frame shows what they want of it. */
export function PhotoCropEditor({ asset, variant, onResult }: PhotoCropEditorProps) {
  const insets = useScreenInsets();
  const [crop, setCrop] = useState(initialPhotoCrop);
  const [picture, setPicture] = useState<'loading' | 'shown' | 'failed'>('loading');
  const [room, setRoom] = useState(noSize);
  const [isOpen, setOpen] = useState(true);
  const bar = useRef<View>(null);
  const frame = frameSize(room, variant);
  // Guards touches, zoom buttons and the confirming button alike. Cancelling doesn't depend on it,
  // so people can leave even when the photo fails to load.
  const isReady = isOpen && picture === 'shown' && frame.width > 0;

  // Cancelling, the system's request to close and confirming all end here. Once the window is
  // drawn as closed, further calls give no second result.
  const close = (part: PhotoCropRect | null) => {
    if (!isOpen) return;
    setOpen(false);
    onResult(part);
  };
  const touch = useCropTouch((step: TouchStep) => {
    if (!isReady) return;
    // Two moves can come before the first is drawn.
    setCrop(known => {
      // Panning comes first: it brings what was under the fingers to their new middle. The zoom
      // then holds just that spot in place, since `step.x` and `step.y` are measured after the
      // move.
      const moved = panPhotoCrop(asset, variant, known, step.dx, step.dy, frame);
      if (step.scale === 1) return moved;
      // As fractions of the frame, which is what `zoomPhotoCrop` expects: 75 points into a frame
      // of 300 gives 0.25.
      const focus = { x: step.x / frame.width, y: step.y / frame.height };
      return zoomPhotoCrop(asset, variant, moved, moved.zoom * step.scale, focus);
    });
  });
  // Without a focus the zoom goes around the middle of the frame. The buttons pass 1.25 and 0.8,
  // whose product is 1, so a step in and a step out cancel each other unless a limit cuts one
  // short.
  const zoomBy = (factor: number) => setCrop(zoomPhotoCrop(asset, variant, crop, crop.zoom * factor));
  // The avatar's frame is square, so half its width makes a circle. That is for the eye alone: the
  // part handed back remains a rectangle.
  const corners = { borderRadius: variant === 'avatar' ? frame.width / 2 : uiSize(12) };

  return (
    <SequencedModal
      visible={isOpen}
      animationType="fade"
      edgeToEdgeBarStyle="light-content"
      onRequestClose={() => close(null)}
      onShow={() => focusInto(bar.current)}
    >
      <View aria-modal style={[styles.page, { paddingTop: insets.top, paddingBottom: insets.bottom + uiSize(12) }]}>
        <View ref={bar} style={styles.bar}>
          <Tool label={t('Отмена')} onPress={() => close(null)} />
          <SectionText accessibilityRole="header" numberOfLines={1} style={styles.title}>
            {t(TITLES[variant])}
          </SectionText>
        </View>
        <SectionText style={styles.hint}>{t('Перемещайте фото и меняйте масштаб двумя пальцами.')}</SectionText>
        <View onLayout={({ nativeEvent }: LayoutChangeEvent) => setRoom(nativeEvent.layout)} style={styles.room}>
          {frame.width > 0 && (
            <View
              accessibilityLabel={t('Область кадрирования')}
              {...touch}
              style={[styles.frame, frame, corners, noBrowserGestures]}
            >
              <View style={[styles.photo, photoCropLayout(asset, variant, crop, frame)]}>
                <LocalPicture
                  uri={asset.uri}
                  onRatio={() => setPicture('shown')}
                  onFailure={() => setPicture('failed')}
                />
              </View>
              <View style={[StyleSheet.absoluteFill, styles.outline, corners]} />
            </View>
          )}
        </View>
        {picture === 'failed' && (
          <SectionText accessibilityRole="alert" style={styles.error}>
            {t('Не удалось прочитать фото.')}
          </SectionText>
        )}
        <ZoomTools crop={crop} isReady={isReady} onZoom={zoomBy} onReset={() => setCrop(initialPhotoCrop())} />
        <View style={styles.wide}>
          <Button disabled={!isReady} onPress={() => close(cropPhotoRect(asset, variant, crop))}>
            {t('Использовать фото')}
          </Button>
        </View>
      </View>
    </SequencedModal>
  );
}

type ZoomToolsProps = { crop: PhotoCrop; isReady: boolean; onZoom: (factor: number) => void; onReset: () => void };

/**
 * At either end of the range the matching button is switched off, while resetting stays possible.
 * The percentage is rounded for display only: two steps in from 1 give 1.5625, shown as 156%.
 */
function ZoomTools({ crop: { zoom }, isReady, onZoom, onReset }: ZoomToolsProps) {
  const percent = `${Math.round(zoom * 100)}%`;
  return (
    <View style={styles.tools}>
      <Tool label={t('Уменьшить фото')} text="−" disabled={!isReady || zoom <= 1} onPress={() => onZoom(0.8)} />
      <SectionText accessibilityLiveRegion="polite" style={styles.percent}>
        {percent}
      </SectionText>
      <Tool
        label={t('Увеличить фото')}
        text="+"
        disabled={!isReady || zoom >= PHOTO_CROP_MAX_ZOOM}
        onPress={() => onZoom(1.25)}
      />
      <Tool label={t('Сбросить кадрирование')} text={t('Сбросить')} disabled={!isReady} onPress={onReset} />
    </View>
  );
}

type ToolProps = { label: string; text?: string; disabled?: boolean; onPress: () => void };

/**
 * `label` is what a screen reader says, so signs such as "+" get words. Without `text` the label
 * is shown too.
 */
function Tool({ label, text = label, disabled = false, onPress }: ToolProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.tool, (pressed || disabled) && styles.faded]}
    >
      <SectionText style={styles.toolText}>{text}</SectionText>
    </Pressable>
  );
}

/** As large as the room between the texts allows. */
function frameSize(room: Size, variant: PhotoVariant): Size {
  const aspect = PHOTO_CROP_ASPECT[variant];
  const most = variant === 'cover' ? 720 : 360;
  // Leaves 32 points free across and 24 down, with a ceiling for large windows. A room of 390 by
  // 500 gives the avatar min(358, 476, 360) = 358, and the wallpaper min(358, 267.75, 360) =
  // 267.75, which makes it 476 high. Before the first layout the sum is negative, and the lower
  // bound turns it into 0.
  const width = Math.max(0, Math.min(room.width - 32, (room.height - 24) * aspect, most));
  return { width, height: width / aspect };
}

/** From one touch event to the next: how far the fingers went and spread, and where in the frame they are. */
type TouchStep = { dx: number; dy: number; scale: number; x: number; y: number };
/**
 * One touch event boiled down: the middle of the fingers, their number and how far the first two
 * are apart.
 */
type TouchPoint = { pageX: number; pageY: number; fingers: number; distance: number };

/**
 * Returns the responder props for the frame. The last point is kept in a ref, since it changes
 * with each event and needs no drawing.
 */
function useCropTouch(onStep: (step: TouchStep) => void) {
  const last = useRef<TouchPoint>(undefined);
  /** Where the frame begins on the page. */
  const corner = useRef({ x: 0, y: 0 });
  // The responder below is built once and keeps this handler, so the handler has to reach the
  // `onStep` of the latest drawing, with its current frame and readiness.
  const move = useSteadyHandler((event: GestureResponderEvent) => {
    const before = last.current;
    const point = touchPoint(event);
    // Stored before the check below, so that after a finger is added or lifted the next event is
    // measured from here.
    last.current = point;
    // A finger more or less moves the middle: that is no movement.
    if (!before || before.fingers !== point.fingers) return;
    // A distance of 0 can't be divided by. Fingers going from 100 to 120 points apart give a scale
    // of 1.2.
    const isPinch = point.fingers > 1 && before.distance > 0;
    onStep({
      dx: point.pageX - before.pageX,
      dy: point.pageY - before.pageY,
      scale: isPinch ? point.distance / before.distance : 1,
      x: point.pageX - corner.current.x,
      y: point.pageY - corner.current.y,
    });
  });
  const [responder] = useState(() => {
    // Forgets the last point; otherwise the next touch would count the way from the old place as
    // movement.
    const end = () => {
      last.current = undefined;
    };
    return {
      onStartShouldSetResponder: () => true,
      onMoveShouldSetResponder: () => true,
      // Keeps the gesture until the fingers are lifted, even if a surrounding view asks for it.
      onResponderTerminationRequest: () => false,
      onResponderGrant: (event: GestureResponderEvent) => {
        const { pageX, pageY, locationX, locationY } = event.nativeEvent;
        // Later on, a phone tells the place on whatever lies under the finger then.
        corner.current = { x: pageX - locationX, y: pageY - locationY };
        last.current = touchPoint(event);
      },
      onResponderMove: move,
      onResponderRelease: end,
      onResponderTerminate: end,
    };
  });
  return responder;
}

function touchPoint({ nativeEvent }: GestureResponderEvent): TouchPoint {
  // Without a list of touches the event itself serves as the single one, so the mean never divides
  // by 0.
  const touches = nativeEvent.touches?.length ? nativeEvent.touches : [nativeEvent];
  const mean = (member: 'pageX' | 'pageY') => touches.reduce((sum, touch) => sum + touch[member], 0) / touches.length;
  const [one, other] = touches;
  // Touches at (100, 200) and (160, 280) give the middle (130, 240) and a distance of 100. A third
  // finger shifts the middle but not the distance.
  return {
    pageX: mean('pageX'),
    pageY: mean('pageY'),
    fingers: touches.length,
    distance: one && other ? Math.hypot(one.pageX - other.pageX, one.pageY - other.pageY) : 0,
  };
}

// Else the page would scroll and zoom under the fingers.
const noBrowserGestures = { touchAction: 'none' } as object;

/**
 * The colours are written out rather than taken from the theme, so the page stays dark in any of
 * them. `pointerEvents: 'none'` on the photo and the outline matters to `useCropTouch`, which
 * relies on touches landing on the frame itself.
 */
const styles = StyleSheet.create({
  page: { flex: 1, backgroundColor: '#101923' },
  bar: { flexDirection: 'row', alignItems: 'center', minHeight: uiSize(52), paddingHorizontal: uiSize(8) },
  title: { flex: 1, paddingRight: uiSize(12), fontSize: uiSize(17), fontWeight: '600', color: '#ffffff' },
  hint: {
    paddingHorizontal: uiSize(20),
    fontSize: uiSize(14),
    lineHeight: uiSize(20),
    textAlign: 'center',
    color: '#c9d6e2',
  },
  room: { flex: 1, minHeight: 0, alignItems: 'center', justifyContent: 'center' },
  frame: { overflow: 'hidden', backgroundColor: '#000000' },
  photo: { position: 'absolute', pointerEvents: 'none' },
  outline: { borderWidth: 1, borderColor: '#ffffff', pointerEvents: 'none' },
  error: { padding: uiSize(12), fontSize: uiSize(15), textAlign: 'center', color: '#ffb4bd' },
  tools: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(8),
    paddingVertical: uiSize(10),
  },
  percent: { minWidth: uiSize(56), fontSize: uiSize(15), textAlign: 'center', color: '#ffffff' },
  tool: { minWidth: uiSize(44), minHeight: 44, alignItems: 'center', justifyContent: 'center', padding: uiSize(10) },
  toolText: { fontSize: uiSize(17), color: '#ffffff' },
  faded: { opacity: 0.4 },
  wide: { width: '100%', maxWidth: uiSize(420), alignSelf: 'center', paddingHorizontal: uiSize(16) },
});
