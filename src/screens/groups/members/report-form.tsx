/*
 * Takes the user through a complaint in one component: a list of reasons, a description, then a
 * confirmation. Which page is drawn follows from two values, the state and the chosen reason, with
 * the sent page tested first. One submission object lives as long as the form and carries out
 * every attempt, calling the send and assertAvailable that the parent passes in. The parent is
 * told when sending begins and ends and when there is unsent text, so that it can guard its
 * window.
 */
import { useEffect, useState } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, View } from 'react-native';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import {
  MODERATION_REASONS,
  MODERATION_TEXT_LIMIT,
  type ModerationReason,
  type ModerationRequest,
  moderationReasonLabel,
} from '@/net/api/records/moderation';
import { ModerationSubmission } from '@/net/api/records/moderation-submission';
import { Button } from '@/ui/kit/controls/button';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

/**
 * The ids and the target go into the complaint unchanged; the name is only shown.
 */
type ReportUserProps = Pick<ModerationRequest, 'groupId' | 'groupEpoch' | 'target'> & {
  name: string;
  /**
   * Handed to the submission once, when the form is first drawn; a later function in this prop is
   * not picked up.
   */
  randomId: () => string;
  /** Fails when the complaint can no longer be sent. */
  assertAvailable: () => void;
  /**
   * Resolving counts as sent, whatever the value; rejecting brings the form back with an error.
   */
  send: (complaint: ModerationRequest) => Promise<unknown>;
  onBack: () => void;
  onClose: () => void;
  /**
   * True before the first wait of an attempt, and false once it has ended, if the form is still
   * shown.
   */
  onBusy: (isBusy: boolean) => void;
  /** Whether something would be lost with the form. */
  onWritten: (isWritten: boolean) => void;
};

/** What platforms say when there is no network. */
const NETWORK_FAILURES = ['Network request failed', 'Failed to fetch'];
/**
 * Used both when failureText needs a fallback and in place of the raw network messages above.
 */
const NOT_SENT = 'Не удалось отправить обращение. Проверьте связь и повторите попытку.';

