/** Colours as #rrggbb or #rrggbbaa, or "transparent". The native side reads the same names. */
export type ThemePalette = typeof grayBlue;
export type ThemeId = 'gray-blue' | 'mint' | 'sand' | 'lilac' | 'blue-accent' | 'dark' | 'alternative';

export const defaultTheme: ThemeId = 'gray-blue';

const grayBlue = {
  /** Titles, main text, icons. */
  ink: '#153856',
  /** Body text. */
  text: '#315a7e',
  /** Captions, inactive icons. */
  muted: '#637e94',
  /** The accent: primary buttons, links, selection, progress. */
  blue: '#288bd5',
  /** The accent as a surface: secondary buttons, selected cards. */
  blueLight: '#e8f3fb',
  background: '#edf3f8',
  homeBackground: '#edf3f8',
  /** The bar at the bottom of the home screen. */
  nav: '#f8fbfe',
  line: '#ccdce8',
  /** The brand's lettering, and a second accent. */
  purple: '#7357ba',
  /** White on accent surfaces, in every theme. */
  white: '#ffffff',
  onAccent: '#ffffff',
  /** Cards, fields, sheets. */
  surface: '#ffffff',
  contactCard: '#ffffff',
  contactList: '#edf3f8',
  /** Behind a call. */
  call: '#e1f3ff',
  /** The call button of a contact, and its border. */
  contactCall: '#e0edf6',
  contactCallBorder: '#c6dbea',
  green: '#229579',
  red: '#cf4559',
  header: '#f8fbfe',
  headerText: '#153856',
  headerMuted: '#637e94',
  headerAccent: '#288bd5',
  /** Search fields, locked fields, pressed rows. */
  search: '#f6f9fc',
  avatarInk: '#264462',
  /** Message bubbles. */
  incoming: '#ffffff',
  outgoing: '#cceaff',
  composer: '#f3f8f3ed',
  composerInk: '#1d2524',
  composerBorder: '#ffffff',
  composerMuted: '#707b76',
  successSurface: '#e6f2eb',
  successInk: '#2f6950',
  softErrorSurface: '#fdf1f2',
  errorSurface: '#fbe8e9',
  errorInk: '#a03840',
};

/**
 * What the settings offer, in this order. `colors` is the theme's own table, good for a swatch; what a theme derives
 * from its other colours is only in its `palette`.
 */
