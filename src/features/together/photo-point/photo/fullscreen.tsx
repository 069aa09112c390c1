/*
 * Shows one photo over the window in one of two ways: for looking, with a switch between the whole
 * photo and a filled frame, or for placing the point exactly, with a magnifier and arrows. The
 * measured area gives the limits for the canvas, which draws the photo and handles the finger.
 * Canvas and magnifier share the `moving` record, so the magnifier follows a drag before the page
 * knows of it. Drops and arrow presses both end in the caller's `onPoint`.
 */
import { useState } from 'react';
import { Image, Pressable, StyleSheet, View } from 'react-native';
import { createKeptRecord } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { MOUNT_EDGE, PhotoPointAction, PhotoPointFrame } from '../look/controls';
import { PhotoPointIcon } from '../look/icon';
import { PhotoPointBackdrop } from '../look/texture';
import { PhotoPointHeaderFrame, PhotoPointHeaderTitle, PhotoPointTitle } from '../look/title';
import { PhotoPointCanvas, type PhotoPointCanvasProps } from './canvas';
import { canvasView } from './canvas-view';
import { Loupe } from './loupe';
import { type Direction, movedPoint, moves } from './moves';

/**
 * What is left out is either worked out here, as `moving`, `aspect`, `maxHeight` and `corner` are,
 * or not offered on this screen, as `onExpand` and `action`.
 */
type PhotoPointFullscreenProps = Omit<
  PhotoPointCanvasProps,
  'moving' | 'aspect' | 'maxHeight' | 'corner' | 'onExpand' | 'action'
> & {
  /** The point is to be put exactly where it belongs: there is a magnifier, and buttons for small steps. */
  isPrecise?: boolean;
  /**
   * Called by the back button and the one at the bottom alike. Each change has already gone to
   * `onPoint`, so closing neither saves nor undoes anything.
   */
  onClose: () => void;
};

const HINT = 'Передвиньте отметку на фото. Лупа покажет выбранное место крупнее.';

/** One photo over the whole window. */
export function PhotoPointFullscreen({ isPrecise = false, onClose, ...canvas }: PhotoPointFullscreenProps) {
  const { photo, point, number = 1, isPlaced = true, onPoint } = canvas;
  const { photo: look, loupe, header, backdrops, background, ink } = usePhotoPointLook();
  const insets = useInsets();
  // Zero until the first layout; the canvas is not mounted before that, as it would be fitted to
  // nothing.
  const [area, setArea] = useState({ width: 0, height: 0 });
  // Exact placing starts with the whole photo and has no button to change that. Looking starts
  // with the frame filled around the point.
  const [isWhole, setWhole] = useState(isPrecise);
  // The canvas keeps its own ratio. This one is for the magnifier's layer, whose picture reports
  // it, and both have to agree for the magnifier to lie over the right spot.
  const [ratio, setRatio] = useState(photo.ratio || 1);
  // Made once with the point of the first draw; from then on the canvas keeps it up to date.
  const [moving] = useState(() => createKeptRecord(point));

  // The mount takes its edge on both sides, in width and in height. Each rest is kept at 1 or
  // more, since the two are divided later.
  const edge = look.mount ? 2 * MOUNT_EDGE : 0;
  const width = Math.max(1, area.width - edge);
  const room = Math.max(1, area.height - edge);
  // `look.whole.height` is a share of the width, and without it only the room sets the limit. With
  // 400 × 700 of room and a share of 1.25, the photo gets 500.
  const maxHeight = isPrecise ? room : Math.min(room, width * (look.whole.height ?? Number.POSITIVE_INFINITY));
  // Repeats what the canvas works out for a whole photo, to give the magnifier's layer the same
  // size. It has no `aspect` because that layer appears only in exact placing.
  const view = canvasView({ width, maxHeight, ratio, focus: point });
  // All three are needed: without a placed point there is nothing to magnify, and without
  // `onPoint` nothing to move.
  const isActive = isPrecise && isPlaced && !!onPoint;
  const title = isPrecise ? `${t('Уточнить положение')} ${t('№{0}', [number])}` : t('Покажи где');
  const hint = isActive ? t(HINT) : undefined;
  // A frame that is not whole gets the shape of its room. With 400 × 500 that is an `aspect` of
  // 0.8: a photo of ratio 2 is drawn 1000 × 500, and 400 of its width show around the point. The
  // layer of the magnifier lies above the canvas but takes no touches, so the finger still reaches
  // the photo.
  return (
    <View
      testID="photo-point-fullscreen"
      aria-modal
      style={[styles.fill, { paddingBottom: insets.bottom + uiSize(8), backgroundColor: background }]}
    >
      <PhotoPointBackdrop>{backdrops.photo}</PhotoPointBackdrop>
      <PhotoPointHeaderFrame>
        <PhotoPointButton label={t('Уменьшить')} onPress={onClose}>
          <Icon name="back" size={23} color={header.ink} />
        </PhotoPointButton>
        <PhotoPointHeaderTitle title={title} />
      </PhotoPointHeaderFrame>
      <View style={styles.column}>
        <PhotoPointTitle title={title} subtitle={look.hint === 'strip' ? hint : undefined} />
        {hint && look.hint === 'page' && <SectionText style={[styles.hint, { color: ink }]}>{hint}</SectionText>}
      </View>
      <View style={[styles.column, styles.area]} onLayout={({ nativeEvent }) => setArea(nativeEvent.layout)}>
        {area.width > 0 && (
          <PhotoPointFrame>
            <PhotoPointCanvas
              {...canvas}
              moving={moving}
              maxHeight={maxHeight}
              aspect={isWhole ? undefined : width / maxHeight}
              corner={look.whole.corner}
              hidesPin={isActive && !!loupe}
            />
            {isActive && (
              <View style={[styles.over, look.mount && styles.mounted]}>
                <View style={{ width: view.width, height: view.height }}>
                  <Loupe moving={moving} photo={view} number={number}>
                    {photo.source ? (
                      <Image source={photo.source} resizeMode="stretch" style={styles.whole} />
                    ) : (
                      <LocalPicture uri={photo.url!} onRatio={setRatio} />
                    )}
                  </Loupe>
                </View>
              </View>
            )}
            {!isPrecise && (
              <PhotoPointButton
                id="photo-point-fullscreen-fit"
                label={t(isWhole ? 'На весь экран' : 'Без отметки')}
                onPress={() => setWhole(!isWhole)}
                style={styles.fit}
              >
                <PhotoPointIcon name={isWhole ? 'expand' : 'collapse'} color="#ffffff" />
              </PhotoPointButton>
            )}
          </PhotoPointFrame>
        )}
      </View>
      {isActive && <Arrows onMove={direction => onPoint(movedPoint(point, direction, FINE_STEP))} />}
      <View style={[styles.column, styles.end]}>
        <PhotoPointAction
          id="photo-point-fullscreen-done"
          label={t(isPrecise ? 'Готово' : 'Уменьшить')}
          icon={isPrecise ? undefined : 'collapse'}
          primary={isPrecise}
          run={onClose}
        />
      </View>
    </View>
  );
}

