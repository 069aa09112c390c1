import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

const CODE_LENGTH = 6;

export const isWholeCode = (code: string) => code.length === CODE_LENGTH;

type CodeFieldProps = {
  code: string;
  onChange: (code: string) => void;
  /** The whole code is there, and the keyboard says that it is. */
  onSubmit: () => void;
  disabled: boolean;
  autoFocus?: boolean;
};

/** Takes the code of a letter, also pasted with blanks and dashes in it. */
export function CodeField({ code, onChange, onSubmit, disabled, autoFocus }: CodeFieldProps) {
  return (
    <SectionTextInput
      accessibilityLabel={t('Код из письма')}
      placeholder={t('Код из письма')}
      placeholderTextColor={colors.muted}
      value={code}
      onChangeText={text => onChange(text.replace(/\D/g, '').slice(0, CODE_LENGTH))}
      onSubmitEditing={() => isWholeCode(code) && onSubmit()}
      editable={!disabled}
      autoFocus={autoFocus}
      keyboardType="number-pad"
      autoComplete="one-time-code"
      style={g.input}
    />
  );
}
