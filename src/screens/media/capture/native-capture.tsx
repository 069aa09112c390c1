/*
 * Lays out the full-window story screen: the camera picture or the taken file at the back, and the
 * controls over it. The props go into `useStoryCapture`, and what it gives back decides what is
 * shown and enabled. The lower part changes with `isPreview`, between choosing a mode and
 * shooting, and adding a caption and sending. The button at the top, the one beside the caption
 * and the keyboard's done key all end in `story.send`. The screen itself only derives flags; the
 * caption, the HD choice and the capture belong to the hook.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { keyboard } from '@/platform/keyboard';
import { useScreenInsets } from '@/platform/window-frame';
import { choiceProps, pressedProps } from '@/ui/kit/controls/choice-props';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import {
  CaptureError,
  CapturePicture,
  RecordingClock,
  RoundButton,
  Shutter,
  StoryActionPulse,
  StoryPublishHint,
  TurnButton,
} from './capture-parts';
import { useStoryKeyboard } from './story-keyboard';
import { MOST_STORIES, type StoryCapture, type StoryHost, useStoryCapture } from './use-story-capture';

/**
 * The hook needs `count` and `qualityError`, but a caller may leave them out here; the component
 * fills in 0 and an empty text.
 */
type NativeCaptureProps = Omit<StoryHost, 'count' | 'qualityError'> & {
  count?: number;
  /** How many contacts will see the story. */
  recipients: number | undefined;
  qualityError?: string;
  /**
   * Called from the notice that shows `qualityError`, so it can be reached only while there is
   * such a text.
   */
  onRetryQuality: () => void;
  /**
   * Without it there is no Play button, and the title can't be pressed.
   */
  onView?: (() => void) | undefined;
  /** What is still being published. */
  pending?: ReactNode;
};

/**
 * Marks what can be done or is done: the background of green pills, and the HD sign while it is
 * on.
 */
const GREEN = '#43c7a8';

/** The camera that fills the window, for stories: one after the other, each with its words. */
export function NativeCapture(props: NativeCaptureProps) {
  const { count = 0, recipients, quality, qualityError = '', onRetryQuality, pending, onView } = props;
  const insets = useScreenInsets();
  const page = useStoryKeyboard(true);
  // The two defaults come after the spread, so they replace an undefined value from the props.
  const story = useStoryCapture({ ...props, count, qualityError });
  const { capture, isPublished, isFull } = story;
  const { camera, isBusy, isCallBusy, isPreview, isLocked } = capture;
  // Governs the button at the top and its hint. The hint gets the file's uri as its key only while
  // this holds, so it disappears as soon as sending begins, a call comes or the limit is reached,
  // and each newly taken file is pointed at again.
  const canPublish = isPreview && !isBusy && !isCallBusy && !isFull;
  // Shared by the Play button, its pulse and the title, so all three agree. With a count of 0
  // there is nothing to view, and Play loses its green as well.
  const canView = onView !== undefined && count > 0 && !isLocked;
  // A `page.inset` other than 0 replaces the padding at the bottom and is not added to it: with 0
  // and a safe area of 34, the padding is 34 plus the scaled 8. A request of the system to close
  // goes through `capture.goBack`, while the button at the bottom calls `capture.close`.
  return (
    <SequencedModal animationType="fade" edgeToEdgeBarStyle="light-content" onRequestClose={capture.goBack}>
      <View ref={page.ref} onLayout={page.onLayout} style={styles.page}>
        <CapturePicture capture={capture} story />
        <View
          style={[
            styles.controls,
            { paddingTop: insets.top + uiSize(8), paddingBottom: page.inset || insets.bottom + uiSize(8) },
          ]}
        >
          <View style={styles.top}>
            <View style={styles.row}>
              <View style={styles.side}>
                {onView && !isPreview && (
                  <StoryActionPulse active={canView}>
                    <TextButton label="Play" isGreen={count > 0} disabled={!canView} onPress={onView} />
                  </StoryActionPulse>
                )}
              </View>
              <Pressable
                accessibilityRole="button"
                accessibilityLabel={t('Посмотреть мои истории')}
                disabled={!canView}
                onPress={onView}
                style={styles.title}
              >
                <SectionText style={styles.heading}>{t('Моя история')}</SectionText>
                <SectionText style={styles.small}>{`${count} / ${MOST_STORIES} · ${t('24 часа')}`}</SectionText>
              </Pressable>
              <View style={[styles.side, styles.end]}>
                {/* The hint points at the middle of what is around it. */}
                <View>
                  <TextButton
                    label={t('Добавить историю')}
                    isGreen={isPublished}
                    disabled={!canPublish}
                    isBright={isPublished}
                    onPress={() => void story.send()}
                  />
                  <StoryPublishHint readyKey={canPublish ? camera.file?.uri : undefined} />
                </View>
              </View>
            </View>
            {pending}
            {isFull && (
              <SectionText style={styles.notice}>
                {t('Можно добавить до 15 историй на 24 часа. Дождитесь окончания срока одной из историй.')}
              </SectionText>
            )}
            {qualityError !== '' && (
              <View style={styles.notice}>
                <SectionText accessibilityRole="alert" style={styles.small}>
                  {t(qualityError)}
                </SectionText>
                <TextButton label={t('Повторить')} onPress={onRetryQuality} />
              </View>
            )}
            <CaptureError capture={capture} />
            {camera.phase === 'recording' && <RecordingClock elapsed={camera.elapsed} />}
          </View>

          <View style={styles.bottom}>
            {isPreview ? (
              <PreviewControls story={story} recipients={recipients} hasQuality={!!quality} onFocus={page.reveal} />
            ) : (
              <CameraControls story={story} hasQuality={!!quality} />
            )}
            <View style={styles.row}>
              <RoundButton
                icon="photo"
                label={t('Выбрать фото и видео')}
                disabled={isLocked}
                onPress={() => void story.pick()}
              />
              <TextButton label={t('Закрыть')} disabled={isBusy} onPress={capture.close} />
              {isPreview ? <View style={styles.corner} /> : <TurnButton capture={capture} />}
            </View>
          </View>
        </View>
      </View>
    </SequencedModal>
  );
}

