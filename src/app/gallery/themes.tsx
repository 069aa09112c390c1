import { type ComponentType, type PropsWithChildren, useEffect } from 'react';
import { View } from 'react-native';
import { saveThemePreference, themePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { themes as appThemes, type ThemeId } from '@/ui/theme/themes';

/** What the gallery offers as themes: each wraps an entry in what gives it its colours. */
export const themes: Readonly<Record<string, ComponentType<PropsWithChildren>>> = Object.fromEntries(
  appThemes.map(({ id }) => [id, ({ children }: PropsWithChildren) => <Themed id={id}>{children}</Themed>]),
);

/** Chooses the theme for the whole browser, the app included. */
function Themed({ id, children }: PropsWithChildren<{ id: ThemeId }>) {
  useEffect(() => {
    if (themePreference() !== id) void saveThemePreference(id);
  }, [id]);
  return <View style={{ backgroundColor: colors.background, padding: 16 }}>{children}</View>;
}
