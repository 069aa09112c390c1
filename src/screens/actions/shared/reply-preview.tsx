/*
 * Draws a bar with the message being answered: its thumbnail, whose it is, up to two lines of its
 * text, and a button to cancel. It keeps no state of its own. The words come from `useTrueQuote`,
 * not straight from `reply`, and a cancel is passed on to `onCancel`.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ReplyReference } from '@/model/messages/message-records';
import { useTrueQuote } from '@/screens/message/bubble/quoted-message';
import { ReplyThumbnail } from '@/screens/message/bubble/reply-quote';
import { Icon } from '@/ui/kit/icons/icon';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/**
 * Whoever isn't `peerKey` is named as the user, so the bar fits a chat between two. `peerName` is
 * shown only for a reply to the peer.
 */
type MessageReplyPreviewProps = { reply: ReplyReference; peerKey: string; peerName: string; onCancel: () => void };

/** Shows above the composer what is being answered. */
export function MessageReplyPreview({ reply, peerKey, peerName, onCancel }: MessageReplyPreviewProps) {
  const { text } = useTrueQuote(reply);
  return (
    <View style={looks.bar}>
      <Icon name="reply" size={20} color={colors.blue} />
      <ReplyThumbnail reply={reply} />
      <View style={[styles.words, { borderLeftColor: colors.blue }]}>
        <SectionText numberOfLines={1} style={[styles.author, { color: colors.blue }]}>
          {`${t('Ответ ·')} ${reply.author === peerKey ? peerName : t('Вы')}`}
        </SectionText>
        <SectionText numberOfLines={2} style={[styles.text, { color: colors.text }]}>
          {text}
        </SectionText>
      </View>
      <CloseButton size={18} label={t('Отменить ответ')} onPress={onCancel} style={styles.close} />
    </View>
  );
}

const looks = themedStyles(() => ({
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: chatUiSize(8),
    marginHorizontal: chatUiSize(8),
    marginBottom: chatUiSize(6),
    paddingLeft: chatUiSize(12),
    borderRadius: chatUiSize(16),
    backgroundColor: colors.surface,
  },
}));

/**
 * `flex: 1` gives the words the room that icon, thumbnail and button leave, so long text is cut
 * off instead of pushing the button out.
 */
const styles = StyleSheet.create({
  words: { flex: 1, marginVertical: chatUiSize(7), paddingLeft: chatUiSize(8), borderLeftWidth: 2 },
  author: { fontSize: chatUiSize(12), fontWeight: '600' },
  text: { fontSize: chatUiSize(13), lineHeight: chatUiSize(17) },
  close: { width: chatUiSize(44), height: chatUiSize(44) },
});
