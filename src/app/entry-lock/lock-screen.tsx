/*
 * Draws the lock that covers a window until entry is granted. The state, the busy flag and the
 * error come from the shared entry lock hook, and the buttons only start that module's actions,
 * whose outcome returns through the hook. While the state is unreadable the one offer is to read
 * the switch again; in other states the user can ask to unlock.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { readEntrySwitch, unlockEntry, useEntryLock } from './entry-lock';

export function LockScreen() {
  const { state, isAsking, error } = useEntryLock();
  // An empty error makes this `false`, which React draws as nothing. Both branches use the same
  // element: above the retry button, below the unlock button.
  const notice = error !== '' && (
    <SectionText accessibilityRole="alert" style={g.error}>
      {t(error)}
    </SectionText>
  );
  return (
    <View aria-modal style={[styles.lock, { backgroundColor: colors.background }]}>
      {state === 'unreadable' ? (
        <>
          {notice}
          <Button onPress={() => void readEntrySwitch()}>{t('Попробовать снова')}</Button>
        </>
      ) : (
        <>
          <Icon name="shield" size={54} color={colors.blue} />
          <SectionText accessibilityRole="header" style={g.title}>
            {t('Защита входа')}
          </SectionText>
          <Button disabled={isAsking} onPress={() => void unlockEntry()}>
            {t('Открыть Rivu')}
          </Button>
          {notice}
        </>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  lock: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    // Above whatever floats in the window.
    zIndex: 20_000,
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(18),
    padding: uiSize(24),
  },
});
