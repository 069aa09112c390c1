/*
 * Shows a modal over the whole window where the code from a letter is typed and accepted. It holds
 * no state: the code, the error and the busy flag come from the parent, and what the person does
 * goes back through the callbacks.
 */
import { ScrollView, StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { AccountKeyboardViewport } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { WholeWindow } from '@/ui/kit/windows/whole-window';
import { CodeField, isWholeCode } from '../look/code-field';
import { FieldIssue } from '../look/notices';

type RegistrationEmailCodeProps = {
  visible: boolean;
  /**
   * Only displayed, so that the person sees which mailbox to open.
   */
  email: string;
  code: string;
  error: string;
  /**
   * While true, the field and both buttons are disabled, and a close request of the system is
   * dropped, because `busy || onClose()` stops before the call.
   */
  busy: boolean;
  onChange: (code: string) => void;
  /**
   * Called by the field's submit and by the button, which is enabled only for a code that passes
   * `isWholeCode`.
   */
  onAccept: () => void;
  onClose: () => void;
};

/** The code of the letter on a page of its own. The registration form has its field for the code in its middle. */
export function RegistrationEmailCode(props: RegistrationEmailCodeProps) {
  const { visible, email, code, error, busy, onChange, onAccept, onClose } = props;
  return (
    <SequencedModal visible={visible} animationType="slide" onRequestClose={() => busy || onClose()}>
      <WholeWindow>
        <AccountKeyboardViewport>
          <ScrollView contentContainerStyle={[g.page, styles.page]} keyboardShouldPersistTaps="handled">
            <SectionText accessibilityRole="header" style={g.title}>
              {t('Код из письма')}
            </SectionText>
            <SectionText style={g.body}>{email}</SectionText>
            <SectionText style={g.small}>
              {t('Код отправлен на e-mail. Он действует 10 минут. Проверьте также папку «Спам».')}
            </SectionText>
            <CodeField code={code} onChange={onChange} onSubmit={onAccept} disabled={busy} autoFocus />
            <FieldIssue text={error} />
            <Button disabled={busy || !isWholeCode(code)} onPress={onAccept}>
              {t(busy ? 'Подождите…' : 'Принять код')}
            </Button>
            <Button secondary disabled={busy} onPress={onClose}>
              {t('Назад')}
            </Button>
          </ScrollView>
        </AccountKeyboardViewport>
      </WholeWindow>
    </SequencedModal>
  );
}

/**
 * Content shorter than the window still fills it; longer content grows on and scrolls.
 */
const styles = StyleSheet.create({ page: { flexGrow: 1 } });