function CameraControls({ story, hasQuality }: { story: StoryCapture; hasQuality: boolean }) {
  const { capture } = story;
  const { mode } = capture.camera;
  // `as const` keeps the ids as the literals "photo" and "video", so they can be compared with the
  // camera's mode and handed to `setMode` without a cast.
  const modes = [
    { id: 'photo', title: t('Фото'), label: t('Режим фото') },
    { id: 'video', title: t('Видео'), label: t('Режим видео') },
  ] as const;
  // Changing the mode depends on `isSwitchable`, shooting on a known quality. The retry button
  // that the shutter becomes after a failure does not look at `disabled`, so it can be pressed
  // without a quality too.
  return (
    <>
      <View style={styles.modes}>
        {modes.map(({ id, title, label }) => (
          <Pressable
            key={id}
            accessibilityRole="button"
            accessibilityLabel={label}
            {...pressedProps(id === mode)}
            disabled={!capture.isSwitchable}
            onPress={() => story.setMode(id)}
            style={styles.mode}
          >
            <SectionText style={[styles.modeText, id === mode ? styles.chosen : styles.dimmed]}>{title}</SectionText>
          </Pressable>
        ))}
      </View>
      <Shutter capture={capture} disabled={!hasQuality} />
    </>
  );
}

type PreviewControlsProps = {
  story: StoryCapture;
  /**
   * Undefined shows as an ellipsis. A 0 is shown as a number, since only a missing value is
   * replaced.
   */
  recipients: number | undefined;
  hasQuality: boolean;
  /**
   * Called when the caption gets the focus; the screen passes `page.reveal`.
   */
  onFocus: () => void;
};

function PreviewControls({ story, recipients, hasQuality, onFocus }: PreviewControlsProps) {
  const { capture, isFull, isHd, caption } = story;
  const { isBusy, isCallBusy } = capture;
  // Locks everything that would change the story, which is retaking, the caption and HD, while it
  // is being worked on or a call is on.
  const isOff = isBusy || isCallBusy;
  // Stricter than `isOff`: a full list or a missing quality stops the sending, but the caption and
  // HD can still be changed and the story retaken.
  const canSend = !isOff && !isFull && hasQuality;
  // Used by the button and by the done key of the keyboard. The keyboard is dismissed first, as
  // the button can be pressed while the caption still has the focus. The promise of `send` is not
  // waited for.
  const send = () => {
    keyboard.dismiss();
    void story.send();
  };
  // The label of the HD switch names a photo or a video after the kind of the taken file; the
  // visible text is HD for both. The caption takes the width that the two buttons leave.
  return (
    <>
      <View style={styles.row}>
        <RoundButtonText sign="↻" label={t('Переснять')} disabled={isOff} onPress={capture.reset} />
        <SectionTextInput
          accessibilityLabel={t('Подпись к фото или видео')}
          placeholder={t('Добавить подпись…')}
          placeholderTextColor="#ffffffb3"
          value={caption}
          editable={!isOff}
          returnKeyType="done"
          onChangeText={story.setCaption}
          onFocus={onFocus}
          onSubmitEditing={send}
          style={styles.caption}
        />
        <StoryActionPulse active={canSend}>
          <TextButton label={t('Ок!')} isGreen disabled={!canSend} onPress={send} />
        </StoryActionPulse>
      </View>
      <View style={styles.row}>
        <SectionText style={[styles.small, styles.recipients]}>
          {`${t('Все контакты, кроме заблокированных')} · ${recipients ?? '…'}`}
        </SectionText>
        <Pressable
          {...choiceProps('switch', isHd)}
          accessibilityLabel={t(
            capture.camera.file?.kind === 'image' ? 'Отправить фото без сжатия' : 'Отправить видео без сжатия',
          )}
          disabled={isOff}
          onPress={story.toggleHd}
          style={styles.hd}
        >
          <SectionText style={[styles.heading, isHd && { color: GREEN }]}>HD</SectionText>
        </Pressable>
      </View>
    </>
  );
}

