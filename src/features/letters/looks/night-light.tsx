/*
 * Sets out a dark look for letters as one object of colours, sizes and pictures that the compiler
 * checks against SupportLook. The title's style is a function, called with the size of a unit; the
 * other values are fixed when the module loads. Pictures come from the helpers in ./pictures, by
 * names that begin with s4, and colours or pictures needed twice are constants above the object.
 */
import { Circle, Path } from 'react-native-svg';
import { buttonArt, envelopeArtwork, supportArt } from './pictures';
import type { SupportLook } from './support-look';

/**
 * Both the tile behind the pages and the texture of the paper, where an opacity of 0.07 leaves it
 * faint.
 */
const stock = supportArt('s4-stock');
const foil = '#d8a994';
/**
 * Shared by compose and read, so a change here reaches both buttons but not the main one.
 */
const beside = { source: buttonArt('s4-compose'), label: '#f7e8f4', edge: '#604561' };

export const nightLight: SupportLook = {
  name: 'Ночник',
  dark: true,
  art: envelopeArtwork('s4'),
  palette: {
    background: '#191421',
    surface: '#292130',
    ink: '#fff2dd',
    muted: '#d0bcc7',
    accent: '#ffa773',
    onAccent: '#321e20',
    soft: '#3d2c3d',
    line: '#675166',
  },
  stationery: {
    paper: '#ebc8b3',
    texture: { source: stock, opacity: 0.07 },
    ink: '#3b2425',
    muted: '#644647',
    edge: '#987875',
    mat: '#3c2a3a',
    accent: '#74474b',
    foil,
  },
  mount: {
    corner: 12,
    mark: (
      <>
        <Path d="M3 0 4 1.8 6 2.5 4 3.2 3 5 2.2 3.2 0 2.5 2.2 1.8z" fill={foil} />
        <Circle cx={13} cy={3} r={0.8} fill={foil} />
      </>
    ),
  },
  button: {
    source: buttonArt('s4'),
    label: '#20121c',
    edge: '#ffa879',
    radius: 14,
    shadow: '#04020b88',
    height: 52,
    isLow: true,
    elsewhere: { compose: beside, read: beside },
  },
  list: {
    chosen: { fill: '#d7b4af', ink: '#211d1a' },
    tabs: '#291d2c',
    ground: '#271d2a',
    filter: 'stretch',
    filterCorner: 9,
  },

  stock,
  head: { isDark: true },
  mast: {
    art: supportArt('s4-mast'),
    height: 238,
    ink: '#f8e6d6',
    brand: { size: 32, weight: '700' },
    // A unit of 1.1 gives a font of 18.7 on lines of 25.3, so the spacing grows with the letters.
    title: unit => ({ fontSize: 17 * unit, lineHeight: 23 * unit }),
  },
  row: {
    closed: supportArt('s4-row'),
    opened: supportArt('s4-row-open'),
    draft: supportArt('s4-row-draft'),
    height: 62,
    size: 18,
    card: '#241b28',
  },
  empty: supportArt('s4-empty'),
  writing: {},
  cover: {
    art: supportArt('s4-cover'),
    ...{ w: 333, h: 449, x: 26, y: 9, tw: 281, th: 116, size: 35 },
    title: { color: '#f7e7c9', textAlign: 'center' },
  },
  offline: supportArt('s4-offline'),
  opened: {
    corner: 17,
    head: { art: supportArt('s4-reading-head'), height: 25 },
    title: { color: '#3b2425' },
    size: 24,
    foot: { art: supportArt('s4-reading-foot'), height: 120 },
  },
};
