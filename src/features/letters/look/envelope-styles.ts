/*
 * Holds the styles of both modes with their colours, and works out which one applies now. A stored
 * choice is checked against the list of its mode, then resolved to an id, and the id looks up the
 * design and the picture. The order of the lists carries meaning, because the light or dark
 * setting of the device picks by position. Colours come in two sets: one for the pages, one for
 * the sheets that lie on them.
 */
import { useColorScheme } from 'react-native';
import { isOneOf } from '@/basics/record-checks';
import { artwork } from '@/platform/artwork';
import { deviceStylePreference, useDeviceStyle } from '@/ui/theme/device-style';

/** Of letters that help later, and of those that two people open at the same time. */
export type EnvelopeMode = keyof typeof envelopeStyles;

/** The first of each mode goes with a light device, the last with a dark one. */
export const envelopeStyles = { support: ['s1', 's2', 's3', 's4'], together: ['j1', 'j2', 'j3', 'j4'] } as const;

/**
 * All eight ids of both modes. The tables below are records over this type, so a style added to a
 * list doesn't compile until it has colours in each.
 */
export type EnvelopeStyleId = (typeof envelopeStyles)[EnvelopeMode][number];

/**
 * `ink`, `muted` and `onAccent` depend on the grounds they stand on, so change them in pairs. In
 * the dark styles the accent is light and `onAccent` dark: 's4' has #321e20 on #ffa773, while 's1'
 * has white on #193c85.
 */
export type EnvelopePalette = {
  background: string;
  /** Cards, panels, buttons. */
  surface: string;
  /**
   * Has to stand out from both `background` and `surface`: dark in the light styles, light in 's4'
   * and 'j4'.
   */
  ink: string;
  muted: string;
  accent: string;
  onAccent: string;
  /** Round buttons and other soft grounds. */
  soft: string;
  line: string;
};

/** Of the pages around the letters. Names are in Russian. */
export const envelopeDesigns: Readonly<
  Record<EnvelopeStyleId, { name: string; dark: boolean; palette: EnvelopePalette }>
> = {
  s1: {
    name: 'Бумажная почта',
    dark: false,
    palette: {
      background: '#f5ebd7',
      surface: '#fffaec',
      ink: '#1a294b',
      muted: '#56596a',
      accent: '#193c85',
      onAccent: '#ffffff',
      soft: '#e4e6ed',
      line: '#d0bfa1',
    },
  },
  s2: {
    name: 'Книжная полка',
    dark: false,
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
  },
  s3: {
    name: 'Окно в сад',
    dark: false,
    palette: {
      background: '#f4eedc',
      surface: '#fff9e9',
      ink: '#442a3b',
      muted: '#67594d',
      accent: '#844028',
      onAccent: '#fffdf3',
      soft: '#e3ebd5',
      line: '#c8c0a3',
    },
  },
  s4: {
    name: 'Ночник',
    dark: true,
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
  },
  j1: {
    name: 'Два огонька',
    dark: false,
    palette: {
      background: '#f6edda',
      surface: '#fff9eb',
      ink: '#25253b',
      muted: '#62574b',
      accent: '#374477',
      onAccent: '#fff9ec',
      soft: '#f2e0bb',
      line: '#d5bfa2',
    },
  },
  j2: {
    name: 'Два берега',
    dark: false,
    palette: {
      background: '#f8ecd5',
      surface: '#fff9ea',
      ink: '#153b40',
      muted: '#515e59',
      accent: '#116561',
      onAccent: '#fffcef',
      soft: '#d8e9db',
      line: '#c9bea3',
    },
  },
  j3: {
    name: 'Фотолаборатория',
    dark: false,
    palette: {
      background: '#eadecf',
      surface: '#fff5e7',
      ink: '#3f2825',
      muted: '#68514a',
      accent: '#832e26',
      onAccent: '#fff7ed',
      soft: '#ead6c9',
      line: '#ccada0',
    },
  },
  j4: {
    name: 'Два билета',
    dark: true,
    palette: {
      background: '#241d2a',
      surface: '#342a38',
      ink: '#fff3df',
      muted: '#d1bbc8',
      accent: '#e3bb79',
      onAccent: '#33252e',
      soft: '#473746',
      line: '#715c6d',
    },
  },
};

