import { ActivityIndicator, StatusBar, StyleSheet, View } from 'react-native';
import { captureInvitationLink } from '@/account/invitation-link';
import { useLanguage } from '@/core/i18n/use-language';
import { InsetsProvider, useInsets } from '@/platform/window-frame';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useNativeBackgroundTap } from '@/ui/kit/windows/background-tap';
import { provideCallOverlay } from '@/ui/kit/windows/sequenced-modal';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { callOverlay } from '../calls/call-overlay';
import { EntryGate } from '../entry-lock/entry-gate';
import { LockableWindow } from '../entry-lock/lockable-window';
import { MessengerRuntime } from '../messenger/messenger-runtime';
import { Content } from '../router/screen-router';
import { AccountSession } from './account-session';
import { SingleTabGate } from './single-tab-gate';
import { useStoredLook } from './stored-look';
import { Waiting } from './waiting';

provideCallOverlay(callOverlay);
// A process that started on a locked phone could not read the stored invitation.
captureInvitationLink();

/** The frame around everything that the user sees. */
export function App() {
  return (
    <InsetsProvider>
      <Frame />
    </InsetsProvider>
  );
}

function Frame() {
  useLanguage();
  const theme = useThemePreference();
  const isLanguageReady = useStoredLook();
  const insets = useInsets();
  const tap = useNativeBackgroundTap();
  const edges = { paddingTop: insets.top, paddingLeft: insets.left, paddingRight: insets.right };
  return (
    <View style={[styles.window, edges, { backgroundColor: colors.header }]}>
      <StatusBar barStyle={theme === 'dark' || theme === 'blue-accent' ? 'light-content' : 'dark-content'} />
      <View style={[styles.frame, { backgroundColor: colors.background }]} {...tap}>
        <LockableWindow>
          <SingleTabGate>
            <AccountSession>
              <MessengerRuntime>
                {isLanguageReady ? (
                  <EntryGate>
                    <Content />
                  </EntryGate>
                ) : (
                  <Waiting>
                    <ActivityIndicator style={styles.window} color={colors.blue} />
                  </Waiting>
                )}
              </MessengerRuntime>
            </AccountSession>
          </SingleTabGate>
        </LockableWindow>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  window: { flex: 1 },
  frame: { flex: 1, width: '100%', maxWidth: uiSize(1180), alignSelf: 'center' },
});
