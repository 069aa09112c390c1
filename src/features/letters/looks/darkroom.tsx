/*
 * Describes one look of the letters that two people open together. Most of it is data, but
 * backdrops, ornaments and the film are ready elements, while the masthead is a component and the
 * card a function, since they need a title or a width. The list is dark and the other pages light,
 * so texts in the list's head use the light colour. Constants at the top tie together the parts
 * that must match.
 */
import { Image, StyleSheet, View } from 'react-native';
import { Rect } from 'react-native-svg';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { JointImage } from '../look/joint/joint-image';
import { Plate } from '../look/plate';
import type { JointLook } from './joint-look';
import { buttonArt, envelopeArtwork, jointArt } from './pictures';

/**
 * Both the name of the look and the large title of its masthead, where it goes through `t`.
 */
const name = 'Фотолаборатория';
const ink = '#2b1711';
const chrome = '#5f1f16';
/**
 * For texts on `chrome` and on the dark list. On `paper` it could hardly be read; `ink` is for
 * that.
 */
const light = '#fff0cd';
const paper = '#f4e7d2';
const surface = '#fff5e7';
const foil = '#e6ceaa';
const accent = '#832e26';
const onAccent = '#fff7ed';
/**
 * Tiled behind the pages and laid over the letters' own paper at full opacity.
 */
const texture = jointArt('darkroom-paper');
/**
 * Behind the list and again behind the countdown, both times covering the whole area.
 */
const silk = jointArt('darkroom-silk');

/**
 * `dark` describes the pages in general. The list is the exception, so `isListDark` and
 * `darkHeads` have to change together with its backdrop.
 */
export const darkroom: JointLook = {
  name,
  dark: false,
  art: envelopeArtwork('j3'),
  palette: {
    background: '#eadecf',
    surface,
    ink: '#3f2825',
    muted: '#68514a',
    accent,
    onAccent,
    soft: '#ead6c9',
    line: '#ccada0',
  },
  stationery: {
    paper: '#efe1ce',
    texture: { source: texture, opacity: 1 },
    ink: '#3f2923',
    muted: '#685344',
    edge: '#ab9277',
    mat: '#3b302b',
    accent: '#6e3c2f',
    foil,
  },
  mount: {
    corner: 3,
    mark: (
      <>
        <Rect x={1} y={0.5} width={5.5} height={4} rx={0.8} fill={foil} />
        <Rect x={10} y={0.5} width={5.5} height={4} rx={0.8} fill={foil} />
      </>
    ),
  },
  button: {
    source: buttonArt('j3'),
    label: '#fff1d9',
    edge: '#cc8163',
    radius: 24,
    shadow: '#3c180768',
    height: 54,
  },
  list: { chosen: { fill: accent, ink: onAccent }, tabs: surface, ground: surface, corner: 25, filter: 'center' },

  ink,
  muted: '#6b5142',
  chrome,
  light,
  paper,
  edge: '#d1b99b',
  display: 'serif',
  corners: { card: 12, picture: 2, tool: 8, letter: 6 },
  backdrops: {
    list: (
      <>
        <Plate source={silk} mode="cover" />
        <JointImage source={jointArt('darkroom-strip')} ratio={4.6} />
      </>
    ),
    page: <Plate source={texture} mode="repeat" />,
  },
  isListDark: true,
  darkHeads: ['list'],
  // The small line says what the letters are, and the large one, which is the header for screen
  // readers, names the look. `styles` is declared further down; that works because it is read only
  // when this is rendered, not while the table is built.
  Masthead: ({ title }) => (
    <View style={styles.masthead}>
      <SectionText matchIos style={styles.overline}>
        {title}
      </SectionText>
      <View style={styles.rule} />
      <SectionText matchIos accessibilityRole="header" style={styles.title}>
        {t(name)}
      </SectionText>
    </View>
  ),
  brand: {
    style: { fontStyle: 'italic', fontWeight: '400' },
    wordmark: (
      <Image
        source={jointArt('darkroom-wordmark')}
        accessible
        aria-label="Rivu"
        resizeMode="contain"
        style={{ width: 83, height: 42 }}
      />
    ),
  },
  cover: jointArt('darkroom-cover'),
  // `room` is what the paddings leave, so 0.7 must stay 1 - 2 × 0.15. A card 300 wide has a
  // picture 273 high, 45 on either side and 210 for the title. The title is dark because it stands
  // on the cover, while people and status are light: `hasFooter` puts them below the picture. The
  // text scale, the second argument of the type, isn't used here.
  card: width => ({
    height: 0.91 * width,
    corner: 4,
    ground: chrome,
    under: paper,
    shadow: '#00000042',
    place: { justifyContent: 'center', paddingHorizontal: 0.15 * width },
    room: 0.7 * width,
    size: 28,
    title: { color: ink, textAlign: 'center', fontStyle: 'italic', fontWeight: '400' },
    people: { color: light, fontSize: 13 },
    status: { color: light, fontSize: 12 },
    hasFooter: true,
    actions: '#fff2e4de',
  }),
  preview: {
    height: 0.94,
    mode: 'stretch',
    place: { justifyContent: 'center' },
    size: 29,
    title: { fontStyle: 'italic' },
  },
  room: { art: jointArt('darkroom-room'), height: 0.67 },
  hasRoomInList: true,
  countdown: { ground: paper, art: silk, mode: 'cover', corner: 5 },
  film: (
    <Image
      source={jointArt('darkroom-film')}
      resizeMode="stretch"
      fadeDuration={0}
      style={{ width: '100%', height: 10 }}
    />
  ),
};

/**
 * The last two digits of the rule's colour are its opacity, 55 in hex being a third.
 */
const styles = StyleSheet.create({
  masthead: { alignItems: 'center' },
  overline: { color: light, fontSize: 11, letterSpacing: 1.9, textTransform: 'uppercase' },
  rule: { width: '48%', height: 1, backgroundColor: '#ba936655' },
  title: { color: light, fontFamily: 'serif', fontSize: 31, lineHeight: 41, textAlign: 'center' },
});