/**
 * A share of the photo, as the points are: 2 pixels on one that is 400 wide. Each press starts
 * from the `point` prop, so steps add up only as the caller passes the new point back.
 */
const FINE_STEP = 0.005;

/**
 * A row of small-step buttons. Left and right are there from the start; up and down are too with
 * `always`, and otherwise appear on a long press of an arrow or, with `button`, on a press of the
 * button in the middle.
 */
function Arrows({ onMove }: { onMove: (direction: Direction) => void }) {
  const { photo: look, ink, paper, line, titleFont } = usePhotoPointLook();
  const { vertical, hasWords } = look.arrows;
  const [isVertical, setVertical] = useState(vertical === 'always');
  // Words fit only while the row has no vertical arrows; once those open, left and right fall back
  // to their signs. Up and down have no words at all.
  const words: { [direction in Direction]?: string } =
    hasWords && !isVertical ? { left: `←  ${t('Левее')}`, right: `${t('Правее')}  →` } : {};
  // A long press that opens or closes the vertical arrows does not also move the point, since
  // `Pressable` then leaves out `onPress`. With `always` there is nothing to toggle, so no handler
  // is given.
  const arrow = (direction: Direction) => (
    <Pressable
      key={direction}
      testID={`photo-point-move-${direction}`}
      accessibilityRole="button"
      accessibilityLabel={t(moves[direction].label)}
      onPress={() => onMove(direction)}
      onLongPress={vertical === 'always' ? undefined : () => setVertical(!isVertical)}
      style={[
        styles.arrow,
        words[direction] !== undefined && styles.wide,
        { backgroundColor: paper, borderColor: line },
      ]}
    >
      <SectionText style={[styles.sign, { color: ink, fontFamily: titleFont }]}>
        {words[direction] ?? moves[direction].sign}
      </SectionText>
    </Pressable>
  );
  // The button in the middle goes away once it has opened the vertical arrows; a long press on an
  // arrow closes them and brings it back.
  return (
    <View style={[styles.column, styles.arrows]}>
      {arrow('left')}
      {isVertical && [arrow('up'), arrow('down')]}
      {vertical === 'button' && !isVertical && (
        <PhotoPointButton
          label={t('Сместить')}
          isExpanded={false}
          onPress={() => setVertical(true)}
          style={[styles.arrow, { backgroundColor: paper, borderColor: line }]}
        >
          <SectionText style={[styles.sign, { color: ink }]}>{t('Сместить')}</SectionText>
        </PhotoPointButton>
      )}
      {arrow('right')}
    </View>
  );
}

/**
 * `over` needs its `pointerEvents: 'none'`: it covers the whole canvas and would otherwise catch
 * each drag. `fit` is round as its radius of 22 is half of 44.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  whole: { width: '100%', height: '100%' },
  column: { alignSelf: 'center', width: '100%', maxWidth: 600 },
  hint: { paddingHorizontal: uiSize(14), paddingTop: uiSize(10), fontSize: uiSize(15) },
  area: { flex: 1, justifyContent: 'center', marginVertical: uiSize(8) },
  over: { ...StyleSheet.absoluteFill, alignItems: 'center', pointerEvents: 'none' },
  mounted: { top: uiSize(8) },
  fit: {
    position: 'absolute',
    right: 14,
    bottom: 12,
    width: 44,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 22,
    backgroundColor: '#0f1c28b3',
  },
  arrows: {
    flexDirection: 'row',
    justifyContent: 'center',
    gap: uiSize(10),
    paddingHorizontal: uiSize(12),
    paddingBottom: uiSize(8),
  },
  arrow: {
    minWidth: uiSize(65),
    minHeight: uiSize(46),
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: uiSize(12),
    borderWidth: 1,
    borderRadius: uiSize(12),
  },
  // Those with words share what the others leave.
  wide: { flex: 1 },
  sign: { fontSize: uiSize(18), fontWeight: '700' },
  end: { paddingHorizontal: uiSize(12) },
});
