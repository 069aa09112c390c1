/*
 * Shows one status from loading to its end and decides when it gives way to another. The file
 * comes from useStoryFile and is drawn inside the stage, whose touches and zoom, together with the
 * list of viewers, the writing and the deletion question, pause it. Photos move on by display time
 * and videos by their own end; both go through the local wish, which may hold the status instead.
 * The progress and words values belong to the viewer and outlive the page, so the page resets the
 * one and restores the other.
 */
import { useEffect, useLayoutEffect, useState } from 'react';
import { ActivityIndicator, Animated, Easing, StyleSheet, View } from 'react-native';
import { createStoryPreviewFromUri } from '@/chat/media/prepare/posters';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { ServerStoryEntry } from '@/chat/stories/feed';
import { markServerStoryViewed } from '@/chat/stories/views';
import { t } from '@/core/i18n/language';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { Waiting } from '@/ui/kit/pages/waiting';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { StoryBackdrop } from './backdrop';
import { CommentLine } from './comment-line';
import { useDisplayTime } from './display-time';
import { StoryReactions } from './engagement';
import { PillButton } from './pill-button';
import { Scrim } from './scrim';
import { useStoryFile } from './story-file';
import { OwnStoryFoot, StoryCaption } from './story-foot';
import { StoryMedia } from './story-media';
import { StoryStage } from './story-stage';
import { onPicture } from './white-text';
import type { Wish } from './wish';

/**
 * How long a failure stays readable before the viewer is asked to move on.
 */
