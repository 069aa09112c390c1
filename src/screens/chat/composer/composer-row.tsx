/*
 * Lays out the line in which a message is typed or recorded. The text comes straight from the
 * draft session and the recording from `voice`; together with `canMessage` they decide which
 * buttons stand in the row and which can be pressed. While there is a recording, its cancel button
 * and indicator replace the attach button, the field and the emoji button. Edits and presses go
 * out through the callbacks, and no state of its own is kept here.
 */
import type { RefObject } from 'react';
import { StyleSheet, View } from 'react-native';
import { usePart } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import { ComposerActionButton } from '@/screens/media/recording/composer-button';
import { ReelButton, VoiceRecordingCancel, VoiceRecordingSend } from '@/screens/media/recording/recording-buttons';
import { RecordingIndicator } from '@/screens/media/recording/recording-indicator';
import type { VoiceRecordingControls } from '@/screens/media/recording/use-voice-recording';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { ComposerDraftSession } from './composer-draft';
import { GrowingMessageInput, type GrowingMessageInputHandle } from './growing-input';
import { keptFocus } from './kept-focus';

type ComposerRowProps = {
  /**
   * Its `current` is null while a recording stands in place of the field, so calls on it need
   * `?.`.
   */
  input: RefObject<GrowingMessageInputHandle | null>;
  draft: ComposerDraftSession;
  placeholder: string;
  /**
   * Writing at all is allowed; `processing` of a recording is weighed separately below.
   */
  canMessage: boolean;
  isEmojiOpen: boolean;
  isAttaching: boolean;
  voice: VoiceRecordingControls;
  onChangeText: (text: string) => void;
  onTooLong: () => void;
  onFocus: () => void;
  onEmoji: () => void;
  explainsActions: boolean;
  onAttach: () => void;
  /** Records a round video. */
  onReel: (() => void) | undefined;
  onSend: () => void;
  /**
   * Kept apart from `voice.start`, so that the parent can close the emoji panel first.
   */
  onRecord: () => void;
};

/** Where a message is written or spoken. */
export function ComposerRow({
  input,
  draft,
  placeholder,
  canMessage,
  isEmojiOpen,
  isAttaching,
  voice,
  onChangeText,
  onTooLong,
  onFocus,
  onEmoji,
  explainsActions,
  onAttach,
  onReel,
  onSend,
  onRecord,
}: ComposerRowProps) {
  const text = usePart(draft, ({ text }) => text);
  // A call only bars what would start or resume a recording. With an empty field the action button
  // is disabled during a call; with 'Hi' typed it can still send, and while listening it can still
  // pause.
  const isCalling = useCallBusy();
  // `atLimit` disables the action button, but the separate send button of a paused recording asks
  // only for `canMessage`, so a recording that is paused at its limit can still be sent.
  const { hasRecording, starting, listening, paused, processing, atLimit } = voice;
  // While a recording is processed the field, the attach button, the emoji and the round video are
  // all held back.
  const canWrite = canMessage && !processing;
  // The tutorial may point at the “+” only while it can be pressed.
  const attachTarget = useTutorialTarget('together', canWrite && explainsActions);
  // Spaces alone are no text. A draft typed before a recording doesn't count while that lasts:
  // with 'Hi' in the draft the action button serves the recording, and it offers to send 'Hi'
  // again once the recording is gone.
  const hasText = !hasRecording && text.trim() !== '';
  return (
    <View style={styles.row}>
      {hasRecording ? (
        <VoiceRecordingCancel onPress={voice.cancel} />
      ) : (
        <IconButton
          ref={attachTarget}
          icon={isAttaching ? 'close' : 'plus'}
          size={24}
          color={colors.blue}
          label={t('Действия в разговоре')}
          aria-expanded={isAttaching}
          disabled={!canWrite}
          onPress={onAttach}
          style={[looks.attach, !canWrite && styles.faded]}
        />
      )}
      <View {...keptFocus} style={looks.field}>
        {hasRecording ? (
          <View style={styles.recording}>
            <RecordingIndicator elapsedMs={voice.elapsedMs} recording={voice.visual} paused={paused} />
          </View>
        ) : (
          <>
            <GrowingMessageInput
              ref={input}
              value={text}
              editable={canWrite}
              placeholder={placeholder}
              onChangeText={onChangeText}
              onTooLong={onTooLong}
              onFocus={onFocus}
            />
            <IconButton
              icon="smile"
              size={24}
              color={isEmojiOpen ? colors.blue : colors.composerMuted}
              label={t('Смайлики')}
              aria-expanded={isEmojiOpen}
              disabled={!canWrite}
              onPress={onEmoji}
              style={styles.emoji}
            />
          </>
        )}
      </View>
      {onReel && !hasRecording && !hasText && <ReelButton disabled={!canWrite} onPress={onReel} />}
      {paused && <VoiceRecordingSend disabled={!canMessage} onPress={voice.stop} />}
      <View {...keptFocus}>
        <ComposerActionButton
          hasText={hasText}
          starting={starting}
          listening={listening}
          paused={paused}
          processing={processing}
          disabled={!canMessage || atLimit || (!hasText && !listening && isCalling)}
          onStart={onRecord}
          onStop={voice.pause}
          onCancel={voice.cancel}
          onSend={onSend}
          onKeySent={() => input.current?.focus()}
        />
      </View>
    </View>
  );
}

/**
 * These styles hold theme colours, so they are made through `themedStyles`; the plain sizes below
 * don't need it.
 */
const looks = themedStyles(() => ({
  attach: {
    width: chatUiSize(44),
    height: chatUiSize(44),
    marginBottom: chatUiSize(1),
    borderRadius: chatUiSize(22),
    backgroundColor: colors.composer,
  },
  field: {
    flex: 1,
    alignSelf: 'stretch',
    borderWidth: 1,
    borderColor: colors.composerBorder,
    borderRadius: chatUiSize(24),
    backgroundColor: colors.composer,
  },
}));

/**
 * The row aligns its buttons to the bottom, so they stay beside the last line as the field grows.
 * `emoji` lies over the corner of the field, whose text keeps a right padding free for it.
 * `recording` is 46 high, like the lowest field, so the row doesn't jump when one replaces the
 * other.
 */
const styles = StyleSheet.create({
  faded: { opacity: 0.5 },
  row: {
    flexShrink: 1,
    flexDirection: 'row',
    alignItems: 'flex-end',
    gap: chatUiSize(8),
    paddingHorizontal: chatUiSize(8),
  },
  emoji: { position: 'absolute', right: 0, bottom: 0, width: chatUiSize(46), height: chatUiSize(46) },
  recording: { justifyContent: 'center', minHeight: chatUiSize(46), paddingHorizontal: chatUiSize(14) },
});
