/*
 * Fits the photo into the measured area and puts the regions over it, where they can be switched
 * or drawn. Places are kept as shares of the photo from 0 to 1, and become lengths on the screen
 * only when they are laid out. The picture reports through `shown` or `notShown` whether it can be
 * seen, and editing stays locked until it can. A drag lives in `DrawingArea` alone until the
 * finger lifts; only then does `editing.draw` get the rectangle.
 */
import { type ReactNode, useRef, useState } from 'react';
import { type GestureResponderEvent, Pressable, StyleSheet, View } from 'react-native';
import type { Size } from '@/basics/fitted-size';
import { within } from '@/basics/within';
import { t } from '@/core/i18n/language';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { type CleanCopyEditing, type CleanCopyState, isEditable } from './editing';
import { type CleanCopyRect, normalizeCleanCopyRect } from './rectangles';
import { regionName } from './region-names';

type PhotoAreaProps = { editing: CleanCopyEditing; state: CleanCopyState };

/** The photo as large as there is room, with what is covered on it. */
export function PhotoArea({ editing, state }: PhotoAreaProps) {
  // Zero until the first layout, and the photo is not rendered while the width is 0, so no share
  // is divided by zero.
  const [area, setArea] = useState<Size>({ width: 0, height: 0 });
  const { photo, phase, isDrawing } = state;
  const ratio = photo ? photo.width / photo.height : 1;
  // The width is limited by the area or by its height, whichever is tighter. A photo of 2048 by
  // 1536 has the ratio 4/3: in an area of 400 by 600 it becomes 400 by 300, in one of 400 by 150
  // it becomes 200 by 150.
  const width = Math.min(area.width, area.height * ratio);
  const size = { width, height: width / ratio };
  return (
    <View
      testID="clean-copy-image-area"
      role="group"
      aria-label={t(isDrawing ? 'Фото: проведите для выделения области' : 'Предпросмотр чистой копии')}
      onLayout={({ nativeEvent }) => setArea(nativeEvent.layout)}
      style={[styles.area, { backgroundColor: colors.background }]}
    >
      {!photo && (
        <SectionText testID="clean-copy-loading" style={[styles.text, { color: colors.muted }]}>
          {t(phase === 'loading' ? 'Готовим изображение…' : 'Не удалось открыть фото. Попробуйте JPG или PNG.')}
        </SectionText>
      )}
      {photo && width > 0 && (
        <DrawingArea editing={editing} state={state} size={size}>
          <View testID="clean-copy-image" style={[StyleSheet.absoluteFill, styles.untouchable]}>
            <LocalPicture uri={photo.previewUri} onRatio={editing.shown} onFailure={editing.notShown} />
          </View>
          <Regions editing={editing} state={state} size={size} />
        </DrawingArea>
      )}
    </View>
  );
}

/**
 * `size` is that of the photo on the screen, not of the area around it nor of the photo in pixels.
 */
type InPhotoProps = PhotoAreaProps & { size: Size };

