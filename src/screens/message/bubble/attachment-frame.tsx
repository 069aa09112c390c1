/*
 * Lays out a message that carries media. An album is handed over whole to its own component;
 * anything else becomes a stack of aura, media or preview, caption and outline. The main decision
 * is where `meta` and `status` go, which depends on `kind`, on whether a preview replaces the
 * media, and on whether `below` is given. Nothing is stored here: the ratio comes in from the
 * parent and is reported back through `onRatio`.
 */
import { type ReactNode, useContext } from 'react';
import { StyleSheet } from 'react-native';
import { attachmentCaption } from '@/core/formats/attachment';
import { MessageMediaActionContext } from '@/screens/media/playback/media-actions';
import { PlainView } from '@/ui/kit/light/plain-view';
import { WhenStill } from '@/ui/kit/light/when-still';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import type { ChatAuraStyle } from '@/ui/theme/chat-auras';
import { colors } from '@/ui/theme/themed-styles';
import { AttachmentMessage } from '../media/attachment-message';
import { ImageAlbum } from '../media/image-album';
import type { LearnRatio } from '../media/media-shape';
import { PhotoMessageTools } from '../press/photo-tools';
import { linkedText } from '../text/link-text';
import { ChatAuraSurface, type Corners } from './aura-surface';
import type { BubbleKind } from './bubble-kind';
import type { MessageBubbleProps } from './bubble-props';
import type { ToolMessage } from './tool-message';

type AttachmentFrameProps = MessageBubbleProps & {
  kind: BubbleKind;
  aura: ChatAuraStyle;
  /**
   * Given to the container, the aura and the outline alike, so that their rounding coincides.
   */
  corners: Corners;
  /** Opens what people do together with this message. */
  onTogetherTool: (() => void) | undefined;
  /**
   * When given, it takes the place of the caption; the photo tools and the time over the media are
   * left out too. It is called with `status`, or with false if there is a `mediaSource`.
   */
  below: ToolMessage['below'];
  /** Of the picture, width by height. */
  ratio: number;
  onRatio: LearnRatio;
  /** The time and what became of the message. Of a photo with words the latter stands below those. */
  meta: ReactNode;
  /**
   * Drawn under the caption for images only; a video or file with words does not show it there.
   */
  status: ReactNode;
};

/** The body of a message with a photo, a video or a file: the media, and below them what was written with them. */
export function AttachmentFrame(props: AttachmentFrameProps) {
  // Undefined when no context is provided, which leaves the photo tools enabled.
  const isSelecting = useContext(MessageMediaActionContext)?.selecting;
  const { message, kind, aura, corners, meta, status, peerKey, mediaSource, previewContent, below } = props;
  // An album needs `imageAlbum` to be set. Its `meta` becomes the footer, and `below` and `status`
  // play no part.
  if (kind.album) {
    return (
      <ImageAlbum
        messages={props.imageAlbum!}
        peerKey={peerKey}
        mediaSource={mediaSource}
        tileProps={props.albumTileProps}
        footer={meta}
      />
    );
  }
  // From here on the message must have an attachment; only an album may come without one.
  const attachment = message.attachment!;
  // A round video stands free: no fill, clipping, aura or outline.
  const isFramed = !kind.roundVideo;
  // `meta` lies over the media or the preview if `kind.mediaOverlay` is set. Otherwise it stands
  // under the media when there are no words, and after the caption when there are. The photo tools
  // are keyed by sender and id, so that another message in the same place starts them afresh.
  return (
    <PlainView style={[corners, isFramed && [styles.clipped, { backgroundColor: aura.fill }]]}>
      {isFramed && <ChatAuraSurface aura={aura} corners={corners} outline={false} />}
      <PlainView>
        {previewContent ?? (
          <AttachmentMessage
            message={message}
            peerKey={peerKey}
            mediaSource={mediaSource}
            ratio={props.ratio}
            onRatio={props.onRatio}
            overlay={kind.mediaOverlay && !below && meta}
          />
        )}
        {previewContent && kind.mediaOverlay && <PlainView style={styles.overPreview}>{meta}</PlainView>}
        {attachment.kind === 'image' && !previewContent && !below && (
          <WhenStill>
            <PhotoMessageTools
              key={`${message.from}:${message.id}`}
              disabled={isSelecting}
              onCleanCopy={props.onCleanCopy}
              onPhotoPoint={props.onTogetherTool}
            />
          </WhenStill>
        )}
        {!kind.mediaOverlay && !kind.hasWords && <PlainView style={styles.meta}>{meta}</PlainView>}
      </PlainView>
      {below?.(!mediaSource && status)}
      {kind.hasWords && !below && (
        <PlainView style={styles.words}>
          <SectionText style={[styles.caption, { color: colors.ink }]}>
            {linkedText(attachmentCaption(attachment) ?? '')}
          </SectionText>
          {attachment.kind === 'image' && <PlainView style={styles.status}>{status}</PlainView>}
          {!kind.mediaOverlay && meta}
        </PlainView>
      )}
      {isFramed && <PlainView style={[StyleSheet.absoluteFill, styles.outline, corners]} />}
    </PlainView>
  );
}

/**
 * The outline is drawn last, above the media, which would cover one drawn by the aura; hence
 * `outline={false}` there. It and `overPreview` let touches through to what lies beneath.
 */
const styles = StyleSheet.create({
  clipped: { overflow: 'hidden' },
  meta: { paddingHorizontal: chatUiSize(9), paddingBottom: chatUiSize(5) },
  overPreview: { position: 'absolute', right: chatUiSize(7), bottom: chatUiSize(6), pointerEvents: 'none' },
  words: { paddingHorizontal: chatUiSize(11), paddingVertical: chatUiSize(7) },
  caption: { fontSize: chatUiSize(17), lineHeight: chatUiSize(23) },
  status: { alignSelf: 'flex-end' },
  outline: { borderWidth: 1, borderColor: '#ffffff40', pointerEvents: 'none' },
});
