/*
 * Gathers the pictures for the four joint styles and builds the design of each from them.
 * `jointArt` groups pictures by the place they depict, while `jointDesigns` is looked up by style
 * and takes a cover and a room from one such group. `jointStyle` turns an arbitrary id into a key
 * that is sure to have a design.
 */
import { artwork } from '@/platform/artwork';
import { envelopeArtwork } from './envelope-styles';

const drawn = (name: string) => artwork(`envelope-reference/together/${name}`);

/** What the pages of letters for two are dressed with, by their place. */
export const jointArt = {
  lamps: {
    cover: drawn('lamps-cover'),
    mark: drawn('lamps-mark'),
    night: drawn('lamps-night'),
    paper: drawn('lamps-paper'),
    room: drawn('lamps-room'),
    own: drawn('lamps-owner'),
    peer: drawn('lamps-guest'),
  },
  shores: {
    cover: drawn('shores-cover'),
    room: drawn('shores-room'),
    paper: drawn('shores-paper'),
    trim: drawn('shores-trim'),
    wave: drawn('shores-wave'),
    seal: drawn('shores-seal'),
  },
  lab: {
    cover: drawn('darkroom-cover'),
    room: drawn('darkroom-room'),
    strip: drawn('darkroom-strip'),
    film: drawn('darkroom-film'),
    silk: drawn('darkroom-silk'),
    paper: drawn('darkroom-paper'),
    wordmark: drawn('darkroom-wordmark'),
  },
  stage: {
    cover: drawn('theatre-cover'),
    curtains: drawn('theatre-curtains'),
    stock: drawn('theatre-stock'),
    seal: drawn('theatre-seal'),
    ticket: drawn('theatre-ticket'),
    wings: drawn('theatre-wings'),
    silk: drawn('theatre-silk'),
    seats: drawn('theatre-seats'),
    envelope: envelopeArtwork('j4'),
  },
};

type JointDesign = {
  /** Texts on `paper`. */
  ink: string;
  /**
   * For lesser texts on `paper`, so it must remain readable there, not on `chrome`.
   */
  muted: string;
  /** Heads and bars. */
  chrome: string;
  /** Texts on `chrome`, whichever of both is the lighter one. */
  light: string;
  /** Cards. */
  paper: string;
  edge: string;
  accent: string;
  /** The font of titles. */
  display?: 'serif';
  cover: ReturnType<typeof artwork>;
  room: ReturnType<typeof artwork>;
};

/**
 * Reads `jointArt` while loading, so it has to come after it. 'j4' differs from the others: its
 * cover is the ticket, and its room the envelope from the general styles. In 'j2' `chrome` is
 * pale, hence the dark `light`.
 */
export const jointDesigns: Readonly<Record<JointStyle, JointDesign>> = {
  j1: {
    ink: '#241c1d',
    muted: '#685949',
    chrome: '#29253c',
    light: '#fff8ed',
    paper: '#fcf3e7',
    edge: '#e0d1bf',
    accent: '#372b48',
    cover: jointArt.lamps.cover,
    room: jointArt.lamps.room,
  },
  j2: {
    ink: '#132637',
    muted: '#545347',
    chrome: '#f7e5cd',
    light: '#162438',
    paper: '#faeddb',
    edge: '#d8bc99',
    accent: '#006765',
    cover: jointArt.shores.cover,
    room: jointArt.shores.room,
  },
  j3: {
    ink: '#2b1711',
    muted: '#6b5142',
    chrome: '#5f1f16',
    light: '#fff0cd',
    paper: '#f4e7d2',
    edge: '#d1b99b',
    accent: '#791d12',
    display: 'serif',
    cover: jointArt.lab.cover,
    room: jointArt.lab.room,
  },
  j4: {
    ink: '#f6e5d0',
    muted: '#e0c3ba',
    chrome: '#21121b',
    light: '#ffe5bd',
    paper: '#371f2a',
    edge: '#74515e',
    accent: '#edbe76',
    cover: jointArt.stage.ticket,
    room: jointArt.stage.envelope,
  },
};

/**
 * A fifth style needs a design above, which the compiler demands, and a case in `jointStyle`,
 * which it doesn't: without it the new id would silently become 'j1', as 's1' does.
 */
export type JointStyle = 'j1' | 'j2' | 'j3' | 'j4';

/** The first design for whatever names none. */
export const jointStyle = (id: string): JointStyle => (id === 'j2' || id === 'j3' || id === 'j4' ? id : 'j1');
