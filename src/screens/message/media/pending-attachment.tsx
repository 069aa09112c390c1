import { useContext } from 'react';
import { ActivityIndicator, Pressable, StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { useInnerPress, useMediaOpener } from '@/screens/media/playback/inner-press';
import { MediaReceiveProgress } from '@/screens/media/playback/receive-progress';
import { FILE_GONE } from '@/screens/media/resource/media-resource';
import { type ChatMediaSource, useIsFileGone } from '@/screens/media/resource/media-source';
import { Icon } from '@/ui/kit/icons/icon';
import { FillingPicture } from '@/ui/kit/light/filling-picture';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { FileCard } from './file-card';
import { useGroupPoster, useIsPreviewed } from './group-preview';
import { ChatMediaGalleryContext } from './media-gallery';
import { streamedVideoState } from './streamed-video';

type PendingProps = { message: AnyMessage; source: ChatMediaSource | undefined };

/** Why a streamed video isn't whole. A tap changes nothing: the chat itself goes on with it as soon as it can. */
const VIDEO_LABELS = {
  leaving: 'Видео',
  arriving: 'Загрузка…',
  cancelled: 'Не доставлено',
  unavailable: 'Медиа больше недоступно.',
  interrupted: 'Загрузка прервана. Оставьте Rivu открытым и попробуйте снова.',
} as const;

/** Why a file isn't here yet; a tap fetches again what couldn't be had, or plays what can be played already. */
function usePending({ message, source }: PendingProps, play?: () => void) {
  const { id, mediaDownload } = message;
  const isGone = useIsFileGone(source, message);
  const hasFailed = isGone || mediaDownload === 'failed';
  const video = streamedVideoState(message);
  const retry = async () => {
    const author = 'author' in message ? message.author : undefined;
    // How it ends is seen in the message.
    await Promise.resolve(source?.incomingFiles?.retryIncomingAttachment(id, author)).catch(() => {});
  };
  const press = useInnerPress(play ?? (hasFailed && !video && !isGone ? retry : undefined));
  const failure = isGone ? FILE_GONE : 'Повторить загрузку';
  const state = video ? VIDEO_LABELS[video] : hasFailed ? failure : 'Загрузка…';
  return { isGone, hasFailed, press, label: t(play ? 'Воспроизвести видео' : state), video };
}

/** Fills the frame of a photo or video that is still on its way. */
export function PendingMedia({ message, source, isTile }: PendingProps & { isTile: boolean }) {
  const show = useContext(ChatMediaGalleryContext);
  const isPreviewed = useIsPreviewed(source, message);
  const play = isPreviewed && show ? () => show(message) : undefined;
  useMediaOpener(play);
  const { hasFailed, press, label, video } = usePending({ message, source }, play);
  const poster = useGroupPoster(source, message, isPreviewed);
  const picture = play ? 'play' : message.attachment!.kind === 'video' ? 'video' : 'photo';
  return (
    <>
      {poster && <FillingPicture uri={poster} />}
      <Pressable
        {...press}
        accessibilityRole={video === 'leaving' ? undefined : 'button'}
        accessibilityLabel={label}
        style={styles.media}
      >
        {!isTile && <Icon name={picture} size={30} color="#ffffff" />}
        {hasFailed ? (
          <SectionText style={styles.failure}>{label}</SectionText>
        ) : (
          video !== 'leaving' && (
            <>
              {!video && !play && <ActivityIndicator color="#ffffff" />}
              <MediaReceiveProgress
                source={source}
                message={message}
                light
                isTile={isTile}
                streaming={video === 'arriving'}
              />
            </>
          )
        )}
      </Pressable>
    </>
  );
}

/** A file that is still on its way. */
export function PendingFile({ message, source }: PendingProps) {
  const { isGone, hasFailed, press, label } = usePending({ message, source });
  const { name } = message.attachment!;
  return (
    <FileCard
      {...press}
      accessibilityLabel={label}
      icon="file"
      title={name}
      note={isGone ? label : undefined}
      action={hasFailed && !isGone ? label : undefined}
    >
      {!hasFailed && <MediaReceiveProgress source={source} message={message} />}
    </FileCard>
  );
}

const styles = StyleSheet.create({
  media: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    gap: chatUiSize(6),
    padding: chatUiSize(8),
    backgroundColor: '#00000047',
  },
  failure: { fontSize: chatUiSize(12), textAlign: 'center', color: '#ffffff' },
});