/** Takes the finger while places are being drawn, and keeps it until it leaves the screen. */
function DrawingArea({ editing, state, size, children }: InPhotoProps & { children: ReactNode }) {
  /** Where the photo begins on the page, and where on the photo the drag began. */
  const drag = useRef<{ left: number; top: number; x: number; y: number }>(undefined);
  // Kept here, so that the moves of a finger neither notify the watchers of `editing` nor fill its
  // undo steps.
  const [draft, setDraft] = useState<CleanCopyRect>();
  const isDrawing = state.isDrawing && isEditable(state);
  const end = () => {
    drag.current = undefined;
    setDraft(undefined);
  };
  // Works with page positions, which do not depend on the element under the finger. With the photo
  // 300 wide and 50 from the left, a drag begun at the share 0.5 and now at page 290 gives 240 /
  // 300 - 0.5 = 0.3. Beyond the edge the share stops at 0 or 1. A drag to the left or upwards
  // gives a negative side, which is normalized.
  const rectTo = ({ nativeEvent: { pageX, pageY } }: GestureResponderEvent) => {
    // Without a grant, or after `end`, there is no beginning to measure from.
    if (!drag.current) return undefined;
    const { left, top, x, y } = drag.current;
    const width = share(pageX - left, size.width) - x;
    const height = share(pageY - top, size.height) - y;
    return normalizeCleanCopyRect({ x, y, width, height });
  };
  return (
    <View
      onStartShouldSetResponder={() => isDrawing}
      onResponderGrant={({ nativeEvent: { pageX, pageY, locationX, locationY } }) => {
        const [x, y] = [share(locationX, size.width), share(locationY, size.height)];
        // Page position minus position in the view gives the corner of the photo. That needs the
        // touch to land on this view itself, which is why the picture and the regions take no
        // touches while drawing.
        drag.current = { left: pageX - locationX, top: pageY - locationY, x, y };
        setDraft(undefined);
      }}
      onResponderMove={event => setDraft(rectTo(event))}
      onResponderRelease={event => {
        // Must come before `end`, which clears the beginning that `rectTo` reads. `size` goes
        // along so that `draw` can tell a tap from a drag by its length on the screen.
        editing.draw(rectTo(event), size);
        end();
      }}
      onResponderTerminationRequest={() => false}
      onResponderTerminate={end}
      style={[size, isDrawing && (styles.drawing as object)]}
    >
      {children}
      {isDrawing && draft && <View style={[styles.draft, placeOf(draft, size)]} />}
    </View>
  );
}

/**
 * While drawing, the layer lets touches through to `DrawingArea`. Otherwise only the regions take
 * them, and not the space between. Where regions overlap, the later one lies on top and gets the
 * press.
 */
function Regions({ editing, state, size }: InPhotoProps) {
  const { regions, isDrawing } = state;
  const disabled = !isEditable(state) || isDrawing;
  return (
    <View style={[StyleSheet.absoluteFill, isDrawing ? styles.untouchable : styles.passing]}>
      {regions.map((region, index) => (
        <Pressable
          key={region.id}
          testID={`clean-copy-mask-${region.id}`}
          {...choiceProps('checkbox', region.selected)}
          accessibilityLabel={regionName(region, index)}
          disabled={disabled}
          onPress={() => editing.toggle(region.id)}
          style={[
            region.selected ? styles.covered : [styles.open, { borderColor: colors.blue }],
            placeOf(region.rect, size),
          ]}
        />
      ))}
    </View>
  );
}

/**
 * A length as a share of the whole, held between 0 and 1: of 300, a length of 330 gives 1 and -10
 * gives 0.
 */
const share = (length: number, whole: number) => within(length / whole, 0, 1);

/**
 * The way back from shares to lengths: an `x` of 0.1 is 30 on a photo 300 wide. After a turn of
 * the phone the same region thus still covers the same part of the photo.
 */
const placeOf = ({ x, y, width, height }: CleanCopyRect, size: Size) => ({
  left: x * size.width,
  top: y * size.height,
  width: width * size.width,
  height: height * size.height,
});

/**
 * A selected region is opaque black, as the draft is. One that is switched off has a dashed border
 * and a faint tint, so the photo under it can still be seen.
 */
const styles = StyleSheet.create({
  area: { flex: 1, minHeight: 120, alignItems: 'center', justifyContent: 'center', overflow: 'hidden' },
  text: { padding: uiSize(16), fontSize: uiSize(15), textAlign: 'center' },
  untouchable: { pointerEvents: 'none' },
  passing: { pointerEvents: 'box-none' },
  // The page must not scroll under the finger, nor be selected by a mouse.
  drawing: { touchAction: 'none', userSelect: 'none', cursor: 'crosshair' } as object,
  covered: { position: 'absolute', borderWidth: 1, borderColor: '#000000', backgroundColor: '#000000' },
  open: { position: 'absolute', borderWidth: 2, borderStyle: 'dashed', backgroundColor: '#288bd522' },
  draft: {
    position: 'absolute',
    borderWidth: 1,
    borderColor: '#ffffff',
    backgroundColor: '#000000',
    pointerEvents: 'none',
  },
});
