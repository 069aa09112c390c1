/*
 * Shows one photo, video or file in a modal and lets the user share, forward, delete or leave it.
 * The content reports the box of its stage to `place`, which starts the arriving motion; header,
 * back and pull all leave through `close`, which hands the leaving motion a callback that runs
 * `onClose` and then the chosen action. A video in full mode reports its playback to a store, from
 * which the viewer takes two flags that help decide whether the bars are seen. While a copy is
 * being shared, `close` does nothing.
 */
import { useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { Animated, ScrollView, StatusBar, StyleSheet, View } from 'react-native';
import { type Attachment, attachmentCaption, fileSize } from '@/core/formats/attachment';
import { language, t } from '@/core/i18n/language';
import { secondMeanings } from '@/core/i18n/second-meanings.words';
import { useScreenInsets } from '@/platform/window-frame';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { Icon } from '@/ui/kit/icons/icon';
import { TransientNotice, useNoticeVisible } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { TogetherBackSurface } from '@/ui/kit/windows/swipe-back';
import { shareCopy } from '../resource/external-copy';
import { LocalPicture } from '../resource/local-picture';
import { NativeVideo } from '../video/native-video';
import { EnvelopeMediaBackdrop } from './media-backdrop';
import { type MediaNavigation, NativeMediaZoom } from './media-zoom';
import type { Box, PictureSpot } from './picture-spots';
import { createPlaybackStore } from './playback-store';
import { VideoBar } from './video-bar';
import { useVideoViewerControls } from './video-controls';
import { BAR_HEIGHT, ViewerFooter, ViewerHeader } from './viewer-bars';
import { useViewerMotion } from './viewer-motion';

/**
 * The fields the viewer needs of an attachment, so a caller can show a file without having a whole
 * one.
 */
type ViewedFile = Pick<Attachment, 'name' | 'mime' | 'bytes' | 'kind' | 'caption'>;

type NativeMediaViewerProps = {
  /** An address of `@/platform/files`. */
  uri: string;
  meta: ViewedFile;
  /**
   * Without it the header shows the name of the file.
   */
  author?: string;
  time?: number;
  onClose: () => void;
  /** Runs once the viewer has closed, as does `onDelete`. */
  onForward?: (() => void) | undefined;
  onDelete?: (() => void) | undefined;
  /** An evening sky in place of the black. */
  celebration?: boolean;
  /** Videos fill the window, and their controls leave while they play. */
  fullscreenVideo?: boolean;
  /**
   * Goes to both the stage and the footer. A file has no zoom stage, so there it reaches the
   * footer alone.
   */
  navigation?: MediaNavigation;
  /** A swipe to the right closes. */
  backSwipe?: boolean;
  /** By which `navigation` knows it. */
  pageKey?: string;
  /** Its small picture, seen until it is there itself. */
  still?: string | undefined;
  /** Width by height. */
  ratio?: number | undefined;
  /** Where the picture comes from and goes back to. */
  spot?: PictureSpot | undefined;
};

/** A photo, video or file over everything else. */
export function NativeMediaViewer(props: NativeMediaViewerProps) {
  const { uri, meta, celebration = false, fullscreenVideo = false, navigation, backSwipe = false, ratio, spot } = props;
  const insets = useScreenInsets();
  const motion = useViewerMotion();
  // The box last reported by `place`, kept for the way back. It is undefined until the first
  // layout, and `close` may pass it on like that.
  const stage = useRef<Box>(undefined);
  const [isSharing, setSharing] = useState(false);
  const [notice, setNotice] = useState('');
  // Gets the same translated text as the `TransientNotice` below, so both speak of one notice.
  const isNoticeShown = useNoticeVisible(t(notice));
  const [isScrubbing, setScrubbing] = useState(false);
  // A first guess until the bottom panel is measured; a caption or notice makes the panel taller.
  // Outside full mode the stage ends where the panel begins: a measured height of 150 gives the
  // stage a `bottom` of 150.
  const [panelHeight, setPanelHeight] = useState(insets.bottom + BAR_HEIGHT);
  const isVideo = meta.kind === 'video';
  // A photo or file stays out of full mode even when `fullscreenVideo` is set.
  const isFull = isVideo && fullscreenVideo;

  // biome-ignore lint/correctness/useExhaustiveDependencies: one for each video
  const playback = useMemo(createPlaybackStore, [uri]);
  // The store notifies on each report, but the snapshot is a boolean, so the viewer renders again
  // only when it flips. Outside full mode nothing is reported, and both flags stay false.
  const isPlaying = useSyncExternalStore(playback.watch, () => !!playback.read()?.playing);
  const hasFailed = useSyncExternalStore(playback.watch, () => !!playback.read()?.failed);
  const controls = useVideoViewerControls(isPlaying, isSharing || isNoticeShown || isScrubbing || hasFailed);
  const isBare = isFull && !controls.visible;

  // A ref and not state: a second call before the next render must already see it. It isn't set
  // back, so one mounted viewer closes once.
  const isClosing = useRef(false);
  // `action` is what the footer asked for, and is absent on a plain close. The current `spot` and
  // `ratio` are read at the time of the call.
  const close = useSteadyHandler((action?: () => void) => {
    if (isSharing || isClosing.current) return;
    isClosing.current = true;
    void motion.leave(spot, stage.current, ratio, () => {
      // `onClose` comes first, so the parent has been told of the closing before it has to forward
      // or delete.
      props.onClose();
      action?.();
    });
  });
  // The hook stands before `&&` on purpose: the other way round it would be skipped for photos,
  // and React needs the same hooks on each render.
  const isSilenced = useCallBusy() && isVideo;
  // The old notice is cleared first, so a second failure changes the state again and doesn't leave
  // the same text standing.
  const share = async () => {
    setSharing(true);
    setNotice('');
    try {
      await shareCopy(uri, meta.name, { mimeType: meta.mime, dialogTitle: secondMeanings.share[language()] });
    } catch {
      // The state holds the untranslated text; `t` translates it on render. An empty string means
      // that there is no notice.
      setNotice('Не удалось сохранить файл. Повторите попытку.');
    }
    // Reached after success and failure alike, because the `catch` swallows the error. Were it
    // skipped, the viewer could no longer be closed.
    setSharing(false);
  };

  const caption = attachmentCaption(meta);
  // Called for each layout of the stage and not just the first, so the box follows a window that
  // changes its size.
  const place = (box: Box) => {
    stage.current = box;
    void motion.arrive(spot, box, ratio);
  };
  // A file gets no zoom stage and thus no gestures. In full mode the stage covers the window and a
  // tap toggles the bars; otherwise it lies between header and panel, and a video keeps the taps
  // for its own controls.
  const content =
    meta.kind === 'file' ? (
      <FileFacts meta={meta} onPlaced={place} />
    ) : (
      <NativeMediaZoom
        page={{ key: props.pageKey ?? uri, still: props.still }}
        navigation={navigation}
        image={!isVideo}
        hasControls={isVideo && !isFull}
        motion={motion}
        onDismiss={close}
        onPlaced={place}
        {...(isFull && {
          onTap: controls.toggle,
          tapLabel: t(isBare ? 'Показать управление видео' : 'Скрыть управление видео'),
          showControls: !isBare,
          controlsTop: insets.top + uiSize(74),
          controlsRight: insets.right + uiSize(8),
        })}
        style={isFull ? styles.full : { ...styles.full, top: insets.top + BAR_HEIGHT, bottom: panelHeight }}
      >
        {report =>
          isVideo ? (
            <NativeVideo
              uri={uri}
              autoPlay
              onAspectRatio={report}
              {...(isFull && { viewerPlayback: playback.report })}
            />
          ) : (
            <Photo key={uri} uri={uri} name={meta.name} onRatio={report} />
          )
        }
      </NativeMediaZoom>
    );
  // Three layers: the ground, the content and the bars. The ground has an opacity of its own, so
  // it can fade while the picture still moves. Bare bars stay mounted at opacity 0, so the panel
  // keeps its measured height.
  const page = (
    <View aria-modal style={styles.page}>
      <Animated.View style={[styles.full, styles.ground, { opacity: motion.backdropOpacity }]}>
        {celebration && <EnvelopeMediaBackdrop />}
      </Animated.View>
      {content}
      <Animated.View
        {...(isBare && covered)}
        style={[styles.bars, { opacity: isBare ? 0 : motion.barsOpacity }, isBare && coveredStyle]}
      >
        <View style={[isFull && styles.veil, { paddingTop: insets.top }]}>
          <ViewerHeader
            title={props.author ?? meta.name}
            time={props.time}
            disabled={isSharing}
            onClose={() => close()}
            onShare={() => void share()}
          />
        </View>
        <View
          onLayout={({ nativeEvent }) => setPanelHeight(nativeEvent.layout.height)}
          style={[isFull && styles.darkVeil, { paddingBottom: insets.bottom }]}
        >
          {caption && (
            <ScrollView style={styles.caption}>
              <SectionText style={styles.words}>{caption}</SectionText>
            </ScrollView>
          )}
          {isSilenced && (
            <SectionText accessibilityRole="alert" style={styles.notice}>
              {t('Видео можно посмотреть после звонка.')}
            </SectionText>
          )}
          {notice !== '' && (
            <TransientNotice accessibilityRole="alert" style={styles.notice}>
              {t(notice)}
            </TransientNotice>
          )}
          {isFull && !isSilenced && <VideoBar playback={playback} onUse={controls.show} onScrub={setScrubbing} />}
          <ViewerFooter
            navigation={navigation}
            disabled={isSharing}
            onForward={props.onForward && (() => close(props.onForward))}
            onDelete={props.onDelete && (() => close(props.onDelete))}
          />
        </View>
      </Animated.View>
    </View>
  );
  // The modal brings no animation because `motion` does that work, and it is transparent so that
  // the app shows through as the ground fades. Handlers are wrapped as `() => close()`, since an
  // event passed straight on would be taken for `action` and called.
  return (
    <SequencedModal transparent animationType="none" edgeToEdgeBarStyle="light-content" onRequestClose={() => close()}>
      <StatusBar hidden={isBare} />
      {backSwipe ? (
        <TogetherBackSurface captureHorizontal enabled={!isSharing} screenKey={uri} onBack={() => close()}>
          {page}
        </TogetherBackSurface>
      ) : (
        page
      )}
    </SequencedModal>
  );
}

/**
 * The parent gives it the address as `key`, so another photo starts with a fresh `hasFailed`.
 * After a failure the notice stays for as long as this address is shown.
 */
function Photo({ uri, name, onRatio }: { uri: string; name: string; onRatio: (ratio: number) => void }) {
  const [hasFailed, setFailed] = useState(false);
  if (!hasFailed) {
    return (
      <LocalPicture uri={uri} label={name} resizeMode="contain" onRatio={onRatio} onFailure={() => setFailed(true)} />
    );
  }
  return (
    <View style={styles.middle}>
      <SectionText accessibilityRole="alert" style={styles.notice}>
        {t('Предпросмотр недоступен. Фото можно сохранить.')}
      </SectionText>
    </View>
  );
}

/**
 * Reports its own layout, since no zoom stage does it here; without that the arriving motion
 * wouldn't start for a file.
 */
function FileFacts({ meta: { name, bytes }, onPlaced }: { meta: ViewedFile; onPlaced: (box: Box) => void }) {
  return (
    <View onLayout={({ nativeEvent }) => onPlaced(nativeEvent.layout)} style={[styles.full, styles.middle]}>
      <Icon name="file" size={48} color="#ffffff" />
      <SectionText style={styles.words}>{name}</SectionText>
      <SectionText style={styles.notice}>{fileSize(bytes)}</SectionText>
      <SectionText style={styles.notice}>{t('Откройте его в подходящем приложении.')}</SectionText>
    </View>
  );
}

/**
 * `as const` keeps `'absolute'` a literal type, which the styles that spread this need.
 */
const fill = { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 } as const;

/**
 * `bars` covers the whole page, so it needs `box-none`, or it would take the fingers meant for the
 * stage. The last two hex digits are opacity: `73` is 115 of 255, about 45%, and `a6` about 65%.
 * `caption` has a greatest height, beyond which it scrolls.
 */
const styles = StyleSheet.create({
  page: { flex: 1, minHeight: 0, overflow: 'hidden' },
  full: fill,
  ground: { backgroundColor: '#000000' },
  bars: { ...fill, justifyContent: 'space-between', pointerEvents: 'box-none' },
  veil: { backgroundColor: '#00000073' },
  darkVeil: { backgroundColor: '#000000a6' },
  middle: { ...fill, alignItems: 'center', justifyContent: 'center', padding: uiSize(24) },
  caption: { flexGrow: 0, maxHeight: uiSize(100), paddingHorizontal: uiSize(16), paddingTop: uiSize(8) },
  words: { fontSize: uiSize(15), lineHeight: uiSize(21), color: '#ffffff' },
  notice: { padding: uiSize(8), fontSize: uiSize(14), textAlign: 'center', color: '#ffffff' },
});
