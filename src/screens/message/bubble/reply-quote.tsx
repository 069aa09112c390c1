/*
 * Draws the quote at the head of a message, in one form for an answer to another message and one
 * for an answer to a status. The words and the picture come from the `ReplyReference` as it is
 * given: nothing is looked up here, so the caller has to pass a reply that may be shown. The
 * message quote shares its presses with the message around it through the media action context,
 * while the status quote just calls its handler. `ReplyThumbnail` is exported for use on its own.
 */
import { useContext } from 'react';
import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ReplyReference } from '@/model/messages/message-records';
import { MessageMediaActionContext } from '@/screens/media/playback/media-actions';
import { Icon } from '@/ui/kit/icons/icon';
import { FillingPicture } from '@/ui/kit/light/filling-picture';
import { PlainPress } from '@/ui/kit/light/plain-press';
import { PlainView } from '@/ui/kit/light/plain-view';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { sharedStyle } from '@/ui/theme/shared-style';
import { colors } from '@/ui/theme/themed-styles';

/** The little picture of a quoted photo or video. */
export function ReplyThumbnail({ reply: { thumbnail, mediaKind } }: { reply: ReplyReference }) {
  // Covers an empty string as well as a missing picture, so no empty square takes up room beside
  // the words.
  if (!thumbnail) return null;
  return (
    <PlainView style={styles.thumbnail}>
      <FillingPicture uri={thumbnail} />
      {mediaKind === 'video' && (
        <PlainView style={[StyleSheet.absoluteFill, styles.film]}>
          <Icon name="video" size={17} color="#ffffff" />
        </PlainView>
      )}
    </PlainView>
  );
}

type ReplyQuoteProps = {
  reply: ReplyReference;
  /**
   * Shown as the first line and also read out at the start of the button's label.
   */
  name: string;
  /** Of the bar; that of the author in a group. */
  color: string | undefined;
  /**
   * Turns the words white on black of about 30 % (`4d` of `ff`). Otherwise `b3`, about 70 %, is
   * appended to `colors.blueLight`, which works as long as that is a six-digit hex colour.
   */
  isOnPicture: boolean;
  /**
   * `undefined` disables the quote, and with it the long press that opens the actions of the
   * message.
   */
  onPress: (() => void) | undefined;
};

/** What a message answers; a press leads there. */
export function ReplyQuote({ reply, name, color = colors.blue, isOnPicture, onPress }: ReplyQuoteProps) {
  // Each use below allows for a missing value, so a quote outside a message still works as a plain
  // button.
  const message = useContext(MessageMediaActionContext);
  return (
    <PlainPress
      accessibilityRole="button"
      accessibilityLabel={`${name}: ${reply.text}. ${t('Перейти к исходному сообщению')}`}
      disabled={!onPress}
      onPressIn={message?.beginPress}
      onLongPress={message?.selecting ? undefined : message?.open}
      onPress={event => {
        // Without this the press could also count as one on the message that holds the quote.
        event.stopPropagation();
        // The press leads nowhere while messages are being selected, or when `suppressShort()`
        // vetoes it. During selection `suppressShort()` isn't even called, because the first
        // condition already decides.
        if (!message?.selecting && !message?.suppressShort()) onPress?.();
      }}
      style={[
        styles.quote,
        sharedStyle({ borderLeftColor: color, backgroundColor: isOnPicture ? '#0000004d' : `${colors.blueLight}b3` }),
      ]}
    >
      <ReplyThumbnail reply={reply} />
      <PlainView style={styles.words}>
        <SectionText
          numberOfLines={1}
          style={[styles.name, sharedStyle({ color: isOnPicture ? '#ffffff' : colors.blue })]}
        >
          {name}
        </SectionText>
        <SectionText
          numberOfLines={3}
          style={[styles.text, sharedStyle({ color: isOnPicture ? '#ffffff' : colors.text })]}
        >
          {reply.text}
        </SectionText>
      </PlainView>
    </PlainPress>
  );
}

/** Heads a message that answers a status. */
export function StoryReplyQuote({
  reply,
  name,
  onPress,
}: {
  /**
   * Its picture and media kind are used; its text isn't drawn, as a fixed title stands in the
   * second line.
   */
  reply: ReplyReference;
  name: string;
  /**
   * Without it the head is disabled and `onPress && 'button'` gives no role, so it isn't announced
   * as a button.
   */
  onPress?: () => void;
}) {
  // With no thumbnail an icon fills the square: `play` for a video, `photo` for anything else,
  // also when the kind is unknown.
  const { thumbnail, mediaKind } = reply;
  return (
    <PlainPress
      accessibilityRole={onPress && 'button'}
      disabled={!onPress}
      onPress={onPress}
      style={[styles.story, { borderBottomColor: colors.line }]}
    >
      <PlainView style={[styles.storyPicture, { backgroundColor: colors.blueLight }]}>
        {thumbnail ? (
          <FillingPicture uri={thumbnail} label={t('Мои истории')} />
        ) : (
          <Icon name={mediaKind === 'video' ? 'play' : 'photo'} size={24} color={colors.blue} />
        )}
      </PlainView>
      <PlainView style={styles.storyWords}>
        <SectionText numberOfLines={1} style={[styles.storyName, { color: colors.ink }]}>
          {name}
        </SectionText>
        <SectionText numberOfLines={1} style={[styles.storyTitle, { color: colors.muted }]}>
          {t('Мои истории')}
        </SectionText>
      </PlainView>
    </PlainPress>
  );
}

/**
 * `pointerEvents: 'none'` on the thumbnail leaves presses to the quote below it. `flexShrink: 0`
 * keeps both pictures square beside long names, and `overflow: 'hidden'` cuts them to their round
 * corners. The message quote is sized with `chatUiSize`, the status head with `uiSize`.
 */
const styles = StyleSheet.create({
  thumbnail: {
    width: chatUiSize(42),
    height: chatUiSize(42),
    flexShrink: 0,
    borderRadius: chatUiSize(6),
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  film: { alignItems: 'center', justifyContent: 'center', backgroundColor: '#00000047' },
  quote: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: chatUiSize(8),
    marginVertical: chatUiSize(5),
    paddingHorizontal: chatUiSize(8),
    paddingVertical: chatUiSize(5),
    borderLeftWidth: chatUiSize(3),
    borderRadius: chatUiSize(7),
  },
  words: { flexShrink: 1 },
  name: { fontSize: chatUiSize(12), fontWeight: '600' },
  text: { fontSize: chatUiSize(13), lineHeight: chatUiSize(18) },
  story: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(9),
    paddingBottom: uiSize(7),
    marginBottom: uiSize(4),
    borderBottomWidth: uiSize(1),
  },
  storyPicture: {
    width: uiSize(44),
    height: uiSize(44),
    flexShrink: 0,
    borderRadius: uiSize(9),
    overflow: 'hidden',
    alignItems: 'center',
    justifyContent: 'center',
  },
  storyWords: { flex: 1, gap: uiSize(2) },
  storyName: { fontSize: uiSize(15), lineHeight: uiSize(19), fontWeight: '600' },
  storyTitle: { fontSize: uiSize(12), lineHeight: uiSize(16) },
});
