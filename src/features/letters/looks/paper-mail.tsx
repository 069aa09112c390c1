/*
 * Sets out a light look for letters as one object that meets SupportLook, with pictures whose
 * names begin with s1. It is plain data, fixed when the module loads, except for the style of the
 * list's title, which is worked out from the unit it is given. The constants above the object tie
 * together places that must keep the same colour or picture.
 */
import { Path } from 'react-native-svg';
import { buttonArt, envelopeArtwork, supportArt } from './pictures';
import { bookFace, type SupportLook } from './support-look';

/**
 * Joins the palette to the mast above the list. The stationery has a separate ink, which a change
 * here leaves alone.
 */
const ink = '#1a294b';
/**
 * Colours the button for a new letter too, through plainNew, so the two can't be changed apart
 * here.
 */
const chosen = { fill: '#455e87', ink: '#fff9ec' };
const stock = supportArt('s1-stock');
const foil = '#b86350';

export const paperMail: SupportLook = {
  name: 'Бумажная почта',
  dark: false,
  art: envelopeArtwork('s1'),
  palette: {
    background: '#f5ebd7',
    surface: '#fffaec',
    ink,
    muted: '#56596a',
    accent: '#193c85',
    onAccent: '#ffffff',
    soft: '#e4e6ed',
    line: '#d0bfa1',
  },
  stationery: {
    paper: '#f6ead3',
    texture: { source: stock, opacity: 0.07 },
    ink: '#2b3146',
    muted: '#62564c',
    edge: '#ad9683',
    mat: '#f3e5cb',
    accent: '#496685',
    foil,
  },
  mount: {
    corner: 12,
    mark: (
      <>
        <Path d="M0 5 4 0h4L4 5z" fill="#607d97" />
        <Path d="M9 5l4-5h4l-4 5z" fill={foil} />
      </>
    ),
  },
  button: {
    source: buttonArt('s1'),
    label: '#fffaf3',
    edge: '#142e7c',
    radius: 13,
    shadow: '#4b361f32',
    height: 54,
    isLow: true,
    veil: '#65748b66',
  },
  list: { chosen, hasIcons: true, filter: 'flex-start' },

  stock,
  head: { isDark: false, font: bookFace },
  mast: {
    art: supportArt('s1-mast'),
    height: 223,
    ink,
    brand: { size: 32, weight: '700', sign: '≋' },
    font: bookFace,
    // The width stops at 0.87 of the page: 294.06 for a unit of 1, so a long title wraps early.
    title: unit => ({
      fontSize: 35 * unit,
      lineHeight: 36 * unit,
      fontWeight: '700',
      maxWidth: 0.87 * 338 * unit,
      marginTop: 10 * unit,
    }),
  },
  row: {
    closed: supportArt('s1-row'),
    opened: supportArt('s1-row-open'),
    draft: supportArt('s1-row-draft'),
    height: 62,
    size: 19,
    font: bookFace,
    stamp: supportArt('s1-stamp'),
  },
  empty: supportArt('s1-empty'),
  plainNew: chosen,
  writing: { upperEdge: supportArt('s1-airmail') },
  cover: {
    art: supportArt('s1-cover'),
    ...{ w: 337, h: 453, x: 53, y: 88, tw: 197, th: 126, size: 37 },
    title: { color: '#172750', fontWeight: '700' },
  },
  offline: supportArt('s1-offline'),
  opened: {
    corner: 4,
    head: { art: supportArt('s1-reading-head'), height: 92 },
    title: { color: '#212a47' },
    size: 24,
    foot: { art: supportArt('s1-reading-foot'), height: 72 },
  },
};
