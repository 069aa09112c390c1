/*
 * Draws one voice recording: title, play button, waveform, speed button, a line with the time, and
 * what went wrong. It keeps no playback state of its own: a snapshot comes in through the props,
 * presses and seeks go out through callbacks, and the effect shows when the next snapshot arrives.
 * Errors come in two kinds. One that `isGoneForGood` accepts is plain muted text, while any other
 * is an alert with a retry button below it.
 */
import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { PlainPress } from '@/ui/kit/light/plain-press';
import { PlainView } from '@/ui/kit/light/plain-view';
import { WhenStill } from '@/ui/kit/light/when-still';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { voiceTime } from '../recording/voice-time';
import { isGoneForGood } from '../resource/media-resource';
import { useInnerPress } from './inner-press';
import type { VoicePlaybackSnapshot } from './voice-actor';
import { WaveformSlider } from './waveform-slider';

/** The colours of texts on a ground that doesn't follow the theme. */
export type VoiceInk = { readonly ink: string; readonly muted: string };

type VoiceBodyProps = {
  /** As wide as its place, and not as a message. */
  fullWidth?: boolean;
  /**
   * Reaches the title, the time and a lasting error. The buttons, the alert and the retry text
   * keep the colours of the theme.
   */
  tones?: VoiceInk | undefined;
  /**
   * The body takes `position` from the rest of this object, because it is cut to the duration
   * before it is shown.
   */
  playback: VoicePlaybackSnapshot;
  /** The recording isn't here, or nothing may be heard now. */
  disabled: boolean;
  /** In Russian. */
  error: string;
  /** Below the title, while the recording is being fetched. */
  loading?: ReactNode;
  /** At the end of the last line. */
  footer?: ReactNode;
  /**
   * Serves for pausing too: the body doesn't say which is meant, so the receiver decides by its
   * own state.
   */
  onPlay: () => void;
  /**
   * Takes seconds from the beginning of the recording, not a share of its length.
   */
  onSeek: (seconds: number) => void;
  onSpeed: () => void;
  onRetry: () => void;
};

/** A voice recording as people see and hear it. */
export function AndroidVoiceMessageBody({
  fullWidth = false,
  tones = colors,
  playback: { playing, pending, duration, rate, waveform, ...playback },
  disabled,
  error,
  loading,
  footer,
  onPlay,
  onSeek,
  onSpeed,
  onRetry,
}: VoiceBodyProps) {
  const play = useInnerPress(onPlay);
  const speed = useInnerPress(onSpeed);
  const retry = useInnerPress(onRetry);
  // A recording that is still being prepared shows the pause icon already, since another press
  // then calls the playing off. That is why `pending` dims the button and marks it busy but
  // doesn't disable it.
  const isRunning = playing || pending;
  // A player may report a place slightly past the stated length. With 10.3 of 10 seconds, the bars
  // and the time both stay at 10.
  const position = Math.min(playback.position, duration);
  // Stands alone while the place is 0 and nothing plays. Afterwards the place and a slash go
  // before it, also for a paused recording.
  const total = voiceTime(duration);
  return (
    <PlainView style={!fullWidth && styles.body}>
      <SectionText style={[styles.title, { color: tones.ink }]}>{t('Голосовое сообщение')}</SectionText>
      {loading}
      <PlainView style={styles.controls}>
        <WhenStill>
          <IconButton
            {...play}
            icon={isRunning ? 'pause' : 'play'}
            size={22}
            color="#ffffff"
            label={t(isRunning ? 'Пауза' : 'Воспроизвести')}
            disabled={disabled}
            aria-busy={pending}
            style={[styles.play, { backgroundColor: colors.blue }, (disabled || pending) && styles.off]}
          />
          <WaveformSlider
            waveform={waveform}
            position={position}
            duration={duration}
            disabled={disabled}
            onSeek={onSeek}
          />
          <PlainPress
            {...speed}
            accessibilityRole="button"
            accessibilityLabel={t('Скорость воспроизведения')}
            accessibilityValue={{ text: `${rate}×` }}
            disabled={disabled}
            style={[styles.speed, disabled && styles.off]}
          >
            <SectionText style={[styles.rate, { color: colors.blue }]}>{rate}×</SectionText>
          </PlainPress>
        </WhenStill>
      </PlainView>
      <PlainView style={styles.last}>
        <SectionText style={[styles.time, { color: tones.muted }]}>
          {position > 0 || playing ? `${voiceTime(position)} / ${total}` : total}
        </SectionText>
        {footer}
      </PlainView>
      {isGoneForGood(error) && <SectionText style={[styles.error, { color: tones.muted }]}>{t(error)}</SectionText>}
      {error !== '' && !isGoneForGood(error) && (
        <>
          <TransientNotice accessibilityRole="alert" style={[styles.error, { color: colors.red }]}>
            {t(error)}
          </TransientNotice>
          <PlainPress {...retry} accessibilityRole="button">
            <SectionText style={[styles.error, styles.retry, { color: colors.blue }]}>{t('Повторить')}</SectionText>
          </PlainPress>
        </>
      )}
    </PlainView>
  );
}

/**
 * The sizes depend on each other. Before scaling, the last line is indented by 52, the 44 of the
 * play button and the gap of 8, so the time begins under the waveform. The speed button is 44 wide
 * to the finger, but its margins of -7 on both sides leave it 30 in the row.
 */
const styles = StyleSheet.create({
  body: { width: chatUiSize(220), maxWidth: '100%' },
  title: { fontSize: chatUiSize(14), lineHeight: chatUiSize(18) },
  controls: { flexDirection: 'row', alignItems: 'center', gap: chatUiSize(8), minHeight: chatUiSize(44) },
  play: { width: chatUiSize(44), height: chatUiSize(44), borderRadius: chatUiSize(22) },
  // It reaches into the room around it.
  speed: {
    width: chatUiSize(44),
    height: chatUiSize(44),
    marginHorizontal: chatUiSize(-7),
    alignItems: 'center',
    justifyContent: 'center',
  },
  rate: { fontSize: chatUiSize(13), fontVariant: ['tabular-nums'] },
  off: { opacity: 0.4 },
  last: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    gap: chatUiSize(8),
    paddingLeft: chatUiSize(52),
  },
  time: { fontSize: chatUiSize(12), fontVariant: ['tabular-nums'] },
  error: { fontSize: chatUiSize(12), lineHeight: chatUiSize(16) },
  retry: { paddingVertical: chatUiSize(6), fontWeight: '600' },
});
