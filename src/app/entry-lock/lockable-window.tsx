import { type ReactNode, useEffect } from 'react';
import { Keyboard, StyleSheet, View } from 'react-native';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { coverChatWithMedia } from '@/ui/kit/windows/chat-cover';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { isEntryHidden, useEntryLock } from './entry-lock';
import { LockScreen } from './lock-screen';

/**
 * One stands in every window of the app: while the app is locked each shows the lock in place of its content, whether the
 * window was opened before or after. The windows of a call have none.
 */
export function LockableWindow({ children }: { children: ReactNode }) {
  const isHidden = isEntryHidden(useEntryLock());
  // The way back would change what nobody may see now.
  useBackRequest(isHidden, () => {});
  useEffect(() => {
    if (!isHidden) return;
    Keyboard.dismiss();
    return coverChatWithMedia();
  }, [isHidden]);
  return (
    <>
      <View style={[styles.fill, isHidden && coveredStyle, isHidden && styles.hidden]} {...(isHidden && covered)}>
        {children}
      </View>
      {isHidden && <LockScreen />}
    </>
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  hidden: { opacity: 0 },
});
