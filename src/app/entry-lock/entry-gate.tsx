import { type ReactNode, useEffect, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { watchAccountChanges } from '@/model/contacts/account-changes';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { useMessenger } from '@/screens/shell/messenger-context';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { Waiting } from '../start/waiting';
import { guardEntry, isEntryHidden, useEntryLock } from './entry-lock';

/** Draws its children while the app is open to whoever holds it; they start anew after each lock. `LockableWindow` shows the lock. */
export function EntryGate({ children }: { children: ReactNode }) {
  useLanguage();
  const lock = useEntryLock();
  useMessengerOfOwnProfile();
  // Until it guards, the lock still tells of the session before.
  const [isGuarding, setGuarding] = useState(false);
  useEffect(() => {
    setGuarding(true);
    return guardEntry();
  }, []);

  if (isGuarding && lock.state === 'open') return children;
  if (isEntryHidden(lock)) return null;
  return (
    <Waiting>
      <View style={styles.page}>
        <ActivityIndicator color={colors.blue} />
        <SectionText style={g.body}>{t('Открываем профиль…')}</SectionText>
      </View>
    </Waiting>
  );
}

/** The messenger runs once the profile has a name, also while the app is locked. */
function useMessengerOfOwnProfile(): void {
  const { setEnabled } = useMessenger();
  useEffect(() => {
    let latest = 0;
    const read = async () => {
      const own = ++latest;
      // Unreadable settings change nothing: the page of the profile reports them.
      const settings = await loadSettings().catch(() => undefined);
      if (own === latest && settings !== undefined) setEnabled(settings !== null);
    };
    void read();
    const stop = watchAccountChanges(() => void read());
    return () => {
      latest++;
      stop();
    };
  }, [setEnabled]);
}

const styles = StyleSheet.create({
  page: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: uiSize(14) },
});
