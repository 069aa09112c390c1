/*
 * Sets out a light look with pale heads as one object of type JointLook. Its Masthead puts dark
 * words above a picture, and its card function turns a width and a scale into the measures of a
 * card. The constants at the top feed the object, these functions and the style sheet, which may
 * stand last because it is read only on rendering.
 */
import { Image, StyleSheet, View } from 'react-native';
import { Path } from 'react-native-svg';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { JointImage } from '../look/joint/joint-image';
import { Plate } from '../look/plate';
import type { JointLook } from './joint-look';
import { buttonArt, envelopeArtwork, jointArt } from './pictures';

const name = 'Два берега';
/**
 * For cards, the countdown and the masthead. The palette and the stationery have inks of their
 * own, so this one doesn't recolour them.
 */
const ink = '#132637';
const muted = '#545347';
const paper = '#faeddb';
const surface = '#fff9ea';
const foil = '#d9e8d5';
const accent = '#116561';
const onAccent = '#fffcef';
/**
 * Seen in two places: as the cover of the look and below the words of the masthead.
 */
const cover = jointArt('shores-cover');
const texture = jointArt('shores-paper');
const wave = jointArt('shores-wave');
/**
 * The trim comes after the paper so that the repeated tile doesn't hide it.
 */
const ground = (
  <>
    <Plate source={texture} mode="repeat" />
    <JointImage source={jointArt('shores-trim')} ratio={2.8} />
  </>
);

/**
 * Here chrome is the pale colour and light the dark one that is read on it. That is why no head is
 * listed in darkHeads.
 */
export const twoShores: JointLook = {
  name,
  dark: false,
  art: envelopeArtwork('j2'),
  palette: {
    background: '#f8ecd5',
    surface,
    ink: '#153b40',
    muted: '#515e59',
    accent,
    onAccent,
    soft: '#d8e9db',
    line: '#c9bea3',
  },
  stationery: {
    paper: '#f7e6d3',
    texture: { source: texture, opacity: 1 },
    ink: '#1a3b3d',
    muted: '#565b51',
    edge: '#af9474',
    mat: '#417574',
    accent: '#285d5d',
    foil,
  },
  mount: {
    corner: 12,
    mark: <Path d="M-1 3Q3-1 8 2.5T17 3M-1 5Q3 1 8 4.5T17 5" fill="none" stroke={foil} strokeWidth={1.1} />,
  },
  button: {
    source: buttonArt('j2'),
    label: '#fff9eb',
    edge: '#166c66',
    radius: 16,
    shadow: '#344a3c35',
    height: 54,
    isAboveDrawing: true,
  },
  list: { chosen: { fill: accent, ink: onAccent }, tabs: surface, ground: surface, filter: 'stretch' },

  ink,
  muted,
  chrome: '#f7e5cd',
  light: '#162438',
  paper,
  edge: '#d8bc99',
  corners: { card: 12, picture: 8, tool: 13, letter: 18 },
  backdrops: { list: ground, page: ground },
  darkHeads: [],
  Masthead: ({ title }) => (
    <View style={styles.masthead}>
      <SectionText matchIos accessibilityRole="header" style={styles.title}>
        {title}
      </SectionText>
      <Image source={wave} fadeDuration={0} style={styles.wave} />
      <SectionText matchIos style={styles.name}>
        {t(name)}
      </SectionText>
      <JointImage source={cover} ratio={1.34} mode="cover" />
    </View>
  ),
  cover,
  // The height follows the scale, not the width: a scale of 1 gives the least height, 145, and 1.5
  // gives 168. Room is the width less the paddings of 20 and 50, so 300 leaves 230; change these
  // numbers together.
  card: (width, scale) => ({
    height: Math.max(145, 112 * scale),
    isPlain: true,
    corner: 12,
    ground: paper,
    shadow: '#55331a42',
    place: { justifyContent: 'center', paddingLeft: 20, paddingRight: 50 },
    room: width - 70,
    size: 25,
    title: { color: ink },
    people: { color: muted },
    status: { color: '#006765', fontSize: 14 },
    statusLines: 2,
    actions: '#fff2e4de',
  }),
  // Above the people on the shores.
  preview: { height: 0.94, mode: 'cover', place: { justifyContent: 'flex-start' }, size: 29 },
  room: { art: jointArt('shores-room'), height: 0.67 },
  countdown: { ground: paper, art: texture, mode: 'repeat', corner: 15, ink },
  seal: <JointImage source={jointArt('shores-seal')} ratio={3.19} />,
};

const styles = StyleSheet.create({
  masthead: { alignItems: 'center' },
  title: { color: ink, fontSize: 33, lineHeight: 39, fontWeight: '800', textAlign: 'center' },
  wave: { width: 60, height: 22 },
  name: { color: ink, fontSize: 22, fontWeight: '600' },
});
