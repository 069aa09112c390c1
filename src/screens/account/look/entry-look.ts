import { registrationAppearance } from '@/ui/kit/pages/registration-appearance';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { ThemePalette } from '@/ui/theme/themes';

/** The look of the pages on which people connect: cut like the registration, in the colours of the theme. */
export function contactEntryAppearance(
  scale: (size: number) => number = size => size,
  palette: Readonly<ThemePalette> = colors,
) {
  const look = registrationAppearance(scale, palette);
  return {
    ...look,
    input: { ...look.input, backgroundColor: palette.search },
    confirmed: { ...look.confirmed, color: palette.successInk },
    legalLink: { ...look.legalLink, color: palette.blue },
  };
}

export const contactEntryStyles = themedStyles(() => contactEntryAppearance(uiSize));

/** For screens in this look: they are drawn again when the theme changes. */
export function useContactEntryTheme(): Readonly<ThemePalette> {
  return colors;
}
