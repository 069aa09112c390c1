/*
 * Draws the author's name above a group message and picks its look from what the bubble holds:
 * bare in an ordinary bubble, padded over an album, a coloured plate over other media or a single
 * emoji, a dark pill with white text above a round video. Gestures go through the actions from the
 * context, where there are any. Without `onPress` the line loses its button role and is disabled,
 * long press included.
 */
import { useContext } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import type { AnyMessage } from '@/model/messages/message-records';
import { MessageMediaActionContext } from '@/screens/media/playback/media-actions';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import type { BubbleKind } from './bubble-kind';

type AuthorLineProps = {
  name: string;
  color: string | undefined;
  message: AnyMessage;
  kind: BubbleKind;
  onPress: (() => void) | undefined;
};

/** Who wrote a group message; a press opens what can be done with them. */
export function AuthorLine({ name, color = colors.blue, message, kind, onPress }: AuthorLineProps) {
  const actions = useContext(MessageMediaActionContext);
  // A quote or a forwarded mark stands between the name and the picture, so the plate is pulled
  // down over the picture only when the message has neither.
  const { attachment, replyTo, forwarded } = message;
  // Media, and one large emoji, have no bubble on which the name could stand.
  const isPlate = kind.singleEmoji || (!!attachment && !kind.album && !kind.roundVideo);
  return (
    <Pressable
      accessibilityRole={onPress && 'button'}
      disabled={!onPress}
      onPressIn={actions?.beginPress}
      onLongPress={actions?.open}
      onPress={event => {
        // Keeps the press from also reaching a pressable parent.
        event.stopPropagation();
        // Without a provider `actions` is undefined, the negation gives true, and the press goes
        // through.
        if (!actions?.suppressShort()) onPress?.();
      }}
      style={[
        kind.album && styles.album,
        isPlate && [styles.plate, { backgroundColor: colors.incoming }],
        kind.roundVideo && styles.onWallpaper,
        attachment && isPlate && !replyTo && !forwarded && styles.overPicture,
      ]}
    >
      <SectionText numberOfLines={1} style={[styles.name, { color: kind.roundVideo ? '#ffffff' : color }]}>
        {name}
      </SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  name: { fontSize: chatUiSize(13), fontWeight: '700' },
  album: { paddingHorizontal: chatUiSize(11), paddingVertical: chatUiSize(5) },
  plate: {
    alignSelf: 'flex-start',
    maxWidth: '100%',
    paddingHorizontal: chatUiSize(9),
    paddingVertical: chatUiSize(3),
    borderTopLeftRadius: chatUiSize(12),
    borderTopRightRadius: chatUiSize(12),
    borderBottomRightRadius: chatUiSize(8),
  },
  overPicture: { zIndex: 1, marginBottom: -chatUiSize(12) },
  onWallpaper: {
    alignSelf: 'center',
    marginBottom: chatUiSize(3),
    paddingHorizontal: chatUiSize(8),
    borderRadius: chatUiSize(9),
    backgroundColor: '#00000073',
  },
});
