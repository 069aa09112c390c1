import { useEffect, useLayoutEffect, useState } from 'react';
import { ActivityIndicator, Animated, Easing, ScrollView, StyleSheet, View } from 'react-native';
import { createStoryPreviewFromUri } from '@/chat/media/prepare/posters';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { ServerStoryEntry } from '@/chat/stories/feed';
import { markServerStoryViewed } from '@/chat/stories/views';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { PendingStories } from '../pending-stories';
import { StoryBackdrop } from './backdrop';
import { CommentLine } from './comment-line';
import { useDisplayTime } from './display-time';
import { StoryReactions, StoryViews } from './engagement';
import { fitOf } from './fit';
import { PillButton } from './pill-button';
import { Scrim } from './scrim';
import { useStoryFile } from './story-file';
import { StoryStage } from './story-stage';
import { StoryVideo } from './story-video';
import { onPicture } from './white-text';
import type { Wish } from './wish';

const SKIP_MS = 900;
const GLIDE_MS = 100;
/** Who holds a status longer wants to see it alone. */
const CALM_MS = 250;

type StoryPageProps = {
  hub: Messenger;
  entries: readonly ServerStoryEntry[];
  index: number;
  isOwn: boolean;
  /** Why the list, or the deletion of a status, has failed. */
  error: string;
  isHeld: boolean;
  isMuted: boolean;
  /** How far this one was seen, from 0 to 1, and how strong the words on it are. */
  progress: Animated.Value;
  words: Animated.Value;
  /** How far the controls stand above the lower edge. */
  inset: number;
  onWish: (wish: Wish) => void;
  onHold: () => void;
  /** While it must stay on screen. */
  onKeep: (isKept: boolean) => void;
  onFailure: () => void;
  onRetry: () => void;
  onDelete: () => void;
  onFocus: () => void;
  onClose: () => void;
};

