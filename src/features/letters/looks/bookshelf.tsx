/*
 * Describes one look of the support letters as plain data: colours, pictures and measures that the
 * components read. Nothing is computed here except the title style of the mast, which is a
 * function because it depends on the page width. Colours and pictures used in several places are
 * constants, so that those places stay alike.
 */
import { Path } from 'react-native-svg';
import { buttonArt, envelopeArtwork, supportArt } from './pictures';
import { bookFace, type SupportLook } from './support-look';

/**
 * For the chosen filter and, as `plainNew`, a second place that has to match it.
 */
const chosen = { fill: '#f3e4cb', ink: '#211d1a' };
const stock = supportArt('s2-stock');
const foil = '#d6ba7c';
/**
 * Behind the tabs, the head and the cover page alike.
 */
const wood = '#1e3220';
/**
 * Around the head and on the bar of the mast, so that the two meet without a seam.
 */
const shade = '#1c3320';

/**
 * `dark` is false though the head and the cover page are dark. They say so themselves, through
 * `head.isDark` and `darkPage`, so code that draws there can't go by `dark` alone.
 */
export const bookshelf: SupportLook = {
  name: 'Книжная полка',
  dark: false,
  art: envelopeArtwork('s2'),
  palette: {
    background: '#e7dfc9',
    surface: '#fff8e9',
    ink: '#1d3228',
    muted: '#536052',
    accent: '#25503b',
    onAccent: '#fffae9',
    soft: '#e1e9d8',
    line: '#c7b99b',
  },
  stationery: {
    paper: '#f6ead3',
    texture: { source: stock, opacity: 0.07 },
    ink: '#28352d',
    muted: '#655643',
    edge: '#ab8e5f',
    mat: '#334b41',
    accent: '#415844',
    foil,
  },
  mount: {
    corner: 6,
    mark: <Path d="M0 2.5h5l3-2 3 2-3 2-3-2M11 2.5h5" fill="none" stroke={foil} strokeWidth={0.8} />,
  },
  button: {
    source: buttonArt('s2'),
    label: '#fff6e2',
    edge: '#253d26',
    radius: 19,
    shadow: '#50351925',
    height: 52,
    isLow: true,
    elsewhere: { cover: { source: buttonArt('s2-cover'), label: '#233423', edge: '#e1cba5', font: bookFace } },
  },
  list: { chosen, band: '#20351f', tabs: wood, line: '#5e6548', ink: '#f6eddc', filter: 'stretch' },

  stock,
  head: { isDark: true, around: shade, ground: wood, icons: '#f7edd2', title: '#fff5dc', font: bookFace },
  mast: {
    art: supportArt('s2-mast'),
    height: 196,
    ink: '#fff5dc',
    brand: { size: 26, weight: '500' },
    font: bookFace,
    // Three lines of 29 make 87 units. The plate of the mast leaves 54% of 196, about 106, so the
    // title fits at the usual text size.
    title: unit => ({ color: '#402817', fontSize: 24 * unit, lineHeight: 29 * unit, textAlign: 'center' }),
    bar: shade,
  },
  row: {
    closed: supportArt('s2-row'),
    opened: supportArt('s2-row-open'),
    draft: supportArt('s2-row-draft'),
    height: 62,
    size: 18,
    font: bookFace,
  },
  empty: supportArt('s2-empty'),
  plainNew: chosen,
  writing: { leaves: supportArt('s2-compose-leaves'), hasOpenTools: true },
  cover: {
    art: supportArt('s2-cover'),
    ...{ w: 337, h: 488, x: 98, y: 123, tw: 152, th: 104, size: 28 },
    title: { color: '#493219', fontStyle: 'italic', textAlign: 'center' },
  },
  darkPage: { ground: wood, ink: '#f4e3bf' },
  offline: supportArt('s2-offline'),
  opened: {
    corner: 4,
    head: { art: supportArt('s2-reading-head'), height: 67, isInCorner: true },
    title: { color: '#502c2b' },
    size: 30,
    foot: { art: supportArt('s2-reading-foot'), height: 26 },
  },
};
