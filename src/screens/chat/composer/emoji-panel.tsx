/*
 * Shows a fixed set of emojis as a grid of buttons under a title with a close button. A press only
 * reports the emoji: inserting it, closing the panel and choosing the error are left to the
 * parent, which passes the error back in.
 */
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/**
 * One string cut at single spaces. Each piece is a React key as well as the text to insert, so a
 * repeated emoji would clash and a double space would make an empty button. The message limit
 * counts UTF-16 units: '😀' takes 2 of them, '☕' only 1.
 */
export const COMPOSER_EMOJI_LIST =
  '😀 😃 😄 😁 😊 🥰 😍 😘 😂 🤣 😉 😎 🤗 🤔 😮 😢 😭 😅 😴 🙃 👍 👎 👏 🙌 🙏 🤝 💪 👋 ❤️ 💙 💕 💔 🔥 ✨ 🎉 🎂 🌷 🌞 ☕ 🏠 ✅ 💯'.split(
    ' ',
  );

/**
 * `error` comes untranslated and is translated where it is drawn; an empty string hides the
 * notice.
 */
type ComposerEmojisProps = { onPick: (emoji: string) => void; onClose: () => void; error: string };

export function ComposerEmojis({ onPick, onClose, error }: ComposerEmojisProps) {
  // Taps persist, so that the first one picks an emoji instead of only dismissing the keyboard.
  // The error stands below the scrolling part and is seen wherever the grid has been scrolled to.
  return (
    <View style={looks.panel}>
      <View style={styles.header}>
        <SectionText accessibilityRole="header" style={[styles.title, { color: colors.ink }]}>
          {t('Смайлики')}
        </SectionText>
        <CloseButton label={t('Закрыть смайлики')} onPress={onClose} style={styles.close} />
      </View>
      <ScrollView keyboardShouldPersistTaps="always" contentContainerStyle={styles.grid}>
        {COMPOSER_EMOJI_LIST.map(emoji => (
          <Pressable
            key={emoji}
            accessibilityRole="button"
            accessibilityLabel={t('Вставить ') + emoji}
            onPress={() => onPick(emoji)}
            style={({ pressed }) => [styles.emoji, pressed && { backgroundColor: colors.blueLight }]}
          >
            <SectionText matchIos style={{ fontSize: chatUiSize(27) }}>
              {emoji}
            </SectionText>
          </Pressable>
        ))}
      </ScrollView>
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={[styles.error, { color: colors.red }]}>
          {t(error)}
        </TransientNotice>
      )}
    </View>
  );
}

/**
 * The height is fixed and doesn't shrink: when room is short, the list scrolls and the message
 * field gives way.
 */
const looks = themedStyles(() => ({
  panel: {
    flexShrink: 0,
    height: chatUiSize(240),
    paddingBottom: chatUiSize(12),
    borderTopWidth: 1,
    borderTopColor: colors.line,
    backgroundColor: colors.surface,
    overflow: 'hidden',
  },
}));

/**
 * For example, at a scale of one a width of 360 holds 8 buttons of 42, so 42 emojis make 6 rows,
 * 252 high: more than the panel has, hence the scrolling.
 */
const styles = StyleSheet.create({
  header: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', paddingLeft: chatUiSize(14) },
  title: { fontSize: chatUiSize(15), fontWeight: '600' },
  close: { width: chatUiSize(44), height: chatUiSize(44) },
  grid: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'center' },
  emoji: {
    width: chatUiSize(42),
    height: chatUiSize(42),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: chatUiSize(12),
  },
  error: { paddingHorizontal: chatUiSize(14), fontSize: chatUiSize(12) },
});