/** Asks for a reason, then for a description, and sends both. */
export function ReportUser(props: ReportUserProps) {
  const { groupId, groupEpoch, target, name, randomId, assertAvailable, send, onBack, onClose, onBusy, onWritten } =
    props;
  // Kept in state so that a retry goes through the same object as the attempt before it, whose
  // uncertain flag is read after a failure.
  const [submission] = useState(() => new ModerationSubmission(randomId));
  const [reason, setReason] = useState<ModerationReason>();
  const [text, setText] = useState('');
  // An attempt leads from editing to sending, and from there to sent, back to editing, or to
  // uncertain. From uncertain the only way on is to send again.
  const [state, setState] = useState<'editing' | 'sending' | 'uncertain' | 'sent'>('editing');
  const [error, setError] = useState('');
  const isShown = useShown();
  const isSending = state === 'sending';
  // Spaces alone don't count as written, and neither does text that has been sent.
  const isWritten = text.trim() !== '' && state !== 'sent';
  useEffect(() => {
    onWritten(isWritten);
    // Runs before each new report and on unmounting, so the parent never keeps a true from a form
    // that is gone.
    return () => onWritten(false);
  }, [onWritten, isWritten]);

  // Stands before the reason is tested, because the reason stays set after sending.
  if (state === 'sent') {
    return (
      <>
        <View style={styles.middle}>
          <Icon name="check" size={40} color={colors.successInk} />
        </View>
        <SectionText accessibilityRole="header" accessibilityLiveRegion="polite" style={g.heading}>
          {t('Обращение отправлено')}
        </SectionText>
        <SectionText style={g.small}>
          {t('Служба поддержки рассмотрит ситуацию. Блокировка пользователя возможна только после проверки.')}
        </SectionText>
        <Button compact onPress={onClose}>
          {t('Готово')}
        </Button>
      </>
    );
  }

  // Undefined leads back to the list of reasons. The text is kept, so another reason can be chosen
  // without typing it again; only the old error goes.
  const choose = (next: ModerationReason | undefined) => {
    setReason(next);
    setError('');
  };
  if (!reason) {
    return (
      <>
        <SectionText accessibilityRole="header" style={g.label}>
          {t('Почему вы хотите пожаловаться?')}
        </SectionText>
        {MODERATION_REASONS.map(({ id, label }) => (
          <Pressable
            key={id}
            accessibilityRole="button"
            onPress={() => choose(id)}
            style={({ pressed }) => [styles.reason, pressed && styles.faded]}
          >
            <SectionText style={[styles.label, { color: colors.ink }]}>{t(label)}</SectionText>
            <Icon name="chevron" size={18} color={colors.muted} />
          </Pressable>
        ))}
        <Button compact secondary onPress={onBack}>
          {t('Назад')}
        </Button>
      </>
    );
  }

  const submit = async () => {
    // The same condition disables the button. Trimming is just for this test: the submission gets
    // the text as typed.
    if (isSending || !text.trim()) return;
    setState('sending');
    onBusy(true);
    setError('');
    try {
      // The check is passed along with send, so the submission itself can ask whether the
      // complaint may still go out.
      await submission.submit({ groupId, groupEpoch, target, reason, text }, send, assertAvailable);
      if (isShown.current) setState('sent');
    } catch (failure) {
      // The form may have been closed during the wait; then there is nobody to show the failure
      // to. The finally block still runs after this return.
      if (!isShown.current) return;
      // This text is the message for the user and hides the description of the same name inside
      // the block.
      const text = failureText(failure, NOT_SENT);
      // A message such as "Failed to fetch" can come through as it is, so it is swapped for a
      // sentence people understand. Other texts, such as a refusal from the server, are shown
      // unchanged.
      setError(NETWORK_FAILURES.includes(text) ? NOT_SENT : text);
      // When the outcome is unknown the form stays locked, so what is repeated is the same reason
      // and text. After a failure with a known outcome both can be changed.
      setState(submission.uncertain ? 'uncertain' : 'editing');
    } finally {
      if (isShown.current) onBusy(false);
    }
  };
  // Covers sending and uncertain alike, for the text field and the button that changes the reason.
  // The send button has its own condition, or a retry would be impossible.
  const isLocked = state !== 'editing';
  return (
    <>
      <SectionText accessibilityRole="header" style={g.label}>
        {t(moderationReasonLabel(reason))}
      </SectionText>
      <SectionText style={g.small}>{t('Жалоба на {0}', [name])}</SectionText>
      <SectionTextInput
        multiline
        accessibilityLabel={t('Опишите ситуацию')}
        placeholder={t('Опишите ситуацию')}
        placeholderTextColor={colors.muted}
        maxLength={MODERATION_TEXT_LIMIT}
        readOnly={isLocked}
        value={text}
        onChangeText={setText}
        style={[g.input, styles.input]}
      />
      <SectionText style={[g.small, styles.count]}>{`${text.length} / ${MODERATION_TEXT_LIMIT}`}</SectionText>
      <SectionText style={g.small}>
        {t(
          'Причина, описание и данные участников чата будут переданы только службе поддержки. Переписка и вложения автоматически не отправляются.',
        )}
      </SectionText>
      {state === 'uncertain' && (
        <SectionText accessibilityLiveRegion="polite" style={g.small}>
          {t('Статус отправки неизвестен. Повторите отправку этого обращения.')}
        </SectionText>
      )}
      {error !== '' && (
        <SectionText accessibilityRole="alert" style={g.error}>
          {t(error)}
        </SectionText>
      )}
      {isSending && <ActivityIndicator accessibilityLabel={t('Отправляем обращение…')} color={colors.blue} />}
      <Button compact disabled={isSending || !text.trim()} onPress={() => void submit()}>
        {t(isSending ? 'Отправляем обращение…' : state === 'uncertain' ? 'Повторить отправку' : 'Отправить обращение')}
      </Button>
      <Button compact secondary disabled={isLocked} onPress={() => choose(undefined)}>
        {t('Изменить причину')}
      </Button>
    </>
  );
}

/**
 * The row of a reason never gets lower than 44, even where uiSize(44) gives less.
 */
const styles = StyleSheet.create({
  middle: { alignItems: 'center' },
  reason: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8), minHeight: Math.max(44, uiSize(44)) },
  label: { flex: 1, fontSize: uiSize(15), lineHeight: uiSize(20) },
  faded: { opacity: 0.5 },
  input: { minHeight: uiSize(96), padding: uiSize(12), fontSize: uiSize(15), textAlignVertical: 'top' },
  count: { textAlign: 'right' },
});
