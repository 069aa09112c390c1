import { type ComponentType, type PropsWithChildren, useEffect } from 'react';
import { View } from 'react-native';
import { saveThemePreference, useThemePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { themes as appThemes, type ThemeId } from '@/ui/theme/themes';

/** What the gallery offers as themes: each wraps an entry in what gives it its colours. */
export const themes: Readonly<Record<string, ComponentType<PropsWithChildren>>> = Object.fromEntries(
  appThemes.map(({ id }) => [id, ({ children }: PropsWithChildren) => <Themed id={id}>{children}</Themed>]),
);

/** Chooses the theme for the whole browser, the app included: parts of the interface know no other way. */
function Themed({ id, children }: PropsWithChildren<{ id: ThemeId }>) {
  const current = useThemePreference();
  useEffect(() => {
    if (current !== id) void saveThemePreference(id);
  }, [current, id]);
  return (
    <View key={current} style={{ backgroundColor: colors.background, padding: 16 }}>
      {children}
    </View>
  );
}
