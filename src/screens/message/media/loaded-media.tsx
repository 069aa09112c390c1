import { useContext, useEffect, useReducer, useRef, useState } from 'react';
import { StyleSheet, type View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { MediaResource } from '@/core/storage/cache/media-resource-loading';
import type { AnyMessage } from '@/model/messages/message-records';
import { useInnerPress, useMediaOpener } from '@/screens/media/playback/inner-press';
import { MediaReceiveProgress } from '@/screens/media/playback/receive-progress';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { isGoneForGood, MEDIA_GONE, useNativeMediaResource } from '@/screens/media/resource/media-resource';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';
import { usePictureSpot } from '@/screens/media/viewer/picture-spots';
import { Icon } from '@/ui/kit/icons/icon';
import { PlainPress } from '@/ui/kit/light/plain-press';
import { PlainView } from '@/ui/kit/light/plain-view';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { useToolMessage } from '../bubble/tool-message';
import { InlineVideo } from './inline-video';
import { LateSpinner } from './late-spinner';
import { ChatMediaGalleryContext, galleryMessageKey } from './media-gallery';
import type { LearnRatio } from './media-shape';
import { RoundMessage } from './round-message';

type LoadedMediaProps = {
  message: AnyMessage;
  source: ChatMediaSource | undefined;
  peerKey: string | undefined;
  /** There is room for a sign, not for a sentence. */
  isTile: boolean;
  onRatio: LearnRatio;
};

/** Fills the frame of a photo or video that is on this device. */
export function LoadedMedia({ message, source, peerKey, isTile, onRatio }: LoadedMediaProps) {
  const { name, kind } = message.attachment!;
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  const show = useContext(ChatMediaGalleryContext);
  const { resource, error: reason } = useNativeMediaResource(source, message, peerKey, attempt);
  const video = 'mediaV2' in message ? message.mediaV2 : undefined;
  // Of a video that has just come whole the growing file goes first, and then the message hears of the other one.
  const error = video?.state === 'open' && reason === MEDIA_GONE ? undefined : reason;
  const drawn = usePictureOf(resource, kind === 'video');
  const [last, keep] = useState(drawn);
  if (drawn && drawn !== last) keep(drawn);
  const picture = drawn ?? (video && !error ? last : undefined);
  const [broken, setBroken] = useState<string>();
  const isBroken = !!picture && picture === broken;

  const frame = useRef<View>(null);
  usePictureSpot(galleryMessageKey(message), frame);
  const open = show && (resource || picture) ? () => show(message) : undefined;
  useMediaOpener(open);
  const tap = useToolMessage(message).press ?? open;
  const press = useInnerPress(tap);
  // A video can be played without its still.
  const failure = error ?? (isBroken && kind === 'image' ? 'Предпросмотр недоступен. Фото можно сохранить.' : '');
  if (message.attachment!.roundVideo && resource) {
    return <RoundMessage frame={frame} uri={resource.url} poster={picture} onOpen={open} />;
  }
  return (
    <>
      <PlainPress
        ref={frame}
        {...press}
        accessibilityRole="button"
        accessibilityLabel={t(kind === 'video' ? 'Открыть видео' : 'Открыть фото')}
        accessibilityState={{ disabled: !tap }}
        style={StyleSheet.absoluteFill}
      >
        {picture && !isBroken && (
          <LocalPicture
            key={attempt}
            uri={picture}
            label={name}
            onRatio={ratio => onRatio(ratio, picture !== resource?.url)}
            onFailure={() => setBroken(picture)}
          />
        )}
        {!resource && !failure && (
          <PlainView style={styles.centre}>
            <LateSpinner />
            <MediaReceiveProgress source={source} message={message} light isTile={isTile} trackedOnly />
          </PlainView>
        )}
      </PlainPress>
      {kind === 'video' && !failure && <InlineVideo uri={resource?.url} onRatio={onRatio} onOpen={open} />}
      {resource && message.mediaDownload === 'pending' && (
        <PlainView style={styles.corner}>
          <MediaReceiveProgress source={source} message={message} light isTile={isTile} trackedOnly />
        </PlainView>
      )}
      {isGoneForGood(failure) && (
        <PlainView style={[styles.centre, styles.failure]}>
          <SectionText style={styles.reason}>{t(failure)}</SectionText>
        </PlainView>
      )}
      {failure !== '' && !isGoneForGood(failure) && (
        <MediaFailure
          text={t(failure)}
          isTile={isTile}
          onRetry={() => {
            setBroken(undefined);
            retry();
          }}
        />
      )}
    </>
  );
}

/** What is drawn of a photo or video: its small picture. A photo of which none can be made is drawn itself. */
export function usePictureOf(resource: MediaResource | undefined, isVideo: boolean): string | undefined {
  const [rendered, setRendered] = useState<MediaResource>();
  useEffect(() => {
    let isShown = true;
    void resource?.previewReady?.then(() => isShown && setRendered(resource));
    return () => {
      isShown = false;
    };
  }, [resource]);
  if (isVideo) return resource?.posterUrl;
  const isFinal = !resource?.previewReady || rendered === resource;
  return resource?.previewUrl ?? (isFinal ? resource?.url : undefined);
}

function MediaFailure({ text, isTile, onRetry }: { text: string; isTile: boolean; onRetry: () => void }) {
  const press = useInnerPress(onRetry);
  const label = t('Повторить загрузку');
  return (
    <PlainView style={[styles.centre, styles.failure]}>
      {!isTile && (
        <TransientNotice accessibilityRole="alert" style={styles.reason}>
          {text}
        </TransientNotice>
      )}
      <PlainPress
        {...press}
        accessibilityRole="button"
        accessibilityLabel={isTile ? `${text} ${label}` : label}
        style={styles.retry}
      >
        {isTile ? (
          <Icon name="arrowDown" size={20} color={RETRY} />
        ) : (
          <SectionText style={styles.retryText}>{label}</SectionText>
        )}
      </PlainPress>
    </PlainView>
  );
}

const RETRY = '#1f5f94';

const styles = StyleSheet.create({
  centre: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    gap: chatUiSize(6),
    pointerEvents: 'box-none',
  },
  corner: { position: 'absolute', top: chatUiSize(8), left: chatUiSize(8), pointerEvents: 'none' },
  failure: { padding: chatUiSize(8), backgroundColor: '#00000059' },
  reason: { fontSize: chatUiSize(12), textAlign: 'center', color: '#ffffff' },
  retry: {
    minHeight: chatUiSize(44),
    justifyContent: 'center',
    paddingHorizontal: chatUiSize(12),
    borderRadius: chatUiSize(14),
    backgroundColor: '#ffffffe6',
  },
  retryText: { fontSize: chatUiSize(13), fontWeight: '600', textAlign: 'center', color: RETRY },
});