const SKIP_MS = 900;
/**
 * Serves both the bar, which slides to each new fraction instead of jumping, and the fading of the
 * words.
 */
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
  /**
   * Set by the viewer and lasting after the finger is lifted, unlike isTouched below.
   */
  isHeld: boolean;
  isMuted: boolean;
  /** What was written about statuses and isn't sent, by their id. */
  unsent: Map<string, string>;
  /** How far this one was seen, from 0 to 1. */
  progress: Animated.Value;
  /** How strong the words on it are. */
  words: Animated.Value;
  /** How far the controls stand above the lower edge. */
  inset: number;
  /**
   * The viewer decides what follows; it may ignore the wish or hold the status.
   */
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
  // The index must point at an entry: the viewer mounts a page only when it has one.
  const entry = entries[index]!;
  const { story, attachment } = entry;
  const isVideo = attachment.kind === 'video';
  const file = useStoryFile(hub, entries, index);
  const [isShown, setShown] = useState(false);
  // Set by the first progress above 0, since a video that is ready hasn't necessarily been
  // watched.
  const [hasMoved, setMoved] = useState(false);
  const [isBroken, setBroken] = useState(false);
  const [isTouched, setTouched] = useState(false);
  const [isZoomed, setZoomed] = useState(false);
  const [isListOpen, setListOpen] = useState(false);
  const [isWriting, setWriting] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const isVisible = useAppVisible();
  const isKept = isWriting || isAsking;
  // Any one of these is enough to pause, and the status goes on only when all of them are over.
  // Lifting the finger while the list of viewers is open, for example, changes nothing.
  const isPaused = isHeld || isTouched || isListOpen || isKept || !isVisible;
  // Only this one causes the skip below. A failed list or deletion is displayed too, but a status
  // that can be seen stays on screen.
  const failure = file.error ?? (isBroken ? 'Не удалось открыть статус.' : '');
  const error = props.error || failure;

  const wish = useSteadyHandler((wish: Wish) => {
    // An enlarged status is held when its time is up, so it doesn't vanish under somebody who is
    // looking at a detail. A failed one still moves on, as there is nothing to look at.
    if (wish === 'advance' && isZoomed && !failure) props.onHold();
    else props.onWish(wish);
  });
  const advance = useSteadyHandler(() => wish('advance'));
  const glide = useSteadyHandler((toValue: number) => {
    const easing = Easing.linear;
    Animated.timing(progress, { toValue, duration: GLIDE_MS, easing, useNativeDriver: true }).start();
  });
  // The value is shared with the page before, whose last glide may still be running. It is stopped
  // first and then set to 0, in a layout effect, so the new status isn't painted with the old bar.
  useLayoutEffect(() => {
    progress.stopAnimation();
    progress.setValue(0);
  }, [progress]);
  // For photos only: a video reports its fraction through onProgress and its end through onEnd.
  useDisplayTime(!isVideo && isShown && !isPaused && !isZoomed, glide, advance);
  useCalm(isTouched, words);

  const keep = useSteadyHandler(props.onKeep);
  // Also runs when the page mounts, which tells the viewer false. That releases the viewer after a
  // deletion, where the old page goes while its question is still open.
  useEffect(() => keep(isKept), [keep, isKept]);
  const tellFailure = useSteadyHandler(props.onFailure);
  // The viewer must know of the failure before the advance, or it could choose this same status
  // again. If the page goes or the failure changes within SKIP_MS, the timer is dropped.
  useEffect(() => {
    if (!failure) return;
    tellFailure();
    const timer = setTimeout(advance, SKIP_MS);
    return () => clearTimeout(timer);
  }, [failure, tellFailure, advance]);
  // A photo counts as seen once it is shown, a video once it has moved, and neither while the app
  // is out of sight.
  const isSeen = (isVideo ? hasMoved : isShown) && isVisible;
  // A failed report is swallowed, since it mustn't disturb the viewing. It is made again when
  // isSeen turns true once more, such as after a return to the app.
  const tellAuthor = useSteadyHandler(() => void markServerStoryViewed(hub, entry).catch(() => {}));
  useEffect(() => {
    if (isSeen) tellAuthor();
  }, [isSeen, tellAuthor]);

  // Made only when asked for, and undefined until there is a picture on screen to make it from.
  const preview = async () => (file.uri && isShown ? createStoryPreviewFromUri(file.uri, attachment.mime) : undefined);
  return (
    <>
      <StoryBackdrop preview={story.preview} />
      <StoryStage disabled={isAsking} onTouch={setTouched} onZoom={setZoomed} onWish={wish}>
        {stage =>
          file.uri &&
          !isBroken && (
            <StoryMedia
              uri={file.uri}
              attachment={attachment}
              isOwn={isOwn}
              stage={stage}
              isPaused={isPaused}
              isMuted={isMuted}
              onShown={setShown}
              onProgress={fraction => {
                glide(fraction);
                // A report of 0 comes before anything has played and doesn't count as seen.
                if (fraction > 0) setMoved(true);
              }}
              onEnd={advance}
              onFailure={() => setBroken(true)}
            />
          )
        }
      </StoryStage>
      {!isShown && error !== '' && <Middle>{t(error)}</Middle>}
      {!isShown && !error && (
        <Waiting>
          <Loading />
        </Waiting>
      )}
      <Animated.View style={[styles.foot, { opacity: words, paddingBottom: props.inset }]}>
        <Scrim edge="bottom" />
        <View style={[onPicture.bar, styles.controls]}>
          <StoryCaption text={attachment.caption} />
          {isOwn ? (
            <OwnStoryFoot
              hub={hub}
              entry={entry}
              onListOpen={setListOpen}
              isAsking={isAsking}
              onAsk={isWanted => {
                setAsking(isWanted);
                // Runs for both answers, so a status stays held after the question is cancelled
                // until the user lets it go on.
                props.onHold();
              }}
              onDelete={props.onDelete}
              onClose={props.onClose}
            />
          ) : (
            <>
              <StoryReactions hub={hub} entry={entry} />
              <CommentLine
                hub={hub}
                entry={entry}
                unsent={props.unsent}
                preview={preview}
                onWriting={setWriting}
                onFocus={props.onFocus}
                onClose={props.onClose}
              />
            </>
          )}
          {error !== '' && <PillButton label={`${t(error)} · ${t('Повторить загрузку')}`} onPress={props.onRetry} />}
        </View>
      </Animated.View>
    </>
  );
}

/**
 * Lets touches through to the stage, so a failed status can still be swiped or tapped away.
 */
const Middle = ({ children }: { children: string }) => (
  <View style={styles.middle}>
    <SectionText style={[onPicture.text, onPicture.centred]}>{children}</SectionText>
  </View>
);

function Loading() {
  return (
    <View role="progressbar" aria-busy aria-label={t('Загрузка…')} style={styles.middle}>
      <ActivityIndicator color="#ffffff" />
      <SectionText style={onPicture.text}>{t('Загрузка…')}</SectionText>
    </View>
  );
}

/** The words on a status leave while somebody looks closely. */
function useCalm(isWanted: boolean, words: Animated.Value): void {
  useEffect(() => {
    if (!isWanted) return;
    const fade = (toValue: number) =>
      Animated.timing(words, { toValue, duration: GLIDE_MS, useNativeDriver: true }).start();
    // A touch shorter than CALM_MS never starts the fade, so a quick tap doesn't make the words
    // flicker.
    const timer = setTimeout(() => fade(0), CALM_MS);
    return () => {
      clearTimeout(timer);
      // Also runs when the page goes under a finger. The header of the viewer uses the same value
      // and would otherwise stay invisible on the next status.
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
});
