/*
 * Describes one look as plain data: colours, lengths, Russian texts and a few ready elements, with
 * no logic of its own. The constants at the top hold what several entries share, so a change there
 * reaches each of them. Lengths are design lengths that are scaled where they are used, but
 * heights inside the elements have to pass through uiSize here. Aspects are width by height: at
 * 1.6 a photo in a discussion that is 320 wide gets a frame 200 high.
 */
import { Icon } from '@/ui/kit/icons/icon';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { PlacedArt, StretchedArt } from '../look/art';
import { PhotoPointIcon } from '../look/icon';
import type { PhotoPointLook } from './photo-point-look';

/**
 * Also colours the forward icon, which is an element and so can't take its colour from the table.
 */
const ink = '#2e203d';
/**
 * Besides the icon in the header, it outlines the chosen choice and fills the mark of the chosen
 * chat.
 */
const accent = '#604885';
/**
 * Quiet edges: around the main button and the thumbnail too. What is chosen gets the accent in its
 * place.
 */
const line = '#c7bbd3';
/**
 * Pin and thumbnail share it, so a point looks the same on the photo and on its small piece. The
 * number stays dark, as the head is filled with white.
 */
const red = '#c03720';
/**
 * Only for the marker in the lens, where the stem and the line around the head have to match: both
 * are 3 wide and meet.
 */
const loupeRed = '#eb321c';
/**
 * One element stands in several places below. That works because a React element only describes
 * what to draw and keeps no state.
 */
const ground = <StretchedArt name="tracing-paper" />;
/**
 * The order matters: the paper comes first, so the folder is painted over it. It covers the full
 * width but only the top 232 design units, and below that the bare paper shows. A photo over the
 * whole window gets the paper alone.
 */
const folder = (
  <>
    {ground}
    <PlacedArt name="tracing-folder" fit="stretch" style={{ top: 0, left: 0, width: '100%', height: uiSize(232) }} />
  </>
);

/** Sheets of tracing paper in a folder. */
export const tracing: PhotoPointLook = {
  name: 'Калька',
  barStyle: 'dark-content',
  ink,
  muted: '#5f526a',
  accent,
  primary: '#6e5794',
  onAccent: '#fff',
  alarm: '#b3261e',
  paper: '#f5eff7',
  background: '#e7deed',
  line,
  selected: '#e1d4ee',
  shadow: '#40305641',
  corner: 17,

  header: {
    ground: '#dcd1e6',
    ink: '#322143',
    art: 'tracing-navigation',
    size: 22,
    before: <PhotoPointIcon name="layers" size={22} color={accent} />,
  },
  strip: {
    ground: '#f6f0f8ed',
    art: <StretchedArt name="tracing-paper" opacity={0.36} />,
    size: 21,
    height: 49,
    largeHeight: 90,
    space: { vertical: 9, right: 0 },
    isFolder: true,
  },
  button: { corner: 15, line, weight: '700' },
  choice: {
    height: 68,
    corner: 17,
    line: accent,
    art: { usual: 'tracing-source-row', chosen: 'tracing-selected-row' },
  },
  pin: {
    colour: red,
    ink: '#25192c',
    fill: '#ffffff',
    line: red,
    lean: 13,
    body: { needle: 11 },
    spot: { ring: 23 },
  },
  thumbnail: { border: 1, borderColour: line, radius: 13, line: red, lean: 15, spot: { ring: 12 } },
  loupe: {
    share: 0.59,
    rim: { width: 225, height: 230, x: 112, y: 116, radiusX: 109.5, radiusY: 113 },
    marker: {
      radius: 21,
      stem: 108,
      lean: 24,
      colour: loupeRed,
      fill: '#fff9f9',
      ink: '#171313',
      line: { colour: loupeRed, width: 3 },
      stemWidth: 3,
      halo: '#fef4e2',
      hasFrame: true,
    },
  },
  photo: {
    aspects: { asked: 1.39, compared: 2.02, discussed: 1.6 },
    whole: { corner: 12, height: 1.23 },
    hint: 'page',
    arrows: { vertical: 'press' },
  },
  unavailable: { name: 'tracing-unavailable', width: 202, height: 131 },

  backdrops: { lobby: folder, page: folder, photo: ground, forward: folder },
  sheet: {},

  lobby: {
    intro: 'Отметьте на фото нужное место и отправьте выбранным людям.',
    heading: { folder: 'tracing-lobby-heading' },
    binding: 0,
    question: 'Кому отправить?',
    hints: {
      one: 'Например, близкому или коллеге',
      group: 'Семья, дом, проект',
      many: 'Выбрать из друзей и семьи',
    },
    hasRings: true,
    review: 'Выберите участников, которым отправить карточку.',
  },
  camera: { hasCorners: true, shutter: 'none' },
  source: { place: 'low', question: { says: 'Откуда взять фото?' }, chatTitle: 'Фото из чата' },
  draft: { undo: ['menu'], enlarge: 'menu', question: 'point', sendIcon: 'send' },
  talk: { agreed: 'photo', otherPoint: 'Выбрать №{0}' },
  outcome: {
    title: 'Обсуждение завершено',
    result: 'Автор выбрал точку №{0}',
    backdrop: 'tracing-outcome-backdrop',
    picture: { window: 379, width: 229, height: 125 },
    forwardIcon: 'gallery',
  },
  forward: {
    titleSize: 24,
    icon: <Icon name="forward" size={28} color={ink} />,
    header: {
      borderWidth: 1,
      borderColor: '#fbf6ffd9',
      borderTopLeftRadius: 20,
      borderBottomRightRadius: 32,
      backgroundColor: '#f6eff6d9',
    },
    headerArt: <StretchedArt name="tracing-paper" opacity={0.55} />,
    preview: 'below',
    rowHeight: 64,
    people: { ground: '#e8e0ec' },
    line: 1,
    mark: { ground: accent, corner: 26 },
  },
};
