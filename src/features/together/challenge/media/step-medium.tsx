import { useReducer } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { isGoneForGood } from '@/screens/media/resource/media-resource';
import { usePictureOf } from '@/screens/message/media/loaded-media';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { fetchFileAgain, useMessageFile } from '../../media/message-file';
import { SeenVideo } from './seen-video';
import { VideoMark } from './video-mark';

type StepMediumProps = { chat: OpenChat; entry: ToolEntry };

/** Fills its container with a still of the photo or video of a step. */
export function StepStill({ chat, entry: { message } }: StepMediumProps) {
  const isVideo = message.attachment?.kind === 'video';
  const { resource, error } = useMessageFile(chat, message);
  const picture = usePictureOf(resource, isVideo);
  return (
    <View style={[styles.frame, styles.still]}>
      {picture ? (
        <LocalPicture uri={picture} />
      ) : error ? (
        <Icon name="photo" size={20} color="#8a8480" />
      ) : (
        !resource && <ActivityIndicator color="#8a8480" />
      )}
      {isVideo && <VideoMark />}
    </View>
  );
}

type StepPlayerProps = StepMediumProps & {
  isPlaying: boolean;
  /** It can be seen. */
  onShown: () => void;
  /** It is a video, and has been played to its end. */
  onEnded: () => void;
  /** Something else is heard, or the app was left. */
  onStopped: () => void;
};

/** Fills its container with a step as a whole: a video with its controls, and only while it is seen. */
export function StepPlayer({ chat, entry, isPlaying, onShown, onEnded, onStopped }: StepPlayerProps) {
  const { message } = entry;
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  const { resource, error } = useMessageFile(chat, message, attempt);
  const isVideo = message.attachment?.kind === 'video';
  const still = usePictureOf(resource, isVideo);
  const tryAgain = () => {
    fetchFileAgain(chat, message);
    retry();
  };
  return (
    <View style={styles.frame}>
      {isVideo && still && <LocalPicture uri={still} resizeMode="contain" />}
      {resource && !isVideo && <LocalPicture key={attempt} uri={resource.url} resizeMode="contain" onShown={onShown} />}
      {resource && isVideo && (
        <SeenVideo
          key={attempt}
          uri={resource.url}
          autoPlay={isPlaying}
          onAspectRatio={onShown}
          onEnded={onEnded}
          onDeactivate={onStopped}
        />
      )}
      {!resource && !error && <ActivityIndicator color="#ffffff" />}
      {error && (
        <>
          <SectionText style={styles.words}>{t(isGoneForGood(error) ? error : 'Медиа недоступно')}</SectionText>
          {!isGoneForGood(error) && (
            <Pressable accessibilityRole="button" onPress={tryAgain} style={styles.again}>
              <SectionText style={[styles.words, styles.link]}>{t('Повторить')}</SectionText>
            </Pressable>
          )}
        </>
      )}
    </View>
  );
}

/** Draws nothing: it has the photo or video of a step at hand before that is shown. */
export function StepAhead({ chat, entry: { message } }: StepMediumProps) {
  useMessageFile(chat, message);
  return null;
}

const styles = StyleSheet.create({
  frame: { flex: 1, alignItems: 'center', justifyContent: 'center', overflow: 'hidden' },
  still: { backgroundColor: '#e6e0da' },
  words: { fontSize: 14, textAlign: 'center', color: '#ffffff' },
  again: { minWidth: 44, minHeight: 44, alignItems: 'center', justifyContent: 'center' },
  link: { textDecorationLine: 'underline' },
});
