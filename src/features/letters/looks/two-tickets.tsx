/*
 * Sets out a dark look in the manner of a theatre as one object of type JointLook. Masthead draws
 * the title on curtains with a stage below, and card derives its height and the place of its text
 * from the width alone. Backdrops, seal and the foot of the countdown are ready elements made once
 * with the module. The style sheet comes last, since it is read only when Masthead renders.
 */
import { StyleSheet, View } from 'react-native';
import { Circle, Path } from 'react-native-svg';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { JointImage } from '../look/joint/joint-image';
import { Plate } from '../look/plate';
import type { JointLook } from './joint-look';
import { buttonArt, envelopeArtwork, jointArt } from './pictures';

const name = 'Два билета';
const chrome = '#21121b';
const light = '#ffe5bd';
const surface = '#342a38';
const foil = '#e1bc81';
const accent = '#e3bb79';
const onAccent = '#33252e';
/**
 * The same picture fills the room further down, so replacing it changes both.
 */
const envelope = envelopeArtwork('j4');
const silk = jointArt('theatre-silk');
const curtains = jointArt('theatre-curtains');
const stage = jointArt('theatre-cover');
/**
 * Lies alone behind the list, and behind a page as the lowest layer, under the wings.
 */
const ground = <Plate source={silk} mode="repeat" />;

/**
 * The paper is dark as well, which stationery states with isDark; its ink is therefore pale.
 * Letters are also among the darkHeads for this look.
 */
export const twoTickets: JointLook = {
  name,
  dark: true,
  art: envelope,
  palette: {
    background: '#241d2a',
    surface,
    ink: '#fff3df',
    muted: '#d1bbc8',
    accent,
    onAccent,
    soft: '#473746',
    line: '#715c6d',
  },
  stationery: {
    paper: '#21121b',
    isDark: true,
    texture: { source: silk, opacity: 0.18 },
    ink: '#ffe5bd',
    muted: '#e0c3ba',
    edge: '#ac8373',
    mat: '#613943',
    accent: '#edbe76',
    foil,
  },
  mount: {
    corner: 6,
    mark: (
      <>
        <Path d="M0 2.5h4M13 2.5h3M8 .5l3 2-3 2-3-2z" fill="none" stroke={foil} strokeWidth={1} />
        <Circle cx={8} cy={2.5} r={0.7} fill={foil} />
      </>
    ),
  },
  button: {
    source: buttonArt('j4'),
    label: '#281521',
    edge: '#d8a969',
    radius: 18,
    shadow: '#10040be0',
    height: 55,
    isAboveDrawing: true,
  },
  list: {
    chosen: { fill: accent, ink: onAccent },
    tabs: surface,
    ground: surface,
    filter: 'stretch',
    filterCorner: 9,
  },

  ink: '#f6e5d0',
  muted: '#e0c3ba',
  chrome,
  light,
  paper: '#371f2a',
  edge: '#74515e',
  corners: { card: 8, picture: 8, tool: 13, letter: 18 },
  backdrops: {
    list: ground,
    page: (
      <>
        {ground}
        <JointImage source={jointArt('theatre-wings')} ratio={4.6} />
      </>
    ),
  },
  darkHeads: ['list', 'letter', 'page'],
  // The curtains come first in the stage so that the words are painted over them. The stage has a
  // least height of 140 and no fixed one, so a title of several lines makes it taller and moves
  // the picture below it down.
  Masthead: ({ title }) => (
    <View>
      <View style={styles.stage}>
        <Plate source={curtains} />
        <SectionText matchIos accessibilityRole="header" style={styles.title}>
          {title}
        </SectionText>
        <SectionText matchIos style={styles.name}>
          {t(name)}
        </SectionText>
      </View>
      <JointImage source={stage} ratio={1.7} />
    </View>
  ),
  cover: jointArt('theatre-ticket'),
  // For a width of 300 the height is 141. The part that is torn off takes 0.26 of that, 36.66, so
  // the bottom padding is 50.66. The factor 0.47 stands in both sums: if only one is changed, the
  // text slips from its place above the tear.
  card: width => ({
    height: 0.47 * width,
    corner: 4,
    margin: 8,
    ground: '#25151e',
    shadow: '#00000042',
    // Beside the button in the corner, and above the part that is torn off.
    place: { justifyContent: 'center', paddingHorizontal: 50, paddingBottom: 14 + 0.26 * 0.47 * width },
    room: width - 56,
    size: 24,
    title: { color: '#301b20', textAlign: 'center' },
    people: { color: light, fontSize: 13 },
    status: { color: light, fontSize: 12 },
    hasFooter: true,
    actions: '#37222ee8',
  }),
  // Above the part that is torn off.
  preview: { height: 0.48, mode: 'stretch', place: { justifyContent: 'center', paddingBottom: 44 }, size: 22 },
  room: { art: envelope, height: 0.72 },
  countdown: {
    ground: chrome,
    art: silk,
    mode: 'repeat',
    corner: 15,
    hasGlow: true,
    foot: <JointImage source={jointArt('theatre-seats')} ratio={5} />,
  },
  seal: <JointImage source={jointArt('theatre-seal')} ratio={2.48} />,
};

/**
 * The title is held to 235 so that long names break into centred lines and don't run the full
 * width.
 */
const styles = StyleSheet.create({
  stage: { minHeight: 140, alignItems: 'center', justifyContent: 'center' },
  title: { maxWidth: 235, color: light, fontSize: 38, lineHeight: 40, fontWeight: '800', textAlign: 'center' },
  name: { color: light, fontSize: 19 },
});
