/*
 * Draws a map from square pictures, with a pin on the point and, if interactive, buttons and a
 * finger surface. LocationMap owns the centre and the zoom; Surface turns touches into a new
 * MapView and hands it up, and Tiles and PinOn draw from the same view, so pin and pictures stay
 * together. Tile failures travel up as well, and bring a notice and a later reload.
 */
import { type ReactNode, useReducer, useState } from 'react';
import { type GestureResponderEvent, Image, type LayoutRectangle, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Place } from '@/model/messages/place-text';
import { MAP_SITES } from '@/net/deployment';
import { chooseWebLink } from '@/screens/message/links/open-web-link';
import { linkProps } from '@/ui/kit/controls/link-props';
import { useServerReturn } from '@/ui/kit/hooks/server-return';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useExcludeSwipeReply } from '@/ui/kit/windows/swipe-back';
import { memo } from '@/ui/theme/look';
import { locationFontSize } from '../text-size';
import { Pin } from './glyphs';
import { boundZoom, createMapGesture, type MapView } from './map-gesture';
import { type MapPoint, mapPixel, TILE_SIZE, visibleMapTiles, worldSize } from './tile-math';

type LocationMapProps = {
  /**
   * Compared by latitude, longitude and accuracy, so a new object with the same numbers doesn't
   * draw the map anew.
   */
  point: Place;
  /** Fingers move it. Else it takes no touches: they are for what lies around. */
  interactive?: boolean;
  /** It fills what it is given. */
  fullScreen?: boolean;
};

const HEIGHT = uiSize(230);
const FIRST_ZOOM = 15;
const PIN = 30;
/** The grid of the tiles begins anew after so many: further out, a browser can't place them exactly. */
const LONGEST_GRID = 64;
/** The servers of maps want to know who asks. */
const HEADERS = { 'User-Agent': 'Rivu/1.0 (mobile map)' };

/** The map around a point, which it follows until somebody moves it. */
export const LocationMap = memo(
  function LocationMap({ point, interactive = true, fullScreen = false }: LocationMapProps) {
    // A guess for the first drawing; onLayout then puts the real size here, from which Tiles works
    // out what to cover.
    const [box, setBox] = useState<Pick<LayoutRectangle, 'width' | 'height'>>({ width: 320, height: HEIGHT });
    // Undefined as long as the map follows the point. A finger movement sets it, and from then on
    // a new point moves the pin but not the map.
    const [moved, setMoved] = useState<MapPoint>();
    const [zoom, setZoom] = useState(FIRST_ZOOM);
    const [hasFailed, setFailed] = useState(false);
    // A map that lacks pictures is drawn anew once there is a network.
    const [attempt, loadAgain] = useReducer((count: number) => count + 1, 0);
    // The count is the key of Tiles: a higher one mounts all pictures again, which makes them load
    // anew.
    useServerReturn(hasFailed, loadAgain);
    const shown = { centre: moved ?? point, zoom };
    const show = (next: MapView) => {
      setMoved(next.centre);
      setZoom(next.zoom);
    };
    // Forgets the centre but keeps the zoom, and the map follows the point again.
    const comeBack = useSteadyHandler(() => setMoved(undefined));
    // The buttons leave the centre alone, so zooming with them doesn't end the following. At zoom
    // 18.5 a press on plus gives 19, the nearest that boundZoom allows.
    const draw = useSteadyHandler((by: number) => setZoom(boundZoom(zoom + by)));
    return (
      <View
        onLayout={({ nativeEvent: { layout } }) => setBox(layout)}
        style={[styles.map, fullScreen ? styles.full : styles.card, !interactive && styles.untouchable]}
      >
        <Surface shown={shown} onMove={interactive ? show : undefined}>
          <Tiles key={attempt} shown={shown} {...box} onFailure={setFailed} />
          <PinOn point={point} shown={shown} {...box} />
        </Surface>
        {hasFailed && <SectionText style={styles.failure}>{t('Карта не загрузилась')}</SectionText>}
        <SectionText
          {...(interactive && linkProps(() => chooseWebLink(MAP_SITES.copyright)))}
          style={[styles.attribution, !fullScreen && styles.besideCorner]}
        >
          © OpenStreetMap
        </SectionText>
        {interactive && <Controls isLarge={fullScreen} onReturn={comeBack} onZoom={draw} />}
      </View>
    );
  },
  (before, now) =>
    before.interactive === now.interactive &&
    before.fullScreen === now.fullScreen &&
    (['latitude', 'longitude', 'accuracy'] as const).every(part => before.point[part] === now.point[part]),
);

