/*
 * Draws the message that stands above its menu by reusing the chat's own bubble. For attachments,
 * voices, locations and contacts the bubble gets still content in place of its usual one; a plain
 * text goes through unchanged. Pictures come only from what the media cache holds already or from
 * the small preview in the message, and without either an icon and a name stand in.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { progressivePreviewRatio } from '@/core/formats/progressive-preview';
import { t } from '@/core/i18n/language';
import { peekMediaResource } from '@/core/storage/cache/media-resources';
import { LOCATION_TEXT } from '@/model/messages/live-location';
import type { AnyMessage } from '@/model/messages/message-records';
import { voiceTime } from '@/screens/media/recording/voice-time';
import { type ChatMediaSource, useMediaSource } from '@/screens/media/resource/media-source';
import { StillPicture } from '@/screens/media/viewer/still-picture';
import type { MessageBubbleProps } from '@/screens/message/bubble/bubble-props';
import { MessageBubble } from '@/screens/message/bubble/message-bubble';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

/**
 * Picked from the bubble's own props, so that all of them can be passed on as they are.
 */
type MessageFocusPreviewProps = Pick<
  MessageBubbleProps,
  | 'message'
  | 'peerKey'
  | 'peerName'
  | 'authorName'
  | 'authorColor'
  | 'resolveAuthorName'
  | 'showDeliveryStatus'
  | 'compact'
  | 'mediaSource'
>;

/** A message as it stands above its menu: nothing in it plays, moves or is loaded for that. */
export function MessageFocusPreview(props: MessageFocusPreviewProps) {
  const { message } = props;
  const source = useMediaSource(props.mediaSource, props.peerKey);
  const { attachment, voice, location, sharedContact } = message;
  // Undefined for a plain text, which makes previewContent falsy too.
  const isStill = attachment || voice || location || sharedContact;
  return (
    <View style={styles.shadow}>
      <MessageBubble {...props} previewContent={isStill && <StillContent message={message} source={source} />} />
    </View>
  );
}

/**
 * Visual attachments get a box with a picture or the facts in it; everything else gets a row of
 * facts.
 */
function StillContent({ message, source }: { message: AnyMessage; source: ChatMediaSource | undefined }) {
  const { attachment, voice, sharedContact } = message;
  // One failure gives up pictures for as long as this stays mounted: the facts appear, and the
  // small preview is not tried after the cached one.
  const [hasFailed, setFailed] = useState(false);
  const isVisual = attachment?.kind === 'image' || attachment?.kind === 'video';
  // Only looks into the cache and starts no loading. Other kinds have no picture to look for.
  const found = isVisual ? peekMediaResource(source, message) : undefined;
  // An entry marked unavailable counts as none, so its addresses and ratio are not used.
  const resource = found?.unavailable ? undefined : found;
  // A video offers only its poster, since its url is the film itself. An image prefers the preview
  // to the full picture.
  const own = attachment?.kind === 'video' ? resource?.posterUrl : (resource?.previewUrl ?? resource?.url);
  const little = attachment?.delivery?.preview;
  // The cached picture wins over the one that came with the message.
  const picture = !isVisual || hasFailed ? undefined : (own ?? little);
  // Shared by the row and by the box without a picture. White is fixed for visual kinds because
  // the box is dark in every theme; the row follows the theme.
  const facts = (
    <>
      <Icon name={iconOf(message)} size={28} color={isVisual ? '#ffffff' : colors.blue} />
      <SectionText
        numberOfLines={isVisual ? 2 : 3}
        style={[styles.label, { color: isVisual ? '#ffffff' : colors.ink }]}
      >
        {attachment?.name ?? (voice ? t('Голосовое сообщение') : (sharedContact?.name ?? placeOf(message)))}
      </SectionText>
      {voice && (
        <SectionText style={[styles.label, { color: colors.text }]}>{voiceTime(voice.duration / 1000)}</SectionText>
      )}
    </>
  );
  if (!isVisual) return <View style={styles.row}>{facts}</View>;
  // A visual kind implies an attachment, so it can be read here without a check.
  const isRound = !!attachment.roundVideo;
  // The first ratio known is taken: the cached one, the small preview's, then 4 / 3, which makes a
  // box 300 wide 225 high. A round video is square, so that the circle is a true one.
  const ratio = isRound ? 1 : (resource?.ratio ?? progressivePreviewRatio(little) ?? 4 / 3);
  return (
    <View style={[styles.box, { aspectRatio: ratio }, isRound && styles.circle]}>
      {picture ? (
        <>
          <StillPicture uri={picture} onFailure={() => setFailed(true)} />
          {attachment.kind === 'video' && (
            <View style={styles.play}>
              <Icon name="play" size={26} color="#ffffff" />
            </View>
          )}
        </>
      ) : (
        facts
      )}
    </View>
  );
}

/** What was said with a live location. Its sign stands beside it. */
const placeOf = ({ text }: AnyMessage) => (text.trim() === LOCATION_TEXT ? t('Геопозиция') : text);

/**
 * Asks in the same order as the label, so that sign and words agree. What is left at the end is a
 * shared contact, as still content is made for these four kinds only.
 */
function iconOf({ attachment, voice, location }: AnyMessage): IconName {
  if (attachment) return ({ image: 'photo', video: 'video', file: 'file' } as const)[attachment.kind];
  if (voice) return 'mic';
  return location ? 'place' : 'people';
}

/**
 * The radius of `play` is half its side, which makes it a circle.
 */
const styles = StyleSheet.create({
  shadow: {
    maxWidth: '100%',
    alignSelf: 'flex-start',
    boxShadow: '0 8px 24px #00000040',
    borderRadius: chatUiSize(21),
  },
  row: { flexDirection: 'row', alignItems: 'center', gap: chatUiSize(10), padding: chatUiSize(10) },
  label: { flexShrink: 1, fontSize: chatUiSize(15) },
  box: {
    width: '100%',
    alignItems: 'center',
    justifyContent: 'center',
    gap: chatUiSize(6),
    padding: chatUiSize(10),
    overflow: 'hidden',
    backgroundColor: '#1d3a54',
  },
  circle: { borderRadius: 9999 },
  play: {
    width: chatUiSize(52),
    height: chatUiSize(52),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: chatUiSize(26),
    backgroundColor: '#10243a99',
  },
});