/**
 * Don't mix these with the palette, although some names are the same. In 's4' the palette has the
 * light ink #fff2dd for a dark page, but the paper is #ebc8b3 and needs the dark ink #3b2425. In
 * 'j4' both are dark, and both inks light.
 */
type EnvelopePaper = {
  paper: string;
  ink: string;
  muted: string;
  edge: string;
  /** Around photos and films. */
  mat: string;
  accent: string;
  /** Ornaments on the mat. */
  foil: string;
};

/** Of the letters themselves: a dark page can have light ones. */
export const envelopePapers: Readonly<Record<EnvelopeStyleId, EnvelopePaper>> = {
  s1: {
    paper: '#f6ead3',
    ink: '#2b3146',
    muted: '#62564c',
    edge: '#ad9683',
    mat: '#f3e5cb',
    accent: '#496685',
    foil: '#b86350',
  },
  s2: {
    paper: '#f6ead3',
    ink: '#28352d',
    muted: '#655643',
    edge: '#ab8e5f',
    mat: '#334b41',
    accent: '#415844',
    foil: '#d6ba7c',
  },
  s3: {
    paper: '#f6ead3',
    ink: '#482f39',
    muted: '#69564e',
    edge: '#b89771',
    mat: '#dbe0c6',
    accent: '#586749',
    foil: '#985a52',
  },
  s4: {
    paper: '#ebc8b3',
    ink: '#3b2425',
    muted: '#644647',
    edge: '#987875',
    mat: '#3c2a3a',
    accent: '#74474b',
    foil: '#d8a994',
  },
  j1: {
    paper: '#faf1e3',
    ink: '#312837',
    muted: '#665949',
    edge: '#b09676',
    mat: '#3f384a',
    accent: '#575065',
    foil: '#edca86',
  },
  j2: {
    paper: '#f7e6d3',
    ink: '#1a3b3d',
    muted: '#565b51',
    edge: '#af9474',
    mat: '#417574',
    accent: '#285d5d',
    foil: '#d9e8d5',
  },
  j3: {
    paper: '#efe1ce',
    ink: '#3f2923',
    muted: '#685344',
    edge: '#ab9277',
    mat: '#3b302b',
    accent: '#6e3c2f',
    foil: '#e6ceaa',
  },
  j4: {
    paper: '#21121b',
    ink: '#ffe5bd',
    muted: '#e0c3ba',
    edge: '#ac8373',
    mat: '#613943',
    accent: '#edbe76',
    foil: '#e1bc81',
  },
};

/** The place of a style, with an envelope. */
export const envelopeArtwork = (id: EnvelopeStyleId) => artwork(`envelope-themes/${id}`);

/**
 * 'system' is a choice too: it means that the device decides, and isn't the id of a style.
 */
type EnvelopeChoice = EnvelopeStyleId | 'system';

/**
 * The mode is part of the key, so each mode remembers its own choice. Whatever isn't in the list
 * of that mode reads as 'system': nothing stored, a style that has since been removed, or 'j2'
 * under the key of 'support'.
 */
const preference = (mode: EnvelopeMode) =>
  deviceStylePreference<EnvelopeChoice>(`rivu.envelope-style.${mode}.v1`, stored =>
    isOneOf<EnvelopeStyleId>(stored, envelopeStyles[mode]) ? stored : 'system',
  );

/**
 * Made once on loading, so all who use the hook share one preference per mode.
 */
export const envelopePreferences = { support: preference('support'), together: preference('together') };

/** How the letters of a mode look now, and what was chosen for them. */
export function useEnvelopeAppearance(mode: EnvelopeMode) {
  const choice = useDeviceStyle(envelopePreferences[mode]);
  // A device that names no scheme counts as light.
  const isDark = useColorScheme() === 'dark';
  // Index 3 is the last of four. Both lists must keep that length and order for a dark device to
  // get the dark style.
  const id = choice === 'system' ? envelopeStyles[mode][isDark ? 3 : 0] : choice;
  // `dark` comes from the design, not from the device: with 's1' chosen on a dark device it is
  // false.
  return { id, choice, ...envelopeDesigns[id], art: envelopeArtwork(id) };
}
