/*
 * Shows one square photo with its tools and reactions, and wraps it in the gestures that its
 * bindings ask for. The reactions are settled first, because the picture has to know whether they
 * cover its lower edge. The finished photo then goes into one of three wrappers.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import type { AnyMessage } from '@/model/messages/message-records';
import { REACTIONS } from '@/model/messages/reactions';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import type { AlbumTileBindings, ReactionCount } from '../bubble/bubble-props';
import { GroupReactions } from '../bubble/reactions';
import { useToolMessage } from '../bubble/tool-message';
import { MessageInteraction } from '../press/message-interaction';
import { PhotoMessageTools } from '../press/photo-tools';
import { SwipeReply } from '../press/swipe-reply';
import { AttachmentMessage } from './attachment-message';

type AlbumTileProps = {
  message: AnyMessage;
  bindings: AlbumTileBindings;
  peerKey: string | undefined;
  mediaSource: ChatMediaSource | undefined;
};

/** One photo of an album. */
export function AlbumTile({ message, bindings, peerKey, mediaSource }: AlbumTileProps) {
  const { measureRef, selected = false, onOpen, onReply, onExit, onReactionPress, onCleanCopy } = bindings;
  const { open: onPhotoPoint } = useToolMessage(message);
  // A list from the bindings wins even when it is empty; only a missing one falls back to what the
  // message itself holds.
  const reactions = bindings.reactions ?? ownReactions(message);
  const photo = (
    <View style={styles.square}>
      <AttachmentMessage
        message={message}
        peerKey={peerKey}
        mediaSource={mediaSource}
        ratio={1}
        isTile
        hasReactions={reactions.length > 0}
      />
      <PhotoMessageTools compact onCleanCopy={onCleanCopy} onPhotoPoint={onPhotoPoint} />
      {reactions.length > 0 && (
        <ScrollView horizontal showsHorizontalScrollIndicator={false} style={styles.reactions}>
          <GroupReactions reactions={reactions} onPress={onReactionPress} />
        </ScrollView>
      )}
    </View>
  );
  const swipes = { onReply, onExit };
  // Opening needs the full interaction, which takes the swipes along; with swipes alone the
  // lighter wrapper is enough, and without either the photo stands bare. `collapsable={false}`
  // keeps Android from dropping the outer view, which `measureRef` needs.
  return (
    <View ref={measureRef} collapsable={false} style={styles.tile}>
      {onOpen ? (
        <MessageInteraction {...swipes} onOpen={onOpen} selecting={false} selected={selected}>
          {photo}
        </MessageInteraction>
      ) : onReply || onExit ? (
        <SwipeReply {...swipes}>{photo}</SwipeReply>
      ) : (
        photo
      )}
    </View>
  );
}

/**
 * Counts the two sides of a personal chat. If both chose the same emoji, it is one entry with a
 * count of 2 and `mine` set; if only the peer did, the count is 1 and `pending` stays false. The
 * order is that of `REACTIONS`, and an emoji outside that list isn't shown.
 */
function ownReactions(message: AnyMessage): ReactionCount[] {
  const { me, peer } = ('reactions' in message && message.reactions) || {};
  return REACTIONS.flatMap(emoji => {
    const mine = me?.emoji === emoji;
    const count = Number(mine) + Number(peer?.emoji === emoji);
    return count ? [{ emoji, count, mine, pending: mine && !!me.pending }] : [];
  });
}

/**
 * The reactions lie over the square, so their coming and going doesn't change its size; those that
 * don't fit its width are scrolled to.
 */
const styles = StyleSheet.create({
  tile: { flex: 1 },
  square: { width: '100%', aspectRatio: 1 },
  // Any higher, they would take the taps in the middle of a small photo, which open it.
  reactions: { position: 'absolute', left: chatUiSize(4), right: chatUiSize(4), bottom: chatUiSize(4) },
});
