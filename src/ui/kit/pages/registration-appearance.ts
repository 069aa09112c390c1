/*
 * Produces the styles of the registration pages from a scaling function and an optional palette.
 * Each colour is settled on its own: the palette's if there is one, or else a fixed warm colour.
 * Sizes go through `scale`, which by default leaves them as they are, while hairlines and some
 * touch heights stay outside it. The function keeps no state, so a new scale or theme calls for a
 * new call.
 */
import type { TextStyle, ViewStyle } from 'react-native';
import type { ThemePalette } from '../../theme/themes';

/**
 * The fixed colours that have a name. Some fallbacks stand directly in the function instead, such
 * as the border of `surface`, so a change here doesn't reach all of the warm look.
 */
export const registrationPalette = {
  paper: '#fffaf5',
  field: '#ffffff',
  ink: '#17223e',
  muted: '#636a7b',
  line: '#e7d6c8',
  peach: '#fff0e1',
  blue: '#1689ed',
  locked: '#969aa8',
  success: '#258132',
} as const;

/**
 * Views and texts are kept apart so that the compiler refuses, say, a font size on `surface`.
 * `lockedInput` holds nothing but two colours and `secondary` has no padding or radius: they are
 * meant to lie over `input` and `button`.
 */
type RegistrationAppearance = Record<'surface' | 'button' | 'secondary', ViewStyle> &
  Record<
    'title' | 'input' | 'lockedInput' | 'small' | 'buttonText' | 'waiting' | 'confirmed' | 'legalText' | 'legalLink',
    TextStyle
  >;

/**
 * The look of the registration pages: warm and always the same, or in the colours of `palette` where the pages follow
 * the theme.
 */
export function registrationAppearance(
  scale: (size: number) => number = size => size,
  palette?: Readonly<ThemePalette>,
): RegistrationAppearance {
  const fixed = registrationPalette;
  // Shared by the title, the input and the legal text. `waiting` has a darker fallback of its own
  // and so reads the palette itself.
  const ink = palette?.ink ?? fixed.ink;
  // Serves the input alone; `surface` and `secondary` take the same palette colour but fall back
  // to other fixed ones.
  const line = palette?.line ?? fixed.line;
  const type = (fontSize: number, lineHeight: number) => ({
    fontSize: scale(fontSize),
    lineHeight: scale(lineHeight),
  });
  // The input's height never falls below 44: a scale of one half would give 22 and is raised to
  // 44, while one and a half gives 66. The button's least height is 44 at any scale. `secondary`
  // sets shadow opacity and elevation to zero because it would otherwise inherit the button's
  // shadow. The colour of `legalLink` depends on whether a palette is given at all, not on a
  // colour in it.
  return {
    surface: {
      backgroundColor: palette?.background ?? fixed.paper,
      borderColor: palette?.line ?? '#f0dfcf',
      borderWidth: 1,
      borderRadius: scale(22),
      padding: scale(16),
      gap: scale(10),
      overflow: 'hidden',
    },
    title: { ...type(26, 32), fontWeight: '700', marginBottom: scale(4), color: ink },
    input: {
      ...type(15, 21),
      minHeight: Math.max(44, scale(44)),
      paddingHorizontal: scale(13),
      paddingVertical: scale(10),
      borderWidth: 1,
      borderRadius: scale(13),
      backgroundColor: palette?.surface ?? fixed.field,
      borderColor: line,
      color: ink,
    },
    lockedInput: { color: palette?.muted ?? fixed.locked, backgroundColor: palette?.search ?? '#faf9f7' },
    small: { ...type(12, 17), color: palette?.muted ?? fixed.muted },
    button: {
      alignSelf: 'center',
      width: '86%',
      maxWidth: scale(360),
      minHeight: 44,
      paddingHorizontal: scale(12),
      paddingVertical: scale(9),
      borderRadius: scale(14),
      borderWidth: 1,
      backgroundColor: palette?.blue ?? fixed.blue,
      borderColor: palette?.blue ?? '#087bda',
      shadowColor: palette?.blue ?? '#2488d8',
      shadowOpacity: 0.13,
      shadowRadius: scale(5),
      shadowOffset: { width: 0, height: 2 },
      elevation: 2,
    },
    secondary: {
      alignSelf: 'flex-start',
      width: 'auto',
      shadowOpacity: 0,
      elevation: 0,
      backgroundColor: palette?.blueLight ?? fixed.peach,
      borderColor: palette?.line ?? '#f2ddc8',
    },
    buttonText: {
      ...type(15, 20),
      fontWeight: '600',
      textAlign: 'center',
      flexShrink: 1,
      color: palette?.onAccent ?? '#ffffff',
    },
    waiting: { ...type(19, 25), fontWeight: '700', textAlign: 'center', color: palette?.ink ?? '#111111' },
    confirmed: { ...type(21, 27), fontWeight: '700', textAlign: 'center', color: palette?.green ?? fixed.success },
    legalText: { ...type(13, 18), color: ink },
    legalLink: { ...type(13, 18), textDecorationLine: 'underline', color: palette ? '#168bea' : '#057bdf' },
  };
}
