/*
 * Describes one light look of the support letters as data for the components that draw mailbox,
 * cover and open letter. Unlike a look with one cover for all places, it has a second picture for
 * the shelf, with a title box of its own. Its mast gives no bar colour, so the bar and the title
 * lie directly on the picture.
 */
import { Circle, Path } from 'react-native-svg';
import { buttonArt, envelopeArtwork, supportArt } from './pictures';
import type { SupportLook } from './support-look';

const ink = '#442a3b';
const stock = supportArt('s3-stock');
/**
 * A draft looks like a closed letter in the list, so both entries share this picture.
 */
const row = supportArt('s3-row');
const foil = '#985a52';
/**
 * The button beside what is being written and in an open letter. In the mailbox and on the cover
 * the main material stays.
 */
const beside = { source: buttonArt('s3-compose'), label: '#fff7ed', edge: '#ead4ca' };
/**
 * Shared by cover and shelf, so the title looks the same on both. `as const` keeps the weight a
 * literal, as the text style type asks for one.
 */
const title = { color: '#471b2a', fontWeight: '700' } as const;

/**
 * Each title box counts in the units of its own picture, so a new picture needs new measures. On
 * the shelf 108 + 132 leaves 176 of 416 below the title, on the cover 93 + 137 leaves 231 of 461.
 */
export const gardenWindow: SupportLook = {
  name: 'Окно в сад',
  dark: false,
  art: envelopeArtwork('s3'),
  palette: {
    background: '#f4eedc',
    surface: '#fff9e9',
    ink,
    muted: '#67594d',
    accent: '#844028',
    onAccent: '#fffdf3',
    soft: '#e3ebd5',
    line: '#c8c0a3',
  },
  stationery: {
    paper: '#f6ead3',
    texture: { source: stock, opacity: 0.07 },
    ink: '#482f39',
    muted: '#69564e',
    edge: '#b89771',
    mat: '#dbe0c6',
    accent: '#586749',
    foil,
  },
  mount: {
    corner: 12,
    mark: (
      <>
        <Path d="M0 4Q7 1 17 2" fill="none" stroke="#64704d" strokeWidth={0.8} />
        <Path d="M3 3Q4 0 8 0 7 3 3 3M9 2q4-1 7 2-5 1-7-2" fill="#758256" />
        <Circle cx={16} cy={1} r={1.25} fill={foil} />
      </>
    ),
  },
  button: {
    source: buttonArt('s3'),
    label: '#fff9e8',
    edge: '#b74725',
    radius: 32,
    shadow: '#78381928',
    height: 56,
    isLow: true,
    elsewhere: { compose: beside, read: beside },
  },
  list: { chosen: { fill: '#592b3c', ink: '#fff9ec' }, tabs: '#f1dfc7', corner: 25, filter: 'center' },

  stock,
  head: { isDark: false },
  mast: {
    art: supportArt('s3-mast'),
    height: 113,
    ink,
    brand: { size: 32, weight: '700' },
    // Without a colour here the title takes `ink` of the mast, which the masthead sets first; a
    // colour added here would win over it.
    title: unit => ({ fontSize: 13 * unit, lineHeight: 18 * unit }),
  },
  row: { closed: row, opened: supportArt('s3-row-open'), draft: row, height: 74, size: 18 },
  empty: supportArt('s3-empty'),
  writing: { leaves: supportArt('s3-compose-leaves'), lowerEdge: supportArt('s3-bottom-leaves') },
  cover: {
    art: supportArt('s3-cover'),
    ...{ w: 336, h: 461, x: 65, y: 93, tw: 198, th: 137, size: 36 },
    title,
  },
  shelf: {
    art: supportArt('s3-window'),
    ...{ w: 336, h: 416, x: 63, y: 108, tw: 211, th: 132, size: 35 },
    title,
  },
  offline: supportArt('s3-offline'),
  opened: {
    corner: 4,
    head: { art: supportArt('s3-reading-head'), height: 50 },
    title: { color: '#502c2b', fontWeight: '700', fontStyle: 'italic' },
    size: 24,
    foot: { art: supportArt('s3-reading-foot'), height: 50 },
  },
};