/** One status on screen: the next one is another page. */
export function StoryPage({ hub, entries, index, isOwn, isHeld, isMuted, progress, words, ...props }: StoryPageProps) {
  useLanguage();
  const entry = entries[index]!;
  const { story, attachment } = entry;
  const isVideo = attachment.kind === 'video';
  const file = useStoryFile(hub, entries, index);
  const [isShown, setShown] = useState(false);
  /** Something of it was seen. */
  const [hasBegun, setBegun] = useState(false);
  const [isBroken, setBroken] = useState(false);
  const [ratio, setRatio] = useState<number>();
  const [isTouched, setTouched] = useState(false);
  const [isZoomed, setZoomed] = useState(false);
  const [isListOpen, setListOpen] = useState(false);
  const [isWriting, setWriting] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const isVisible = useAppVisible();
  const isPaused = isHeld || isTouched || isListOpen || isWriting || isAsking || !isVisible;
  const failure = file.error ?? (isBroken ? 'Не удалось открыть статус.' : '');
  const error = props.error || failure;

  const wish = useSteadyHandler((wish: Wish) => {
    if (wish === 'advance' && isZoomed && !failure) props.onHold();
    else props.onWish(wish);
  });
  const advance = () => wish('advance');
  const glide = useSteadyHandler((toValue: number) => {
    const easing = Easing.linear;
    Animated.timing(progress, { toValue, duration: GLIDE_MS, easing, useNativeDriver: true }).start();
  });
  useLayoutEffect(() => {
    progress.stopAnimation();
    progress.setValue(0);
  }, [progress]);
  useDisplayTime(!isVideo && isShown && !isPaused && !isZoomed, glide, advance);
  useCalm(isTouched, words);

  const keep = useSteadyHandler(props.onKeep);
  const isKept = isWriting || isAsking;
  useEffect(() => keep(isKept), [keep, isKept]);
  const tellFailure = useSteadyHandler(props.onFailure);
  useEffect(() => {
    if (!failure) return;
    tellFailure();
    const timer = setTimeout(() => wish('advance'), SKIP_MS);
    return () => clearTimeout(timer);
  }, [failure, tellFailure, wish]);
  const isSeen = hasBegun && isVisible;
  const tellAuthor = useSteadyHandler(() => void markServerStoryViewed(hub, entry).catch(() => {}));
  useEffect(() => {
    if (isSeen) tellAuthor();
  }, [isSeen, tellAuthor]);

  const show = () => {
    setShown(true);
    setBegun(true);
  };
  return (
    <>
      <StoryBackdrop preview={story.preview} />
      <StoryStage disabled={isAsking} onTouch={setTouched} onZoom={setZoomed} onWish={wish}>
        {size =>
          file.uri &&
          !isBroken &&
          (isVideo ? (
            <StoryVideo
              uri={file.uri}
              isPaused={isPaused}
              isMuted={isMuted}
              fitOf={ratio => fitOf(ratio, size)}
              onReady={setShown}
              onProgress={fraction => {
                glide(fraction);
                if (fraction > 0) setBegun(true);
              }}
              onEnd={advance}
              onFailure={() => setBroken(true)}
            />
          ) : (
            <LocalPicture
              uri={file.uri}
              label={attachment.name}
              resizeMode={isOwn ? 'contain' : fitOf(ratio, size)}
              onRatio={setRatio}
              onShown={show}
              onFailure={() => setBroken(true)}
            />
          ))
        }
      </StoryStage>
      {!isShown && !error && (
        <View role="progressbar" aria-busy aria-label={t('Загрузка…')} style={styles.middle}>
          <ActivityIndicator color="#ffffff" />
          <SectionText style={onPicture.text}>{t('Загрузка…')}</SectionText>
        </View>
      )}
      {!isShown && error !== '' && (
        <View style={styles.middle}>
          <SectionText style={[onPicture.text, onPicture.centred]}>{t(error)}</SectionText>
        </View>
      )}
      <Animated.View style={[styles.foot, { opacity: words, paddingBottom: props.inset }]}>
        <Scrim edge="bottom" />
        <View style={[onPicture.bar, styles.controls]}>
          {attachment.caption && (
            <ScrollView style={styles.caption}>
              <SectionText style={[onPicture.text, onPicture.centred]}>{attachment.caption}</SectionText>
            </ScrollView>
          )}
          {isOwn && (
            <SectionText style={[onPicture.small, onPicture.centred]}>{t('Доступно контактам 24 часа')}</SectionText>
          )}
          {isOwn && (
            <StoryViews hub={hub} entry={entry} onOpen={setListOpen}>
              {!isAsking && (
                <>
                  <IconButton
                    icon="trash"
                    size={22}
                    color="#ffffff"
                    label={t('Удалить историю')}
                    onPress={() => setAsking(true)}
                  />
                  <PillButton label={t('Закрыть')} onPress={props.onClose} />
                </>
              )}
            </StoryViews>
          )}
          {isAsking && (
            <View role="alert" style={styles.question}>
              <SectionText style={onPicture.text}>{t('Удалить эту историю?')}</SectionText>
              <View style={onPicture.row}>
                <PillButton
                  label={t('Отмена')}
                  onPress={() => {
                    setAsking(false);
                    props.onHold();
                  }}
                />
                <PillButton label={t('Удалить')} color="#ff8f9a" onPress={props.onDelete} />
              </View>
            </View>
          )}
          {!isOwn && (
            <>
              <StoryReactions hub={hub} entry={entry} />
              <CommentLine
                hub={hub}
                entry={entry}
                preview={async () =>
                  file.uri && isShown ? createStoryPreviewFromUri(file.uri, attachment.mime) : undefined
                }
                onWriting={setWriting}
                onFocus={props.onFocus}
                onClose={props.onClose}
              />
            </>
          )}
          {error !== '' && <PillButton label={`${t(error)} · ${t('Повторить загрузку')}`} onPress={props.onRetry} />}
          {isOwn && <PendingStories hub={hub} />}
        </View>
      </Animated.View>
    </>
  );
}

/** The words on a status leave while somebody looks closely. */
function useCalm(isWanted: boolean, words: Animated.Value): void {
  useEffect(() => {
    if (!isWanted) return;
    const fade = (toValue: number) =>
      Animated.timing(words, { toValue, duration: GLIDE_MS, useNativeDriver: true }).start();
    const timer = setTimeout(() => fade(0), CALM_MS);
    return () => {
      clearTimeout(timer);
      fade(1);
    };
  }, [isWanted, words]);
}

const styles = StyleSheet.create({
  middle: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(10),
    padding: uiSize(32),
    pointerEvents: 'none',
  },
  foot: { position: 'absolute', left: 0, right: 0, bottom: 0, paddingTop: uiSize(48), pointerEvents: 'box-none' },
  controls: { gap: uiSize(10), pointerEvents: 'box-none' },
  caption: { flexGrow: 0, maxHeight: uiSize(100) },
  question: { alignItems: 'center', gap: uiSize(10) },
});
