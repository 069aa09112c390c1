import { useState } from 'react';
import { Image, Pressable, StyleSheet, View } from 'react-native';
import { createKeptRecord } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { type PhotoPointTheme, photoPointSerif, usePhotoPointStyle } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { PhotoPointAction, PhotoPointFrame, photoFrameEdge } from '../look/controls';
import { PhotoPointIcon } from '../look/icon';
import { PhotoPointTexture } from '../look/texture';
import { PhotoPointBrand, PhotoPointHeaderFrame, PhotoPointTitle } from '../look/title';
import { PhotoPointCanvas, type PhotoPointCanvasProps } from './canvas';
import { canvasView } from './canvas-view';
import { Loupe } from './loupe';
import { type Direction, movedPoint, moves } from './moves';

type PhotoPointFullscreenProps = Omit<
  PhotoPointCanvasProps,
  'moving' | 'aspect' | 'maxHeight' | 'corner' | 'onExpand' | 'action'
> & {
  /** The point is to be put exactly where it belongs: there is a magnifier, and buttons for small steps. */
  isPrecise?: boolean;
  onClose: () => void;
};

/** How high the photo is at most, for its width. */
const heights: { [theme in PhotoPointTheme]?: number } = { field: 1.23, tracing: 1.23, lightbox: 1.23 };
const HINT = 'Передвиньте отметку на фото. Лупа покажет выбранное место крупнее.';

/** One photo over the whole window. */
export function PhotoPointFullscreen({ isPrecise = false, onClose, ...canvas }: PhotoPointFullscreenProps) {
  const { photo, point, number = 1, isPlaced = true, onPoint } = canvas;
  const look = usePhotoPointStyle();
  const { id, background, headerInk, ink } = look;
  const insets = useInsets();
  const [area, setArea] = useState({ width: 0, height: 0 });
  const [isWhole, setWhole] = useState(isPrecise);
  const [ratio, setRatio] = useState(photo.ratio || 1);
  const [moving] = useState(() => createKeptRecord(point));

  const edge = 2 * photoFrameEdge(id);
  const width = Math.max(1, area.width - edge);
  const room = Math.max(1, area.height - edge);
  const maxHeight = isPrecise ? room : Math.min(room, width * (heights[id] ?? Number.POSITIVE_INFINITY));
  const view = canvasView({ width, maxHeight, ratio, focus: point });
  const isActive = isPrecise && isPlaced && !!onPoint;
  const title = isPrecise ? `${t('Уточнить положение')} ${t('№{0}', [number])}` : t('Покажи где');
  const isFolder = id === 'tracing';
  return (
    <View
      testID="photo-point-fullscreen"
      aria-modal
      style={[styles.fill, { paddingBottom: insets.bottom + uiSize(8), backgroundColor: background }]}
    >
      <PhotoPointTexture kind="paper" opacity={id === 'lightbox' ? 0.27 : 1} />
      <PhotoPointHeaderFrame>
        <PhotoPointButton label={t('Уменьшить')} onPress={onClose}>
          <Icon name="back" size={23} color={headerInk} />
        </PhotoPointButton>
        {id === 'field' ? (
          <SectionText
            accessibilityRole="header"
            numberOfLines={1}
            adjustsFontSizeToFit
            style={[styles.title, { color: headerInk, fontFamily: photoPointSerif(id) }]}
          >
            {title}
          </SectionText>
        ) : (
          <PhotoPointBrand />
        )}
      </PhotoPointHeaderFrame>
      <View style={styles.column}>
        {id !== 'field' && (
          <PhotoPointTitle title={title} subtitle={id === 'lightbox' && isActive ? t(HINT) : undefined} />
        )}
        {isActive && (id === 'field' || isFolder) && (
          <SectionText style={[styles.hint, { color: ink }]}>{t(HINT)}</SectionText>
        )}
      </View>
      <View style={[styles.column, styles.area]} onLayout={({ nativeEvent }) => setArea(nativeEvent.layout)}>
        {area.width > 0 && (
          <PhotoPointFrame>
            <PhotoPointCanvas
              {...canvas}
              moving={moving}
              maxHeight={maxHeight}
              aspect={isWhole ? undefined : width / maxHeight}
              corner={id === 'tracing' || id === 'lightbox' ? 12 : 0}
              hidesPin={isActive && id !== 'workshop'}
            />
            {isActive && (
              <View style={[styles.over, photoFrameEdge(id) > 0 && styles.mounted]}>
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

const FINE_STEP = 0.005;

/** In most looks those for up and down come with a long press, or by a button of their own. */
function Arrows({ onMove }: { onMove: (direction: Direction) => void }) {
  const { id, ink, paper, line } = usePhotoPointStyle();
  const [isVertical, setVertical] = useState(id === 'workshop');
  const words: { [direction in Direction]?: string } =
    id === 'field' && !isVertical ? { left: `←  ${t('Левее')}`, right: `${t('Правее')}  →` } : {};
  const arrow = (direction: Direction) => (
    <Pressable
      key={direction}
      testID={`photo-point-move-${direction}`}
      accessibilityRole="button"
      accessibilityLabel={t(moves[direction].label)}
      onPress={() => onMove(direction)}
      onLongPress={id === 'workshop' ? undefined : () => setVertical(!isVertical)}
      style={[
        styles.arrow,
        words[direction] !== undefined && styles.wide,
        { backgroundColor: paper, borderColor: line },
      ]}
    >
      <SectionText style={[styles.sign, { color: ink, fontFamily: photoPointSerif(id) }]}>
        {words[direction] ?? moves[direction].sign}
      </SectionText>
    </Pressable>
  );
  return (
    <View style={[styles.column, styles.arrows]}>
      {arrow('left')}
      {isVertical && [arrow('up'), arrow('down')]}
      {id === 'lightbox' && !isVertical && (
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

const styles = StyleSheet.create({
  fill: { flex: 1 },
  whole: { width: '100%', height: '100%' },
  title: { flex: 1, fontSize: uiSize(21) },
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
