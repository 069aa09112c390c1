/*
 * Puts together the page on which the user picks the app's looks: colour theme, chat aura,
 * wallpaper and hints. The theme and aura lists are built from their tables, and each hands its
 * own save function to Choices. Between them stands whatever another module has registered through
 * provideFeatureLooks, so this page needn't import that module.
 */
import { type ReactNode, useEffect, useSyncExternalStore } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { DefaultChatWallpaper } from '@/screens/chat/wallpaper/wallpaper-editor';
import { HintPreference } from '@/screens/shell/hint-switch';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { chatAuraPreference, saveChatAuraPreference, watchChatAuraPreference } from '@/ui/theme/chat-aura-preference';
import { chatAuras } from '@/ui/theme/chat-auras';
import { loadThemePreference, saveThemePreference, themePreference } from '@/ui/theme/theme-preference';
import { defaultTheme, type ThemePalette, themes } from '@/ui/theme/themes';
import { Choices } from '../hub/choices';

/**
 * One slot for the whole module, drawing nothing until it is filled. It isn't React state: filling
 * it doesn't redraw a page that is already shown, so it has to be filled before the page renders.
 */
let featureLooks = (): ReactNode => null;

/** `draw` gives the choices of how letters and the tools of the chats look. */
export function provideFeatureLooks(draw: () => ReactNode): void {
  // A second call replaces the first; the two aren't drawn together. ThemePreferences calls the
  // function directly and not as a component, so a hook used right inside it would count among the
  // hooks of that page.
  featureLooks = draw;
}

/** How the app looks on this device. */
export function ThemePreferences() {
  const theme = themePreference();
  // Another window of the browser may have stored another one.
  useEffect(() => void loadThemePreference(), []);
  // React subscribes with the first function and reads with the second. The read must give an
  // equal value as long as nothing has changed, or React would render again and again.
  const aura = useSyncExternalStore(watchChatAuraPreference, chatAuraPreference);
  // The failure texts are handed over without t, unlike the titles and the names of the options.
  // Only the theme whose id equals defaultTheme gets a note.
  return (
    <>
      <Choices
        title={t('Темы')}
        isTitled={false}
        text={t('Выберите оформление. Тема применяется сразу и сохраняется на этом устройстве.')}
        failure="Не удалось сохранить тему. Попробуйте ещё раз."
        options={themes.map(({ id, name, colors }) => ({
          id,
          name: t(name),
          note: id === defaultTheme ? t('Основная') : undefined,
          picture: <ThemePreview colors={colors} />,
        }))}
        chosen={theme}
        save={saveThemePreference}
      />
      {featureLooks()}
      <Choices
        title={t('Аура чата')}
        text={t(
          'Подложки текста, голосовых и медиа. Сочетаются с любой цветовой темой и сохраняются на этом устройстве.',
        )}
        failure="Не удалось сохранить ауру чата. Попробуйте ещё раз."
        options={chatAuras.map(({ id, name, description }) => ({ id, name: t(name), description: t(description) }))}
        chosen={aura}
        save={saveChatAuraPreference}
      />
      <DefaultChatWallpaper />
      <HintPreference replay />
    </>
  );
}

/** A page in the colours of a theme: its header, and a card with a button. */
function ThemePreview({ colors }: { colors: Readonly<ThemePalette> }) {
  // The colours come from the prop, which hides nothing global here, so each picture keeps the
  // colours of its own theme whichever one is in use. If uiSize left the numbers as they are, the
  // card would get 36 - 2 (borders) - 9 (header) - 8 (margins) = 17 of height, enough for the dot
  // of 8.
  return (
    <View
      aria-hidden
      style={{
        width: uiSize(44),
        height: uiSize(36),
        borderRadius: uiSize(8),
        borderWidth: 1,
        borderColor: colors.line,
        backgroundColor: colors.background,
        overflow: 'hidden',
      }}
    >
      <View style={{ height: uiSize(9), backgroundColor: colors.header }} />
      <View
        style={{
          flex: 1,
          flexDirection: 'row',
          alignItems: 'center',
          gap: uiSize(4),
          margin: uiSize(4),
          paddingHorizontal: uiSize(4),
          borderRadius: uiSize(4),
          backgroundColor: colors.surface,
        }}
      >
        <View
          style={{
            width: uiSize(8),
            height: uiSize(8),
            borderRadius: uiSize(4),
            backgroundColor: colors.blueLight,
          }}
        />
        <View style={{ flex: 1, height: uiSize(4), borderRadius: uiSize(2), backgroundColor: colors.blue }} />
      </View>
    </View>
  );
}
