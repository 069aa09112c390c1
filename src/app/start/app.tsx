/*
 * Sets up the outermost frame: insets, look, status bar and a centred column in which `Entrance`
 * draws the rest. The invitation link is captured when the module loads, before anything is drawn.
 */
import { useEffect } from 'react';
import { StatusBar, StyleSheet, View } from 'react-native';
import { captureInvitationLink } from '@/account/opening-link';
import { language } from '@/core/i18n/language';
import { describePage } from '@/platform/page-head';
import { InsetsProvider, initialInsets, useInsets } from '@/platform/window-frame';
import { brandName } from '@/ui/kit/brand/brand-name';
import { PlainView } from '@/ui/kit/light/plain-view';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useNativeBackgroundTap } from '@/ui/kit/windows/background-tap';
import { LookProvider } from '@/ui/theme/look';
import { themePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { hasDarkHeader } from '@/ui/theme/themes';
import { Entrance } from './entrance';

// A process that started on a locked phone could not read the stored invitation.
captureInvitationLink();

/** The frame around everything that the user sees. */
export function App() {
  // `Frame` reads the insets by a hook and so must be inside their provider. The function makes a
  // new element on each call, so React draws `Frame` again, and its plain calls to `language()`
  // and `themePreference()` give current values.
  return (
    <InsetsProvider initialMetrics={initialInsets}>
      <LookProvider>{() => <Frame />}</LookProvider>
    </InsetsProvider>
  );
}

function Frame() {
  const currentLanguage = language();
  const theme = themePreference();
  const insets = useInsets();
  const tap = useNativeBackgroundTap();
  useEffect(() => describePage(currentLanguage, brandName(currentLanguage)), [currentLanguage]);
  // The bottom inset isn't among them: the content reaches the lower edge of the window.
  const edges = { paddingTop: insets.top, paddingLeft: insets.left, paddingRight: insets.right };
  return (
    <PlainView style={[styles.window, edges, { backgroundColor: colors.header }]}>
      <StatusBar barStyle={hasDarkHeader(theme) ? 'light-content' : 'dark-content'} />
      <View style={[styles.frame, { backgroundColor: colors.background }]} {...tap}>
        <Entrance />
      </View>
    </PlainView>
  );
}

/**
 * What the column leaves free shows the header colour. If `uiSize(1180)` gives 1180, a window 1400
 * wide without side insets leaves (1400 − 1180) / 2 = 110 on each side.
 */
const styles = StyleSheet.create({
  window: { flex: 1 },
  frame: { flex: 1, width: '100%', maxWidth: uiSize(1180), alignSelf: 'center' },
});
