/*
 * Describes one look as data: colours, sizes, names of pictures, words and some ready elements,
 * which the components read through `usePhotoPointLook`. It has no `strip`, so `PhotoPointTitle`
 * draws nothing and the header carries the title where the page doesn't. It does have a `sheet`,
 * so `PhotoPointStationery` draws its paper. The elements are made once, when the module loads,
 * and can't depend on the state of a page.
 */
import { StyleSheet, View } from 'react-native';
import { Icon } from '@/ui/kit/icons/icon';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { PlacedArt, StretchedArt } from '../look/art';
import { PhotoPointIcon } from '../look/icon';
import type { PhotoPointLook } from './photo-point-look';

/**
 * Needed outside of the object because the forward icon takes it too, and an object can't read its
 * own fields while it is being made.
 */
const ink = '#342a1b';
/**
 * Also the line of a choice and the ground of the mark in `forward`, which change along with it.
 */
const accent = '#535729';
/**
 * Also the border of a thumbnail, which so looks cut from the same paper.
 */
const paper = '#f4ead6';
/**
 * Shared by the general lines and the edge of buttons.
 */
const line = '#c6b999';
/**
 * Both `colour` and `fill` of the pin: the needle takes the first, the head and the dot at the tip
 * the second, so they look like one piece. The number on it needs a dark ink.
 */
const yellow = '#efb728';
/**
 * For the marker in the loupe alone, so a change here leaves the pins on the photo as they are.
 */
const loupeYellow = '#f4b52d';
/**
 * The people icon gets it by hand, as `PhotoPointIcon` would otherwise draw in its default blue.
 */
const headerInk = '#fff8e7';
/**
 * One element serves as the backdrop of the lobby, the pages and the photo. That works because
 * elements are never changed, and each place mounts its own copy.
 */
const ground = <StretchedArt name="field-paper" />;
/**
 * Used twice: scaled, as the width of the binding drawn in the backdrop, and as the plain number
 * in `lobby.binding`. A single constant keeps the two in step.
 */
const BINDING = 20;

/**
 * Has to stand above `field`: the object reads these styles while the module loads, and a constant
 * further down would throw at that point. The binding has both top and bottom at 0, so it runs
 * along the full height of the page.
 */
const styles = StyleSheet.create({
  divider: { width: 1, height: uiSize(23), backgroundColor: '#dbd2b9' },
  binding: { position: 'absolute', top: 0, bottom: 0, left: 0, width: uiSize(BINDING) },
});

/** A bound notebook, in which things grow at the edges of its pages. */
export const field: PhotoPointLook = {
  name: 'Полевой блокнот',
  barStyle: 'light-content',
  ink,
  muted: '#5f5743',
  accent,
  primary: '#535927',
  onAccent: '#fff',
  alarm: '#b3261e',
  paper,
  background: '#ecdfc9',
  line,
  selected: '#e6e5c6',
  shadow: '#36281448',
  titleFont: 'serif',
  corner: 14,

  header: {
    ground: '#50502e',
    ink: headerInk,
    art: 'field-navigation',
    size: 19,
    after: (
      <>
        <View style={styles.divider} />
        <PhotoPointIcon name="people" size={22} color={headerInk} />
      </>
    ),
  },
  button: { corner: 24, line, weight: '600' },
  choice: { height: 79, corner: 4, line: accent, art: { usual: 'field-source-row', chosen: 'field-source-row' } },
  pin: {
    colour: yellow,
    ink: '#20170c',
    fill: yellow,
    line: '#fff6e8',
    lean: 7,
    body: { needle: 0 },
    spot: { dot: 5 },
  },
  thumbnail: { border: 7, borderColour: paper, radius: 12, line: '#fff6e8', lean: 4, spot: { dot: 3.5 } },
  loupe: {
    share: 0.68,
    rim: { width: 315, height: 280, x: 123, y: 129, radiusX: 120, radiusY: 125 },
    marker: {
      radius: 24,
      stem: 79,
      lean: 16,
      colour: loupeYellow,
      fill: loupeYellow,
      ink: '#171313',
      line: { colour: '#fff6df', width: 2 },
      stemWidth: 4,
      halo: '#fef4e2',
      dot: { fill: loupeYellow, line: { colour: '#fff5de', width: 2 } },
    },
  },
  photo: {
    mount: { ground: '#fef5e2', line: '#dfcbb0' },
    aspects: { asked: 1.29, compared: 1.82, discussed: 1.63 },
    whole: { corner: 0, height: 1.23 },
    hint: 'page',
    arrows: { vertical: 'press', hasWords: true },
  },
  unavailable: { name: 'field-unavailable', width: 147, height: 113 },

  backdrops: {
    lobby: (
      <>
        {ground}
        <View style={styles.binding}>
          <StretchedArt name="field-detail" />
        </View>
      </>
    ),
    page: ground,
    photo: ground,
    forward: <StretchedArt name="field-outcome-backdrop" />,
  },
  sheet: {
    lobby: (
      <PlacedArt
        name="field-lobby-sprig"
        style={{ top: 0, right: 0, width: uiSize(53), height: uiSize(153), opacity: 0.91 }}
      />
    ),
    list: (
      <PlacedArt
        name="field-page-grass"
        fit="contain"
        style={{ right: '5%', bottom: '3%', width: uiSize(137), height: uiSize(154) }}
      />
    ),
  },

  lobby: {
    title: 'Полевой блокнот',
    intro: 'Отправьте фото и отметьте на нём нужное место.',
    heading: { label: 'field-lobby-label' },
    binding: BINDING,
    question: 'Кому показать?',
    hints: { one: 'Показать точку в личном чате', group: 'В общем чате', many: 'Выбрать сразу несколько' },
    review: 'Выберите участников обсуждения.',
  },
  camera: { shutter: 'none' },
  source: { place: 'page', question: { says: 'Откуда взять фото?' }, chatTitle: 'Фото из чата' },
  draft: { undo: ['page'], enlarge: 'menu', question: 'comment', sendIcon: 'send' },
  talk: { agreed: 'photo', otherPoint: 'Выбрать №{0}' },
  outcome: {
    title: 'Обсуждение завершено',
    result: 'Автор выбрал точку №{0}',
    backdrop: 'field-outcome-backdrop',
    picture: { window: 392, width: 187, height: 135 },
    beside: 'description',
    forwardIcon: 'send',
  },
  forward: {
    titleSize: 22,
    icon: <Icon name="forward" size={40} color={ink} />,
    tile: { ground: '#ecdec8', corner: 10 },
    header: { backgroundColor: '#f8edde8f', borderRadius: 12 },
    footArt: (
      <PlacedArt
        name="field-forward-grass"
        fit="contain"
        style={{ right: 0, bottom: uiSize(56), width: uiSize(159), height: uiSize(150) }}
      />
    ),
    rowHeight: 71,
    people: { group: 39, person: 51 },
    line: 1,
    mark: { ground: accent, corner: 6 },
  },
};
