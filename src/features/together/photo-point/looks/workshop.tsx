/*
 * Describes one look as plain data, with shared constants above the table and ready elements for
 * its backdrops. It leaves out several optional entries, and each omission is a choice: without an
 * aspect for asking, the whole photo is seen there, and without a loupe the magnifier is a plain
 * glass. The picture for an unavailable photo is the one the tracing look names too, so it has to
 * stay as long as either look uses it.
 */
import { uiSize } from '@/ui/kit/text/ui-scale';
import { PlacedArt, StretchedArt } from '../look/art';
import { PhotoPointIcon } from '../look/icon';
import { CuttingMat } from './cutting-mat';
import type { PhotoPointLook } from './photo-point-look';

/**
 * The pin icon in the strip takes it as well, to match the words beside it.
 */
const ink = '#172534';
/**
 * Also given to the send icon of the forward page, which is an element with a fixed colour.
 */
const accent = '#a0440b';
/**
 * Cards and the strip share it, so the strip looks like one more piece of the same paper.
 */
const paper = '#fbf1e3';
/**
 * For the thumbnail's border too. The main button and the chosen choice have brighter lines of
 * their own.
 */
const line = '#cbbda8';
/**
 * Both the body and the head of the pin, so that the wedge and the head read as one shape. The
 * pale line around it keeps it visible on a dark photo.
 */
const orange = '#df6b00';
/**
 * Spread into the strip's tag and the lobby's sign, so both say the same in the same ink. The
 * spread comes first in each: a key of the same name written after it would win.
 */
const label = { says: 'Мастерская', ink: '#392109' };
/**
 * Behind pages and enlarged photos only. The lobby lies on the cutting mat, and the forward page
 * has a desk whose height follows its width: 390 wide gives 159 high, from 130 / 53.
 */
const ground = <StretchedArt name="workshop-paper" />;

/** Things lie on a cutting mat, beside a ruler and tools. */
export const workshop: PhotoPointLook = {
  name: 'Мастерская',
  barStyle: 'light-content',
  ink,
  muted: '#4d5761',
  accent,
  primary: '#b94c00',
  onAccent: '#ffffff',
  alarm: '#b3261e',
  paper,
  background: '#f3e8d7',
  line,
  selected: '#ffe3bc',
  shadow: '#48301b44',
  corner: 10,

  header: { ground: '#172e4a', ink: '#f5f7fc', size: 19 },
  strip: {
    ground: paper,
    art: <StretchedArt name="workshop-paper" opacity={0.36} />,
    size: 21,
    height: 54,
    largeHeight: 90,
    space: { vertical: 9, right: 0 },
    icon: { name: 'pin', colour: ink },
    hasNumber: true,
    tag: { ...label, icon: { name: 'tools', colour: '#5d360c' }, ground: '#f1d4ae', line: '#edca9e' },
  },
  button: { corner: 11, line: '#ff9c3d', weight: '700' },
  choice: { height: 70, corner: 12, line: '#f17c32' },
  pin: { colour: orange, ink: '#fff', fill: orange, line: '#fff6e8', lean: 0, body: 'wedge', spot: {} },
  thumbnail: { border: 1, borderColour: line, radius: 13, line: '#fff6e8', lean: 0, spot: {} },
  photo: {
    aspects: { compared: 2.02, discussed: 1.88 },
    whole: { corner: 0 },
    hint: 'nowhere',
    arrows: { vertical: 'always' },
  },
  unavailable: { name: 'tracing-unavailable', width: 202, height: 131 },

  backdrops: {
    lobby: (
      <>
        <CuttingMat />
        <PlacedArt name="workshop-ruler" style={{ top: 0, right: 0, width: uiSize(80), height: uiSize(55) }} />
      </>
    ),
    page: ground,
    photo: ground,
    forward: (
      <PlacedArt
        name="workshop-forward-desk"
        fit="stretch"
        style={{ left: 0, bottom: uiSize(77), width: '100%', aspectRatio: 130 / 53 }}
      />
    ),
  },

  lobby: {
    intro: 'Отметьте на фото нужное место и отправьте близким.',
    heading: 'map',
    sign: { ...label, art: 'workshop-lobby-tag', object: 'workshop-lobby-tools' },
    binding: 0,
    question: 'Кому отправить?',
    hints: {
      one: 'Выбрать из друзей и семьи',
      group: 'Например, «Семья» или «Мастерская»',
      many: 'Выбрать нескольких',
    },
  },
  camera: { isOnCard: true, hasCorners: true, shutter: 'camera' },
  source: { place: 'overLobby', question: { says: 'Выберите источник фото' }, chatTitle: 'Фото из чата' },
  draft: { undo: ['photo'], enlarge: 'photo', photos: ['Моё фото', 'Пример'], question: 'comment' },
  talk: { subtitle: 'Обсуждение этой точки', hasIcons: true, agreed: 'points' },
  outcome: {
    title: 'Решение автора',
    result: 'Выбрана точка №{0}',
    backdrop: 'workshop-outcome-backdrop',
    picture: { window: 395, width: 166, height: 137 },
    beside: 'result',
    forwardIcon: 'gallery',
  },
  forward: {
    titleSize: 24,
    icon: <PhotoPointIcon name="send" size={32} color={accent} />,
    tile: { ground: '#fff9ee', corner: 33 },
    header: {},
    rowHeight: 79,
    people: { group: 39, person: 55 },
    line: 1,
    mark: { ground: '#e76a0b', corner: 6 },
  },
};
