/*
 * Shows the form for a question or an answer at one moment of a voice message. It keeps no state:
 * the draft, the choice between text and voice, the recorder and the outcome of sending all come
 * from `composer`, and each press or keystroke goes back to it or to the caller. Whether `moment`
 * has a question decides between answering and asking.
 */
import type { RefObject } from 'react';
import { type TextInput, View } from 'react-native';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { formatVoiceDiscussionTime } from '@/core/formats/voice-discussion.words';
import { t } from '@/core/i18n/language';
import { EnvelopeVoiceRecorder } from '@/screens/media/recording/envelope-recorder';
import { Chip } from '@/ui/kit/controls/chip';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { Card, looks } from './card';
import type { VoiceDiscussionMoment } from './discussion-index';
import type { useMomentComposer } from './use-moment-composer';

type ComposeCardProps = {
  /** Has what people write in, unless they speak. */
  field: RefObject<TextInput | null>;
  /**
   * With a question the title speaks of answering, and a further chip offers to ask anew. Its time
   * is shown in the title either way: 65000 ms is a minute and five seconds.
   */
  moment: VoiceDiscussionMoment;
  /**
   * The caller runs the hook and passes on what it gives. The type is taken from the hook, so the
   * two cannot drift apart.
   */
  composer: ReturnType<typeof useMomentComposer>;
  /** Asks anew instead of answering. */
  onAsk: () => void;
  /** Somebody who listens begins to write about what they have just heard. */
  onWrite: () => void;
};

/** Where a question is asked or answered, by text or by voice. */
export function ComposeCard({ field, moment, composer, onAsk, onWrite }: ComposeCardProps) {
  // Two different brakes: `isLocked` stops the chips, while the text field gives way only to
  // `isSending`, so a draft may still be edited when the chips are locked. A draft of nothing but
  // spaces cannot be sent. An empty `error` means there is none; otherwise it goes through `t`
  // here, so it must arrive untranslated.
  const { isSpoken, speak, draft, write, recorder, isLocked, isSending, isSaved, error } = composer;
  // A recording still being processed counts too. Otherwise the hints would invite people to
  // record while one is already on its way, and not warn that closing deletes it.
  const hasRecording = recorder.hasRecording || recorder.processing;
  return (
    <Card>
      <SectionText style={looks.title}>
        {`${t(moment.question ? 'Ответить на вопрос' : 'Спросить здесь')} · ${formatVoiceDiscussionTime(moment.atMs)}`}
      </SectionText>
      <View style={looks.row}>
        <Chip isChosen={!isSpoken} disabled={isLocked} onPress={() => speak(false)}>
          {t('Текст')}
        </Chip>
        <Chip isChosen={isSpoken} disabled={isLocked} onPress={() => speak(true)}>
          {t('Голос')}
        </Chip>
        {moment.question && (
          <Chip disabled={isLocked} onPress={onAsk}>
            {t('Спросить здесь')}
          </Chip>
        )}
      </View>
      <SectionText style={looks.hint}>{t('Вопросы и ответы видны всем участникам этого чата.')}</SectionText>
      {isSpoken ? (
        <>
          <SectionText style={looks.hint}>
            {t(
              hasRecording
                ? 'Момент закреплён за этой записью.'
                : 'Запишите вопрос или ответ. Отправка — отдельной стрелкой.',
            )}
          </SectionText>
          <EnvelopeVoiceRecorder recorder={recorder} disabled={false} sendLabel={t('Отправить аудиозапись')} />
          <SectionText style={looks.hint}>
            {t(
              hasRecording
                ? 'При закрытии незавершённая запись будет удалена.'
                : 'Удерживайте микрофон. Уведите палец — запись продолжится. Нажмите ещё раз для паузы.',
            )}
          </SectionText>
        </>
      ) : (
        <>
          <SectionTextInput
            ref={field}
            accessibilityLabel={t('Что хочется уточнить?')}
            placeholder={t('Что хочется уточнить?')}
            placeholderTextColor={colors.muted}
            multiline
            maxLength={MESSAGE_TEXT_LIMIT}
            editable={!isSending}
            value={draft}
            onFocus={onWrite}
            onChangeText={write}
            style={own.field}
          />
          <Chip isMain disabled={isLocked || !draft.trim()} onPress={composer.send}>
            {t('Отправить')}
          </Chip>
        </>
      )}
      {error !== '' && (
        <TransientNotice stays accessibilityRole="alert" style={looks.failure}>
          {t(error)}
        </TransientNotice>
      )}
      {isSaved && (
        <TransientNotice style={looks.notice}>
          {t('Сохранено в чате. Доставка продолжится автоматически.')}
        </TransientNotice>
      )}
    </Card>
  );
}

/**
 * The field grows with its text between these two heights and scrolls beyond them.
 * `textAlignVertical` matters on Android, which would centre the text of a tall field.
 */
const own = themedStyles(() => ({
  field: {
    minHeight: uiSize(88),
    maxHeight: uiSize(180),
    padding: uiSize(12),
    borderWidth: 1,
    borderRadius: uiSize(14),
    borderColor: colors.line,
    fontSize: uiSize(16),
    color: colors.ink,
    textAlignVertical: 'top',
  },
}));
