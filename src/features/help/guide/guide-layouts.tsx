/*
 * Places the tiles of a scene in rows, panels and captions. A layout knows only numbers: it calls
 * tile with one, and the caller finds the control and draws it. Scenes without an entry in
 * layouts, such as media and settings, fall back to rows of two. The small components below only
 * decorate and can't be pressed.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { language } from '@/core/i18n/language';
import { brandName } from '@/ui/kit/brand/brand-name';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { TileRoom } from './control-tile';
import { guideCopy } from './guide-copy';
import type { GuideScene, GuideSceneId, Pair } from './guide-scene';
import { phrases } from './phrases.words';

/** Draws the control of that number. */
type Tile = (number: number, room?: TileRoom) => ReactNode;

/** The controls of a scene, more or less where the app has them. */
export function GuideLayout({ scene, tile }: { scene: GuideScene; tile: Tile }) {
  // Only inPairs uses the count. The layouts written by hand ignore it.
  return <View style={styles.column}>{(layouts[scene.id] ?? inPairs)(tile, scene.controls.length)}</View>;
}

/**
 * Each entry has to name every number of its scene exactly once, and the types don't check it. A
 * control added to a scene stays out of the diagram until its number is added here, and a number
 * beyond the last one finds no control: groups has five, so tile(6) would read past its end.
 */
const layouts: { readonly [id in GuideSceneId]?: (tile: Tile) => ReactNode } = {
  // The place in the diagram is free of the number: 2 stands beside the brand, above 1, while the
  // pager still goes from 1 to 2.
  home: tile => (
    <>
      <Row>
        <Brand />
        {tile(2)}
      </Row>
      <Row>
        {tile(1)}
        {tile(3)}
        {tile(4)}
      </Row>
      <Caption text={phrases.tabs} />
      <Row>
        {tile(5)}
        {tile(6)}
        {tile(7)}
      </Row>
    </>
  ),
  // The third control is the envelope below the name, so it has a row to itself between the header
  // and the conversation.
  chat: tile => (
    <>
      <Row>
        {tile(1)}
        {tile(2)}
      </Row>
      <Row>{tile(3, 'whole')}</Row>
      <Panel caption={phrases.conversation}>
        <Row>
          {tile(4)}
          {tile(5)}
        </Row>
        <Row>
          {tile(6)}
          {tile(7)}
        </Row>
      </Panel>
    </>
  ),
  // Numbers 3 and 7 stand in the panel, so the row of four goes from 2 to 4.
  composer: tile => (
    <>
      <Panel>
        <Picture name="photo" />
        <Caption text={phrases.review} />
        <Row>
          {tile(3)}
          {tile(7)}
        </Row>
      </Panel>
      <Row>{tile(1, 'whole')}</Row>
      <Row>
        {tile(2, 'quarter')}
        {tile(4, 'quarter')}
        {tile(5, 'quarter')}
        {tile(6, 'quarter')}
      </Row>
    </>
  ),
  voice: tile => (
    <>
      <Caption text={phrases.recording} />
      <Waveform />
      <Row>
        {tile(1)}
        {tile(2)}
        {tile(3)}
      </Row>
      <Row>
        {tile(5)}
        {tile(4)}
      </Row>
      <Panel caption={phrases.received}>
        <Row>
          {tile(6)}
          {tile(7)}
        </Row>
      </Panel>
    </>
  ),
  video: tile => (
    <>
      <Row>
        {tile(2)}
        {tile(3)}
        {tile(4)}
      </Row>
      <Panel>
        <Picture name="people" />
        <Row>{tile(1, 'whole')}</Row>
      </Panel>
      <Row>
        {tile(5, 'quarter')}
        {tile(6, 'quarter')}
        {tile(7, 'quarter')}
        {tile(8, 'quarter')}
      </Row>
    </>
  ),
  groups: tile => (
    <>
      <Row>
        {tile(1)}
        {tile(2)}
      </Row>
      <Panel caption={phrases.groupMessage}>
        <Row>
          {tile(3)}
          {tile(4)}
          {tile(5)}
        </Row>
      </Panel>
    </>
  ),
  // The last tile has no room given, yet fills its row, since it grows and has no neighbour.
  together: tile => (
    <>
      <Row>{tile(1, 'whole')}</Row>
      <Row>
        {tile(2)}
        {tile(3)}
      </Row>
      <Row>{tile(4)}</Row>
    </>
  ),
};

/**
 * The first numbers of the rows are 1, 3, 5 and so on. A count of 5 gives three rows, and in the
 * last one 5 < 5 is false, so tile 5 stands alone and grows to the full width. A count of 0 gives
 * no rows.
 */
function inPairs(tile: Tile, count: number): ReactNode {
  return Array.from({ length: Math.ceil(count / 2) }, (_, row) => 2 * row + 1).map(first => (
    <Row key={first}>
      {tile(first)}
      {first < count && tile(first + 1)}
    </Row>
  ));
}

/**
 * Tiles that don't fit go on to another line, and those on one line are stretched to the same
 * height.
 */
const Row = ({ children }: { children: ReactNode }) => <View style={styles.row}>{children}</View>;

/** Stands for a part of a chat or call. */
function Panel({ caption, children }: { caption?: Pair; children: ReactNode }) {
  return (
    <View style={looks.panel}>
      {caption && <Caption text={caption} />}
      {children}
    </View>
  );
}

function Caption({ text }: { text: Pair }) {
  return <SectionText style={looks.caption}>{guideCopy(text, language())}</SectionText>;
}

function Brand() {
  return <SectionText style={looks.brand}>{brandName(language())}</SectionText>;
}

function Picture({ name }: { name: 'photo' | 'people' }) {
  return (
    <View style={styles.picture}>
      <Icon name={name} size={52} color={colors.muted} />
    </View>
  );
}

/**
 * Heights look irregular but are the same each time: 8, 21, 34, 18 and so on, from 8 to 36, which
 * stays within the 48 of the waveform. The pattern starts again at bar 29.
 */
const bars = Array.from({ length: 32 }, (_, bar) => ({ bar, height: 8 + ((13 * bar) % 29) }));

/**
 * Mere decoration, so it is hidden from screen readers.
 */
function Waveform() {
  return (
    <View aria-hidden style={styles.waveform}>
      {bars.map(({ bar, height }) => (
        <View key={bar} style={[styles.bar, { height: uiSize(height), backgroundColor: colors.blue }]} />
      ))}
    </View>
  );
}

/**
 * The brand grows by 2 and a tile by 1, so the brand gets two thirds of the space left over in
 * their row.
 */
const looks = themedStyles(() => ({
  panel: { gap: uiSize(8), padding: uiSize(8), borderRadius: uiSize(16), backgroundColor: colors.blueLight },
  caption: { fontSize: uiSize(12), lineHeight: uiSize(17), textAlign: 'center', color: colors.muted },
  brand: { flexGrow: 2, fontSize: uiSize(28), fontWeight: '800', color: colors.ink },
}));

/**
 * The waveform is 32 × 3 + 31 × 4 = 220 wide before scaling.
 */
const styles = StyleSheet.create({
  column: { gap: uiSize(8) },
  row: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'stretch', gap: uiSize(5) },
  picture: { alignItems: 'center' },
  waveform: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(4),
    height: uiSize(48),
  },
  bar: { width: uiSize(3), borderRadius: uiSize(1.5) },
});
