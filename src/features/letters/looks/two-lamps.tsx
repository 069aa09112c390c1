/*
 * Sets out a light look with dark heads as one object of type JointLook. Beside its colours and
 * pictures it holds two functions: Masthead renders the head with a title, and card works out the
 * measures of a card from its width. Both draw on the constants above the object, as does the
 * style sheet at the end. That sheet is created after the object, which works because Masthead
 * reads it only when it renders.
 */
import { Image, StyleSheet, View } from 'react-native';
import { Circle } from 'react-native-svg';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { Plate } from '../look/plate';
import type { JointLook } from './joint-look';
import { buttonArt, envelopeArtwork, jointArt } from './pictures';

/**
 * Kept untranslated in the object. Masthead passes it to t as it renders, so the language isn't
 * fixed when the module loads.
 */
const name = 'Два огонька';
/**
 * Dark ground of the masthead and the countdown, and what lies under a card. Text in the light
 * colour relies on it staying dark.
 */
const chrome = '#29253c';
const light = '#fff8ed';
const paper = '#fcf3e7';
const surface = '#fff9eb';
const foil = '#edca86';
const accent = '#374477';
const onAccent = '#fff9ec';
const texture = jointArt('lamps-paper');
const night = jointArt('lamps-night');
const mark = jointArt('lamps-mark');
/**
 * One element serves both backdrops. Elements are immutable, so sharing it is fine: React makes a
 * separate instance in either place.
 */
const ground = <Plate source={texture} mode="repeat" />;

export const twoLamps: JointLook = {
  name,
  dark: false,
  art: envelopeArtwork('j1'),
  palette: {
    background: '#f6edda',
    surface,
    ink: '#25253b',
    muted: '#62574b',
    accent,
    onAccent,
    soft: '#f2e0bb',
    line: '#d5bfa2',
  },
  stationery: {
    paper: '#faf1e3',
    texture: { source: texture, opacity: 1 },
    ink: '#312837',
    muted: '#665949',
    edge: '#b09676',
    mat: '#3f384a',
    accent: '#575065',
    foil,
  },
  mount: {
    corner: 12,
    mark: (
      <>
        <Circle cx={5} cy={2.5} r={2.5} fill="#efb766" opacity={0.48} />
        <Circle cx={5} cy={2.5} r={1.1} fill="#fff1ba" />
        <Circle cx={12} cy={2} r={1.4} fill={foil} />
      </>
    ),
  },
  button: {
    source: buttonArt('j1'),
    label: '#201522',
    edge: '#e0a351',
    radius: 27,
    shadow: '#87643c30',
    height: 54,
    elsewhere: { compose: { source: buttonArt('j1-cool'), label: '#fff7ed', edge: '#292448' } },
  },
  list: {
    chosen: { fill: accent, ink: onAccent },
    tabs: surface,
    ground: surface,
    hasIcons: true,
    filter: 'flex-start',
  },

  ink: '#241c1d',
  muted: '#685949',
  chrome,
  light,
  paper,
  edge: '#e0d1bf',
  corners: { card: 12, picture: 8, tool: 13, letter: 18 },
  backdrops: { list: ground, page: ground },
  darkHeads: ['list', 'page'],
  // The night picture is the first child, so the mark and the words are painted after it.
  Masthead: ({ title }) => (
    <View style={styles.masthead}>
      <Plate source={night} mode="cover" />
      <Image source={mark} fadeDuration={0} style={styles.mark} />
      <View style={styles.words}>
        <SectionText matchIos accessibilityRole="header" style={styles.title}>
          {title}
        </SectionText>
        <SectionText matchIos style={styles.name}>
          {t(name)}
        </SectionText>
      </View>
    </View>
  ),
  cover: jointArt('lamps-cover'),
  // For a width of 300 the card is 276 high and has 260 of room for text. The 40 taken off is the
  // padding of 20 on both sides, so the two must change together.
  card: width => ({
    height: 0.92 * width,
    corner: 15,
    ground: paper,
    under: chrome,
    shadow: '#55331a42',
    place: { justifyContent: 'flex-end', paddingHorizontal: 20, paddingBottom: 16 },
    room: width - 40,
    size: 25,
    title: { color: '#fff5ed' },
    people: { color: '#fff3e5' },
    status: { color: '#ffdc94' },
    actions: '#fff2e4de',
  }),
  preview: { height: 0.94, mode: 'stretch', place: { justifyContent: 'flex-end' }, size: 29 },
  room: { art: jointArt('lamps-room'), height: 0.67 },
  hasRoomInList: true,
  portraits: { own: jointArt('lamps-owner'), peer: jointArt('lamps-guest') },
  countdown: { ground: chrome, art: night, mode: 'cover', corner: 15, hasGlow: true },
};

/**
 * The words take what the mark leaves: on a page 338 wide that is 338 - 48 - 68 - 13 = 209, and a
 * longer title wraps there.
 */
const styles = StyleSheet.create({
  masthead: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 13,
    paddingHorizontal: 24,
    paddingTop: 7,
    paddingBottom: 21,
    backgroundColor: chrome,
  },
  mark: { width: 68, height: 58 },
  words: { flex: 1 },
  title: { color: light, fontSize: 24, lineHeight: 29, fontWeight: '700' },
  name: { color: light, fontSize: 16 },
});
