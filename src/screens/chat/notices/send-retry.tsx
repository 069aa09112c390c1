/*
 * Shows a failure under a message together with a button that calls the given retry. The reason
 * comes from outside or from the attempt made here, and the newer own one goes first. During an
 * attempt the notice stays but hides the reason and locks the button. Once the owner reports that
 * the message is being sent, the notice goes and the own reason is forgotten.
 */
import { useEffect, useState } from 'react';
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { isGenericServerTimeout } from '@/core/i18n/readable-errors';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

type MessageSendRetryProps = {
  /**
   * Its rejection is what counts as a failure here; the value it resolves with is ignored.
   */
  retry: () => Promise<unknown>;
  /** Why the last attempt failed, in Russian. */
  error: string | undefined;
  sending?: boolean;
  /** An upload that was cut off can go on. */
  canResume?: boolean;
  filename?: string;
  style?: StyleProp<ViewStyle>;
};

/** Under an own message that could not leave: why, and the way to try again. */
export function MessageSendRetry({
  retry,
  error,
  sending = false,
  canResume = false,
  filename,
  style,
}: MessageSendRetryProps) {
  const [isBusy, setBusy] = useState(false);
  // Only the attempt made with this button fills it; an empty text means there is none.
  const [ownError, setOwnError] = useState('');
  const isShown = useShown();
  useEffect(() => {
    // Otherwise a reason from an earlier press would come back after the sending and cover the
    // newer error from outside.
    if (sending) setOwnError('');
  }, [sending]);

  // With an own 'A' and an outside 'B' this gives 'A'; after a successful retry it falls back to
  // 'B' until the owner drops it.
  const shown = isBusy ? '' : ownError || error || '';
  // isBusy keeps the button on screen though the reason is blank during an attempt. A generic
  // timeout passes here as well: its text is left out below, but the button remains.
  if (sending || !(isBusy || shown || canResume)) return null;
  const press = async () => {
    setBusy(true);
    setOwnError('');
    // The rejection is turned into text right here, so both outcomes go on to the lines that
    // release the button.
    const failure = await retry().then(
      () => '',
      reason => failureText(reason, 'Не получилось. Повторите попытку.'),
    );
    // The notice may be gone by the time the attempt ends, and then there is no state left to set.
    if (!isShown.current) return;
    setOwnError(failure);
    setBusy(false);
  };
  const label = t(isBusy ? 'Отправляем…' : 'Повторить отправку');
  return (
    <View style={[styles.notice, style]}>
      {filename !== undefined && (
        <SectionText numberOfLines={1} style={[styles.text, { color: colors.muted, backgroundColor: colors.surface }]}>
          {filename}
        </SectionText>
      )}
      {shown !== '' && !isGenericServerTimeout(shown) && (
        <SectionText
          accessibilityRole="alert"
          style={[styles.text, { color: colors.red, backgroundColor: colors.surface }]}
        >
          {t(shown)}
        </SectionText>
      )}
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={label}
        aria-busy={isBusy}
        disabled={isBusy}
        onPress={press}
        style={[styles.button, { backgroundColor: colors.surface }, isBusy && { opacity: 0.65 }]}
      >
        <SectionText style={[styles.label, { color: colors.blue }]}>{label}</SectionText>
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  notice: { alignItems: 'flex-end', gap: chatUiSize(4) },
  text: {
    paddingHorizontal: chatUiSize(8),
    borderRadius: chatUiSize(8),
    overflow: 'hidden',
    fontSize: chatUiSize(13),
  },
  button: {
    minHeight: chatUiSize(36),
    justifyContent: 'center',
    paddingHorizontal: chatUiSize(12),
    borderRadius: chatUiSize(14),
  },
  label: { fontSize: chatUiSize(14), fontWeight: '600' },
});
