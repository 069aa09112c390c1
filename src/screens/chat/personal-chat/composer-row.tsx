/*
 * Lays out the line for writing: a growing input with an emoji button inside its field, and a send
 * button beside it. The text belongs to the parent, which gets each change through onChangeText
 * and passes the new value back. onSend carries no text, so the parent sends what it holds itself.
 * canMessage switches off the input and both buttons together.
 */
import type { Ref } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { GrowingMessageInput, type GrowingMessageInputHandle } from '../composer/growing-input';

type ComposerRowProps = {
  input: Ref<GrowingMessageInputHandle>;
  text: string;
  placeholder: string;
  canMessage: boolean;
  isEmojiOpen: boolean;
  onChangeText: (text: string) => void;
  onFocus: () => void;
  onEmoji: () => void;
  onSend: () => void;
};

/** Where a message is written. */
export function ComposerRow({
  input,
  text,
  placeholder,
  canMessage,
  isEmojiOpen,
  onChangeText,
  onFocus,
  onEmoji,
  onSend,
}: ComposerRowProps) {
  // The result isn't used, but t() is read while rendering, so the labels can change language only
  // when this row renders again.
  useLanguage();
  // Spaces alone don't count: '  ' trims to '' and leaves the button off. Trimming is for this
  // test alone, and the input keeps the text as typed.
  const canSend = canMessage && text.trim() !== '';
  return (
    <View style={styles.row}>
      <View style={looks.field}>
        <GrowingMessageInput
          ref={input}
          value={text}
          editable={canMessage}
          placeholder={placeholder}
          onChangeText={onChangeText}
          onFocus={onFocus}
        />
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t('Смайлики')}
          accessibilityState={{ expanded: isEmojiOpen, disabled: !canMessage }}
          disabled={!canMessage}
          onPress={onEmoji}
          style={styles.emoji}
        >
          <Icon name="smile" size={24} color={isEmojiOpen ? colors.blue : colors.composerMuted} />
        </Pressable>
      </View>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('Отправить')}
        accessibilityState={{ disabled: !canSend }}
        disabled={!canSend}
        onPress={onSend}
        style={({ pressed }) => [
          styles.send,
          { backgroundColor: canSend ? colors.blue : colors.composer },
          pressed && { transform: [{ scale: 0.94 }] },
        ]}
      >
        <Icon name="send" size={22} color={canSend ? '#ffffff' : colors.composerMuted} />
      </Pressable>
    </View>
  );
}

/**
 * Styles that read theme colours go through themedStyles, apart from the sizes below, which don't
 * depend on the theme.
 */
const looks = themedStyles(() => ({
  field: {
    flex: 1,
    borderWidth: 1,
    borderColor: colors.composerBorder,
    borderRadius: chatUiSize(24),
    backgroundColor: colors.composer,
  },
}));

/**
 * The emoji button lies over the bottom right corner of the field and takes no room in its layout.
 * With flex-end on the row, both buttons stay at the bottom while the input grows upwards. The
 * send button's radius of 24 is half its side of 48, which makes it a circle.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'flex-end', gap: chatUiSize(8), paddingHorizontal: chatUiSize(8) },
  emoji: {
    position: 'absolute',
    right: 0,
    bottom: 0,
    width: chatUiSize(46),
    height: chatUiSize(46),
    alignItems: 'center',
    justifyContent: 'center',
  },
  send: {
    width: chatUiSize(48),
    height: chatUiSize(48),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: chatUiSize(24),
  },
});
