/*
 * Lays out a row that records a voice message by holding a button, and leaves all the state to the
 * `recorder` it is given. Before there is a recording the field shows a hint; afterwards it shows
 * the indicator, with a cancel button before it. Lifting the finger pauses, and a paused recording
 * can be sent, dropped or continued.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { useExcludeSwipeReply } from '@/ui/kit/windows/swipe-back';
import { colors } from '@/ui/theme/themed-styles';
import { ComposerActionButton } from './composer-button';
import { VoiceRecordingCancel, VoiceRecordingSend } from './recording-buttons';
import { RecordingIndicator } from './recording-indicator';
import type { VoiceRecordingControls } from './use-voice-recording';

type EnvelopeVoiceRecorderProps = {
  /** Pauses on release. */
  recorder: VoiceRecordingControls;
  /**
   * Blocks recording and sending; a recording that exists can still be cancelled.
   */
  disabled: boolean;
  /** What becomes of the recording, translated. */
  sendLabel?: string;
};

/** Records a voice message outside of a composer, for a letter or an answer. */
export function EnvelopeVoiceRecorder({ recorder, disabled, sendLabel }: EnvelopeVoiceRecorderProps) {
  const { hasRecording, paused, processing, atLimit } = recorder;
  // Seen only while `hasRecording` is false, as the indicator takes its place otherwise.
  const hint = processing ? 'Сохраняем…' : 'Удерживайте для записи. Отпустите, чтобы поставить на паузу.';
  // The round button's `onStop` is the recorder's `pause`, so lifting the finger finishes nothing;
  // `stop` is what hands the recording over. At the limit that button is disabled, but a paused
  // recording keeps its send button.
  return (
    <View style={styles.row} onTouchStart={useExcludeSwipeReply()}>
      {hasRecording && <VoiceRecordingCancel onPress={recorder.cancel} />}
      <View style={[styles.field, { backgroundColor: colors.composer, borderColor: colors.composerBorder }]}>
        {hasRecording ? (
          <RecordingIndicator elapsedMs={recorder.elapsedMs} recording={recorder.visual} paused={paused} />
        ) : (
          <SectionText style={[styles.hint, { color: colors.composerMuted }]}>{t(hint)}</SectionText>
        )}
      </View>
      {paused && (
        <VoiceRecordingSend label={sendLabel ?? t('Добавить в конверт')} disabled={disabled} onPress={recorder.stop} />
      )}
      <ComposerActionButton
        hasText={false}
        starting={recorder.starting}
        listening={recorder.listening}
        paused={paused}
        processing={false}
        disabled={disabled || processing || atLimit}
        onStart={recorder.start}
        onStop={recorder.pause}
        onCancel={recorder.cancel}
        onSend={recorder.stop}
      />
    </View>
  );
}

/**
 * `flex: 1` gives the field the width that the buttons leave, so it narrows as they appear.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: chatUiSize(6) },
  field: {
    flex: 1,
    minHeight: chatUiSize(46),
    justifyContent: 'center',
    paddingHorizontal: chatUiSize(14),
    paddingVertical: chatUiSize(4),
    borderWidth: 1,
    borderRadius: chatUiSize(24),
  },
  hint: { fontSize: chatUiSize(14) },
});