type SurfaceProps = {
  shown: MapView;
  /**
   * Undefined for a map that fingers don't move; Surface then sets no touch handlers at all.
   */
  onMove: ((next: MapView) => void) | undefined;
  children: ReactNode;
};

/** What fingers move. Nothing around it scrolls, swipes or grows meanwhile. */
function Surface({ shown, onMove, children }: SurfaceProps) {
  const excludeSwipe = useExcludeSwipeReply();
  // The gesture remembers where the fingers began, so one object has to last through all drawings.
  // React calls createMapGesture once, for the first.
  const [gesture] = useState(createMapGesture);
  const move = ({ nativeEvent: { touches } }: GestureResponderEvent) => {
    // Page coordinates will do, as the gesture looks at how the fingers moved and not at where the
    // map lies. A third finger is ignored.
    const fingers = touches.slice(0, 2).map(({ pageX, pageY }) => ({ x: pageX, y: pageY }));
    if (!fingers.length) return;
    const next = gesture.move(fingers, shown);
    // When the number of fingers changes, the gesture gives back the very object it got. Thus a
    // mere touch sets no centre, and the map goes on following the point.
    if (next !== shown) onMove?.(next);
  };
  const handlers = onMove && {
    onStartShouldSetResponder: () => true,
    onMoveShouldSetResponder: () => true,
    onResponderGrant(event: GestureResponderEvent) {
      excludeSwipe?.();
      // Drops a grip that may be left from before, so that the move below takes the present view
      // as its start.
      gesture.end();
      move(event);
      // This answer is what holds back a phone's lists.
      return true;
    },
    onResponderStart: move,
    onResponderMove: move,
    onResponderRelease: gesture.end,
    // Once the map has the fingers, a list around it can't take them over in the middle of a drag.
    onResponderTerminationRequest: () => false,
    onResponderTerminate: gesture.end,
  };
  return (
    <View {...handlers} style={[StyleSheet.absoluteFill, onMove && styles.surface]}>
      {children}
    </View>
  );
}

type TilesProps = { shown: MapView; width: number; height: number; onFailure: (hasFailed: boolean) => void };

/** The pictures lie in a grid that moves as one: while the map does, only those at its edges come and go. */
function Tiles({ shown: { centre, zoom }, width, height, onFailure }: TilesProps) {
  const tiles = visibleMapTiles(centre.latitude, centre.longitude, zoom, width, height);
  const [first] = tiles;
  const report = useSteadyHandler(onFailure);
  // The grid is placed by its first tile, the upper left one; without it there is nothing to
  // place.
  if (!first) return null;
  // Tiles are laid out from the last multiple of 64. With first column 19807 the grid begins at
  // 19776, and that tile lies 31 × 256 = 7936 from its left edge, rather than some five million.
  const column = first.column - (first.column % LONGEST_GRID);
  const row = first.row - (first.row % LONGEST_GRID);
  // Shifts the grid so that the first tile lands on its left and top, then scales it. At zoom 15.5
  // a tile of 256 is drawn about 362 wide.
  const place = [
    { translateX: first.left - (first.column - column) * first.size },
    { translateY: first.top - (first.row - row) * first.size },
    { scale: first.size / TILE_SIZE },
  ];
  return (
    <View style={[styles.grid, { transform: place }]}>
      {tiles.map(tile => (
        <Tile
          key={tile.key}
          url={tile.url}
          left={(tile.column - column) * TILE_SIZE}
          top={(tile.row - row) * TILE_SIZE}
          onFailure={report}
        />
      ))}
    </View>
  );
}

type TileProps = { url: string; left: number; top: number; onFailure: TilesProps['onFailure'] };

/**
 * While the map moves, left and top stay the same until the grid begins anew, so it is the
 * transform of the grid that changes and not the tiles.
 */
