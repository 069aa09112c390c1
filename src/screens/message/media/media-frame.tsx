import { createContext, type ReactNode, useState } from 'react';
import { StyleSheet } from 'react-native';
import type { Attachment } from '@/core/formats/attachment';
import { attachmentSize } from '@/model/messages/streaming-video-card';
import { voiceTime } from '@/screens/media/recording/voice-time';
import { FillingPicture } from '@/ui/kit/light/filling-picture';
import { PlainView } from '@/ui/kit/light/plain-view';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';

/** Takes how long the round video inside the frame is, in seconds. */
export const RoundVideoLength = createContext<(seconds: number) => void>(() => {});

type MediaFrameProps = {
  attachment: Attachment;
  /** Width by height. */
  ratio: number;
  /** It isn't here yet, so nobody knows how long it is. */
  isPending: boolean;
  /** The time and what became of the message. */
  overlay: ReactNode;
  /** Reactions lie along the lower edge: how large it is stands above them. */
  hasReactions: boolean;
  /** Lies over the little preview. */
  children: ReactNode;
};

/** The place of a photo or video. What is loaded or fails in it moves nothing around it. */
export function MediaFrame({ attachment, ratio, isPending, overlay, hasReactions, children }: MediaFrameProps) {
  const { delivery, roundVideo } = attachment;
  const [seconds, tellLength] = useState(0);
  const length = seconds ? voiceTime(seconds) : '—:—';
  const below = (
    <PlainView style={roundVideo ? styles.below : [styles.bottom, hasReactions && styles.raised]}>
      <SectionText style={styles.size}>{roundVideo && !isPending ? length : attachmentSize(attachment)}</SectionText>
      {overlay}
    </PlainView>
  );
  return (
    <>
      <PlainView style={[styles.frame, { aspectRatio: ratio }, roundVideo && styles.circle]}>
        {delivery?.preview && <FillingPicture uri={delivery.preview} />}
        <RoundVideoLength.Provider value={tellLength}>{children}</RoundVideoLength.Provider>
        {!roundVideo && below}
      </PlainView>
      {roundVideo && below}
    </>
  );
}

const styles = StyleSheet.create({
  frame: { width: '100%', overflow: 'hidden', backgroundColor: '#1d3a54' },
  circle: { borderRadius: 9999 },
  bottom: {
    position: 'absolute',
    left: chatUiSize(7),
    right: chatUiSize(7),
    bottom: chatUiSize(6),
    flexDirection: 'row',
    alignItems: 'flex-end',
    justifyContent: 'space-between',
    pointerEvents: 'none',
  },
  raised: { bottom: chatUiSize(37) },
  below: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', marginTop: chatUiSize(4) },
  size: {
    paddingHorizontal: chatUiSize(6),
    borderRadius: 9,
    overflow: 'hidden',
    fontSize: chatUiSize(11),
    color: '#ffffff',
    backgroundColor: '#00000073',
  },
});
