/*
 * Offers the actions under a question: deciding about it, and writing a comment. MainStep picks a
 * single button from the user's role and earlier agreement, OpenComposer is a button that asks the
 * control to start writing, and Composer edits and sends the draft. None of them keeps state: the
 * draft, the selection and the rights come from the ThreadControl, and `disabled` from the parent
 * switches off whatever is on show.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { PhotoPointButton } from '../look/button';
import { PhotoPointAction, PhotoPointPanel } from '../look/controls';
import { PhotoPointIcon } from '../look/icon';
import { PhotoPointQuestionHeading } from '../photo/question-heading';
import type { ThreadControl } from './use-thread';

/** What the user can do about the question that they look at: the author ends it all, others agree. */
export function MainStep({ control, disabled }: { control: ThreadControl; disabled: boolean }) {
  const { isAuthor, hasAgreed, hasChoice, question, number, may, ask, withdraw } = control;
  // Checked before the role, so whoever has agreed sees only the way back. may.withdraw accepts
  // just the question they agreed to: with an agreement on point 2, looking at point 3 leaves the
  // button disabled. Withdrawing runs directly, while finishing and agreeing go through `ask`
  // first.
  if (hasAgreed) {
    return (
      <PhotoPointAction
        id="photo-point-agree"
        label={t('Снять согласие')}
        disabled={disabled || !question || !may.withdraw(question)}
        run={() => void withdraw()}
      />
    );
  }
  // Includes the test for a question, so may.finish and may.agree below are reached only when
  // there is one to pass.
  const isOff = disabled || !hasChoice || !question;
  // The split mirrors the rights: `finish` is granted only to the card's author and `agree` only
  // to others, so showing the other button would leave it permanently disabled.
  return isAuthor ? (
    <PhotoPointAction
      id="photo-point-finish"
      label={`✓ ${t('Выбрать и завершить обсуждение')}`}
      disabled={isOff || !may.finish(question)}
      run={() => ask('finish')}
    />
  ) : (
    <PhotoPointAction
      id="photo-point-agree"
      label={t('Поддержать №{0}', [number])}
      icon="thumb"
      outline
      disabled={isOff || !may.agree(question)}
      run={() => ask('agree')}
    />
  );
}

/** Looks like the field that it opens. */
export function OpenComposer({ control, disabled }: { control: ThreadControl; disabled: boolean }) {
  // No text can be typed here. A press calls startWriting, and Composer takes the focus by itself
  // when isWriting is set as it mounts.
  const { paper, line, muted, accent } = usePhotoPointLook();
  return (
    <PhotoPointButton
      id="photo-point-open-comment"
      label={t('Написать комментарий…')}
      disabled={disabled}
      onPress={control.startWriting}
      style={[styles.opener, { backgroundColor: paper, borderColor: line }]}
    >
      <PhotoPointIcon name="chat" size={22} color={accent} />
      <SectionText style={[styles.hint, { color: muted }]}>{t('Написать комментарий…')}</SectionText>
    </PhotoPointButton>
  );
}

/** Where people write about a point. */
export function Composer({ control, disabled }: { control: ThreadControl; disabled: boolean }) {
  const { ink, muted, line, paper, primary, onAccent } = usePhotoPointLook();
  // The draft lives in the control and is updated with each change, so it doesn't depend on this
  // field staying mounted. That is also why `send` needs no argument.
  const { text, number, write, send, isWriting } = control;
  // A draft of only spaces or line breaks can't be sent. Trimming is just for this test; the text
  // in the field stays as typed. A blank draft blocks the send button alone, while `disabled` also
  // locks the field.
  const isOff = disabled || text.trim() === '';
  return (
    <PhotoPointPanel id="photo-point-question-composer">
      <PhotoPointQuestionHeading label={t('Комментарий к')} number={number} />
      <View style={styles.composer}>
        <SectionTextInput
          testID="photo-point-text"
          accessibilityLabel={t('Комментарий…')}
          placeholder={t('Комментарий…')}
          placeholderTextColor={muted}
          autoFocus={isWriting}
          multiline
          maxLength={3900}
          editable={!disabled}
          value={text}
          onChangeText={write}
          style={[styles.input, { color: ink, borderColor: line, backgroundColor: paper }]}
        />
        <PhotoPointButton
          id="photo-point-send"
          label={t('Отправить')}
          disabled={isOff}
          onPress={() => void send()}
          style={[styles.send, { backgroundColor: primary }]}
        >
          <PhotoPointIcon name="send" color={onAccent} />
        </PhotoPointButton>
      </View>
    </PhotoPointPanel>
  );
}

/**
 * The field grows from 56 to 170 with its text; flex-end keeps the send button at the bottom edge
 * meanwhile. textAlignVertical is for Android, where a multiline field would otherwise centre its
 * text.
 */
const styles = StyleSheet.create({
  opener: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    minHeight: uiSize(48),
    paddingHorizontal: uiSize(14),
    borderWidth: 1,
    borderRadius: uiSize(24),
  },
  hint: { flex: 1, fontSize: uiSize(16) },
  composer: { flexDirection: 'row', alignItems: 'flex-end', gap: uiSize(8) },
  input: {
    flex: 1,
    minHeight: uiSize(56),
    maxHeight: uiSize(170),
    padding: uiSize(12),
    borderWidth: 1,
    borderRadius: uiSize(12),
    fontSize: uiSize(17),
    textAlignVertical: 'top',
  },
  send: {
    width: uiSize(48),
    height: uiSize(48),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(24),
  },
});