type TextButtonProps = {
  label: string;
  isGreen?: boolean;
  /** Full colour also while it is disabled. */
  isBright?: boolean;
  /**
   * Blocks the press, and fades the pill unless `isBright` is set. The top button uses that after
   * publishing: it can't be pressed, but stays fully green.
   */
  disabled?: boolean;
  onPress: () => void;
};

/**
 * Long translations have to fit into a pill of limited width: the text may take two lines and then
 * shrink to 0.7 of its size, from 13 to about 9 before scaling. The visible label is also what a
 * screen reader reads, as no other is set.
 */
function TextButton({ label, isGreen = false, isBright = false, disabled = false, onPress }: TextButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={[styles.pill, isGreen && { backgroundColor: GREEN }, disabled && !isBright && styles.faded]}
    >
      <SectionText
        numberOfLines={2}
        adjustsFontSizeToFit
        minimumFontScale={0.7}
        style={[styles.pillText, isGreen && styles.onGreen]}
      >
        {label}
      </SectionText>
    </Pressable>
  );
}

/**
 * `sign` is only a drawn character, so `label` is needed to tell a screen reader what the button
 * does.
 */
type RoundButtonTextProps = { sign: string; label: string; disabled: boolean; onPress: () => void };

function RoundButtonText({ sign, label, disabled, onPress }: RoundButtonTextProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={[styles.again, disabled && styles.faded]}
    >
      <SectionText style={styles.sign}>{sign}</SectionText>
    </Pressable>
  );
}

/**
 * The layers over the picture are `box-none`: touches between the controls reach the picture
 * below, where a photo can be zoomed and a video tapped. Both sides of the top row have the same
 * flex, which keeps the title in the middle whatever the buttons measure. `corner` is as wide as a
 * `RoundButton`, so the close button does not move when the preview has no button for turning the
 * camera. `top` has a higher `zIndex`, so what hangs down from it is drawn over `bottom`.
 */
const styles = StyleSheet.create({
  page: { flex: 1, minHeight: 0, backgroundColor: '#000000' },
  controls: {
    ...StyleSheet.absoluteFill,
    justifyContent: 'space-between',
    paddingHorizontal: uiSize(12),
    pointerEvents: 'box-none',
  },
  top: { gap: uiSize(10), alignItems: 'center', zIndex: 1, pointerEvents: 'box-none' },
  bottom: { gap: uiSize(12), alignItems: 'center', pointerEvents: 'box-none' },
  row: { width: '100%', flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', gap: uiSize(8) },
  side: { flex: 1, alignItems: 'flex-start' },
  end: { alignItems: 'flex-end' },
  corner: { width: uiSize(48) },
  title: { minHeight: uiSize(44), alignItems: 'center', justifyContent: 'center' },
  heading: { fontSize: uiSize(16), fontWeight: '700', color: '#ffffff' },
  small: { fontSize: uiSize(12), color: '#ffffff' },
  recipients: { flex: 1 },
  notice: {
    alignItems: 'center',
    gap: uiSize(6),
    padding: uiSize(10),
    borderRadius: uiSize(12),
    overflow: 'hidden',
    fontSize: uiSize(13),
    textAlign: 'center',
    color: '#ffffff',
    backgroundColor: '#000000a6',
  },
  pill: {
    minHeight: uiSize(40),
    maxWidth: uiSize(130),
    justifyContent: 'center',
    paddingHorizontal: uiSize(14),
    borderRadius: uiSize(20),
    backgroundColor: '#00000073',
  },
  pillText: { fontSize: uiSize(13), fontWeight: '600', textAlign: 'center', color: '#ffffff' },
  onGreen: { color: '#0d2b24' },
  faded: { opacity: 0.5 },
  modes: { flexDirection: 'row', borderRadius: uiSize(20), backgroundColor: '#00000059' },
  mode: { minHeight: uiSize(44), justifyContent: 'center', paddingHorizontal: uiSize(18) },
  modeText: { fontSize: uiSize(15), color: '#ffffff' },
  chosen: { fontWeight: '700', textDecorationLine: 'underline' },
  dimmed: { opacity: 0.7 },
  caption: {
    flex: 1,
    minHeight: uiSize(44),
    paddingHorizontal: uiSize(14),
    borderRadius: uiSize(22),
    fontSize: uiSize(15),
    color: '#ffffff',
    backgroundColor: '#00000073',
  },
  hd: { minWidth: uiSize(44), minHeight: uiSize(44), alignItems: 'center', justifyContent: 'center' },
  again: {
    width: uiSize(44),
    height: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(22),
    backgroundColor: '#00000073',
  },
  sign: { fontSize: uiSize(22), color: '#ffffff' },
});