export const themes: readonly { id: ThemeId; name: string; colors: Readonly<ThemePalette> }[] = [
  { id: 'gray-blue', name: 'Серо-голубой', colors: grayBlue },
  {
    id: 'mint',
    name: 'Мятный',
    colors: {
      ...grayBlue,
      ink: '#22463c',
      text: '#426857',
      muted: '#5c7b6c',
      blue: '#298c75',
      blueLight: '#e4f3ec',
      background: '#e4eee8',
      line: '#cadcd0',
      purple: '#5a7d72',
      surface: '#fcfffd',
      header: '#f4f9f5',
      headerText: '#22463c',
      headerMuted: '#5c7b6c',
      headerAccent: '#298c75',
      search: '#f3f8f4',
      outgoing: '#d5eee1',
    },
  },
  {
    id: 'sand',
    name: 'Тёплый песочный',
    colors: {
      ...grayBlue,
      ink: '#3b4149',
      text: '#65605a',
      muted: '#776e63',
      blue: '#4d819d',
      blueLight: '#e8f0f3',
      background: '#eee9df',
      line: '#ded7cb',
      purple: '#786496',
      surface: '#fffdfa',
      header: '#faf8f3',
      headerText: '#3b4149',
      headerMuted: '#776e63',
      headerAccent: '#4d819d',
      search: '#f9f6f0',
      outgoing: '#eee5d1',
    },
  },
  {
    id: 'lilac',
    name: 'Сиреневый',
    colors: {
      ...grayBlue,
      ink: '#393451',
      text: '#62516f',
      muted: '#77688a',
      blue: '#8462ba',
      blueLight: '#eee7f8',
      background: '#eae6f2',
      line: '#d9cfe6',
      purple: '#7954b2',
      surface: '#fefcff',
      header: '#f8f5fc',
      headerText: '#393451',
      headerMuted: '#77688a',
      headerAccent: '#8462ba',
      search: '#f7f3fc',
      outgoing: '#e5daf5',
    },
  },
  {
    id: 'blue-accent',
    name: 'Синий акцент',
    colors: {
      ...grayBlue,
      ink: '#193b57',
      muted: '#617b90',
      blue: '#388ed0',
      blueLight: '#e8f2fa',
      background: '#e5edf4',
      line: '#c9d9e5',
      purple: '#e4dbff',
      header: '#254560',
      headerText: '#f4f8fc',
      headerMuted: '#b4c8d9',
      headerAccent: '#8bcaff',
      search: '#f8fbfd',
    },
  },
  {
    id: 'dark',
    name: 'Тёмная тема',
    colors: {
      ...grayBlue,
      ink: '#e6eef6',
      text: '#c5d4e3',
      muted: '#a9bccd',
      blue: '#78b9e8',
      blueLight: '#344d63',
      background: '#1a2633',
      line: '#3a4d60',
      purple: '#c5aff5',
      onAccent: '#153856',
      surface: '#293a4c',
      call: '#202e3d',
      green: '#70d6af',
      red: '#ff99a8',
      header: '#202e3d',
      headerText: '#e6eef6',
      headerMuted: '#a9bccd',
      headerAccent: '#78b9e8',
      search: '#243545',
      incoming: '#424047',
      outgoing: '#243e54',
      composer: '#253a4cf5',
      composerInk: '#e6eef6',
      composerBorder: '#526c83',
      composerMuted: '#a9bccd',
      successSurface: '#244c43',
      successInk: '#9fe0c4',
      softErrorSurface: '#403544',
      errorSurface: '#532f3b',
      errorInk: '#ffc0c8',
    },
  },
  {
    id: 'alternative',
    name: 'Альтернатива',
    colors: {
      ...grayBlue,
      ink: '#10345c',
      muted: '#718eae',
      blue: '#229bff',
      blueLight: '#e5f4ff',
      background: '#f4fbff',
      homeBackground: '#fbfdff',
      nav: '#ffffffed',
      line: '#e1edf6',
      purple: '#7850b6',
      red: '#fa655e',
      header: '#ffffffcc',
      headerText: '#10345c',
      headerMuted: '#718eae',
      headerAccent: '#229bff',
      search: '#edf4f9',
      avatarInk: '#10345c',
      composerMuted: '#8b938e',
    },
  },
];

/** The id itself, or the default for whatever is none. */
export function validTheme(id: unknown): ThemeId {
  return themes.find(theme => theme.id === id)?.id ?? defaultTheme;
}

/** Whether the contacts of the home screen lie on white panels. */
export function hasContactPanel(id: ThemeId): boolean {
  return id === 'mint' || id === 'sand' || id === 'blue-accent';
}

/** Whether what stands in the head of the screen is light. */
export function hasDarkHeader(id: ThemeId): boolean {
  return id === 'dark' || id === 'blue-accent';
}

export function palette(id: ThemeId): ThemePalette {
  const own = themes.find(theme => theme.id === id)!.colors;
  const homeBackground = id === 'alternative' ? own.homeBackground : own.background;
  return {
    ...own,
    homeBackground,
    nav: id === 'alternative' ? own.nav : own.header,
    contactCall: id === 'gray-blue' ? own.contactCall : own.blueLight,
    contactCallBorder: id === 'gray-blue' ? own.contactCallBorder : 'transparent',
    contactCard: hasContactPanel(id) ? '#ffffff' : own.surface,
    contactList: hasContactPanel(id) ? '#ffffff' : homeBackground,
  };
}
