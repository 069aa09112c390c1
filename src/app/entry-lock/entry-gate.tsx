import { type ReactNode, useEffect, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { Waiting } from '@/ui/kit/pages/waiting';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { guardEntry, isEntryHidden, useEntryLock } from './entry-lock';

/**
 * Draws its children once the lock has been open in this session. From then on they stay: `LockableWindow` hides them while
 * the app is locked, so whoever has fetched a code or a photo elsewhere comes back to what they had begun.
 */
export function EntryGate({ children }: { children: ReactNode }) {
  const lock = useEntryLock();
  // Until it guards, the lock still tells of the session before.
  const [isGuarding, setGuarding] = useState(false);
  const [isEntered, setEntered] = useState(false);
  useEffect(() => {
    setGuarding(true);
    return guardEntry();
  }, []);
  if (isGuarding && !isEntered && lock.state === 'open') setEntered(true);

  if (isEntered) return children;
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

const styles = StyleSheet.create({
  page: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: uiSize(14) },
});
