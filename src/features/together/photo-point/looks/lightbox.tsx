/*
 * Describes a dark look as data for the same components. It has a `strip`, so the header shows the
 * brand and the title goes below it, at least 78 high, or 116 at the source because of
 * `isLargeAtSource`. The strip isn't a folder, so the menu stays in the header, where this look
 * also allows the undo button. There is no `sheet`, so `PhotoPointStationery` draws nothing, and
 * no `titleFont`, so titles keep the usual font.
 */
import { uiSize } from '@/ui/kit/text/ui-scale';
import { StretchedArt } from '../look/art';
import { PhotoPointIcon } from '../look/icon';
import type { PhotoPointLook } from './photo-point-look';

/**
 * The pin has it as `colour` and as `ink`, which works because the number lies on the dark
 * `glass`. `Badge` would put one on the other, but it isn't drawn here: the strip doesn't set
 * `hasNumber` and shows its icon instead.
 */
const accent = '#63e0e2';
/**
 * Also the border of thumbnails, which so stay duller than the pins.
 */
const line = '#566669';
/**
 * Fills the head of a pin and the dot at its tip; it has to stay dark enough for the bright number
 * and outline.
 */
const glass = '#113135';
/**
 * The same picture lies behind the title strip and behind the header of the forward page, so the
 * two match.
 */
const glow = <StretchedArt name="lightbox-outcome-header" />;
/**
 * At 0.27 the texture is faint, and most of what is seen is the `background` colour that the page
 * paints beneath it. All four backdrops share this element, so the ground doesn't change from one
 * stage to another.
 */
const ground = <StretchedArt name="lightbox-paper" opacity={0.27} />;

/** A dark table that shines where a photo lies. */
export const lightbox: PhotoPointLook = {
  name: 'Световой стол',
  barStyle: 'light-content',
  ink: '#f5f9f8',
  muted: '#bacaca',
  accent,
  primary: '#20c7c7',
  onAccent: '#07191a',
  alarm: '#ff9d98',
  paper: '#263234',
  background: '#172124',
  line,
  selected: '#1c4144',
  shadow: '#00000080',
  corner: 10,

  header: { ground: '#1c272a', ink: '#f3f8f9', art: 'lightbox-navigation', size: 22 },
  strip: {
    ground: '#1c272a',
    art: glow,
    size: 22,
    height: 78,
    largeHeight: 116,
    space: { vertical: 13, right: 62 },
    icon: { name: 'target', colour: accent },
    isLargeAtSource: true,
  },
  button: { corner: 11, line: '#73f2ee', weight: '700' },
  choice: { height: 77, corner: 12, line: '#55f1ed' },
  pin: {
    colour: accent,
    ink: accent,
    fill: glass,
    line: accent,
    lean: 0,
    body: { needle: 0 },
    spot: { frame: { width: 38, height: 28 }, dot: 4 },
  },
  thumbnail: {
    border: 2,
    borderColour: line,
    radius: 18,
    line: '#fff6e8',
    lean: 0,
    spot: { frame: { width: 24, height: 16 } },
  },
  loupe: {
    share: 0.69,
    rim: { width: 263, height: 298, x: 131, y: 132, radiusX: 128, radiusY: 130 },
    marker: {
      radius: 26,
      stem: 61,
      lean: 0,
      colour: '#58ebee',
      fill: '#122427',
      ink: '#69f4f4',
      line: { colour: '#58ebee', width: 3 },
      stemWidth: 4,
      dot: { fill: '#202a2d', line: { colour: '#58ebee', width: 3 } },
    },
  },
  photo: {
    aspects: { compared: 2.02, discussed: 1.75 },
    whole: { corner: 12, height: 1.23 },
    hint: 'strip',
    arrows: { vertical: 'button' },
  },
  unavailable: { name: 'lightbox-unavailable', width: 112, height: 92 },

  backdrops: { lobby: ground, page: ground, photo: ground, forward: ground },

  lobby: {
    intro: 'Отметьте на фото нужное место и отправьте близким.',
    heading: 'strip',
    binding: 0,
    question: 'Кому отправить?',
    hints: {
      one: 'Например, другу или родственнику',
      group: 'Семья, дом, близкие',
      many: 'Выберите несколько контактов',
    },
    hasRings: true,
  },
  camera: { hasCorners: true, shutter: 'plain' },
  source: {
    place: 'page',
    question: { says: 'Откуда взять фото?', isInStrip: true },
    isTwoSteps: true,
    chatTitle: 'Покажи где',
  },
  draft: {
    subtitle: 'Отметьте нужное место на фото и добавьте комментарий.',
    undo: ['header', 'page'],
    enlarge: 'photo',
    photos: ['Моё фото', 'Пример'],
    question: 'comment',
  },
  talk: { subtitle: 'Обсуждение этой точки', hasIcons: true, agreed: 'photo' },
  outcome: {
    title: 'Обсуждение завершено',
    result: 'Автор выбрал точку №{0}',
    art: 'lightbox-outcome-panel',
    picture: { window: 401, width: 258, height: 133 },
    forwardIcon: 'send',
  },
  forward: {
    titleSize: 21,
    icon: <PhotoPointIcon name="target" size={28} color={accent} />,
    // There its picture has something to show.
    header: { paddingRight: uiSize(62) },
    headerArt: glow,
    preview: 'above',
    rowHeight: 54,
    people: {},
    line: 2,
    mark: 'ring',
  },
};