const Tile = memo(function Tile({ url, left, top, onFailure }: TileProps) {
  return (
    <Image
      source={{ uri: url, headers: HEADERS }}
      onLoad={() => onFailure(false)}
      onError={() => onFailure(true)}
      style={[styles.tile, { left, top }]}
    />
  );
});

function PinOn({ point, shown: { centre, zoom }, width, height }: Omit<TilesProps, 'onFailure'> & { point: Place }) {
  // Both are pixels on the world map at the same zoom, so their difference is the distance on the
  // screen.
  const [at, middle] = [point, centre].map(({ latitude, longitude }) => mapPixel(latitude, longitude, zoom));
  const world = worldSize(zoom);
  let aside = at!.x - middle!.x;
  // Around the world it may be nearer the other way.
  if (aside > world / 2) aside -= world;
  // At zoom 2 the world is 1024 wide. A point at longitude 179 seen from −179 is first about 1018
  // to the right; less 1024, it is 6 to the left.
  if (aside < -world / 2) aside += world;
  // The pin is placed by its upper left corner: half its width to the left and its full height up
  // bring the middle of its lower edge onto the point.
  const x = width / 2 + aside - uiSize(PIN / 2);
  const y = height / 2 + at!.y - middle!.y - uiSize(PIN);
  return (
    <View style={[styles.pin, { transform: [{ translateX: x }, { translateY: y }] }]}>
      <Pin size={PIN} />
    </View>
  );
}

type ControlsProps = { isLarge: boolean; onReturn: () => void; onZoom: (by: number) => void };

/**
 * Lies beside Surface and not within it, so a press on a button doesn't begin a drag.
 */
const Controls = memo(function Controls({ isLarge, onReturn, onZoom }: ControlsProps) {
  const size = uiSize(isLarge ? 48 : 38);
  const sign = { fontSize: locationFontSize(isLarge ? 29 : 24), color: '#172b3d' };
  const button = (label: string, press: () => void, children: ReactNode) => (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      onPress={press}
      style={({ pressed }) => [styles.control, { width: size, height: size }, pressed && styles.pressed]}
    >
      {children}
    </Pressable>
  );
  return (
    <View style={styles.controls}>
      {button(t('Вернуться к точке'), onReturn, <Pin size={isLarge ? 26 : 20} />)}
      {button(t('Приблизить карту'), () => onZoom(1), <SectionText style={sign}>+</SectionText>)}
      {button(t('Отдалить карту'), () => onZoom(-1), <SectionText style={sign}>−</SectionText>)}
    </View>
  );
});

/**
 * The grid has no size of its own, so its scale works from the upper left corner, as the sums in
 * Tiles expect. The extra padding of besideCorner keeps the attribution clear of the card's round
 * corner.
 */
const styles = StyleSheet.create({
  map: { overflow: 'hidden', backgroundColor: '#e9e5dc' },
  card: { width: '100%', height: HEIGHT, borderRadius: uiSize(18) },
  full: { flex: 1 },
  untouchable: { pointerEvents: 'none' },
  // Else a browser would take the fingers itself.
  surface: { touchAction: 'none', userSelect: 'none', cursor: 'grab' } as object,
  grid: { position: 'absolute', left: 0, top: 0, width: 0, height: 0, pointerEvents: 'none' },
  tile: { position: 'absolute', width: TILE_SIZE, height: TILE_SIZE },
  pin: { position: 'absolute', left: 0, top: 0, pointerEvents: 'none' },
  failure: {
    position: 'absolute',
    left: uiSize(10),
    bottom: uiSize(10),
    paddingHorizontal: uiSize(8),
    paddingVertical: uiSize(4),
    borderRadius: uiSize(8),
    overflow: 'hidden',
    backgroundColor: '#ffffffdd',
    fontSize: locationFontSize(12),
    color: '#172b3d',
  },
  attribution: {
    position: 'absolute',
    right: 0,
    bottom: 0,
    padding: uiSize(3),
    backgroundColor: '#ffffffb3',
    fontSize: locationFontSize(9),
    color: '#33475a',
  },
  besideCorner: { paddingRight: uiSize(9) },
  controls: { position: 'absolute', top: uiSize(10), right: uiSize(10), gap: uiSize(6) },
  control: {
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(12),
    backgroundColor: '#ffffff',
    boxShadow: '0 1px 4px #10243a33',
  },
  pressed: { opacity: 0.6 },
});
