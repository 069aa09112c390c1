/*
 * A text field for secrets, masked unless `isShown` is true, with automatic capitals and
 * corrections off because they would alter what was typed.
 */
import type { ComponentProps } from 'react';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

export type SecretFieldProps = Pick<
  ComponentProps<typeof SectionTextInput>,
  'placeholder' | 'value' | 'autoComplete' | 'maxLength' | 'autoFocus' | 'onSubmitEditing' | 'style'
> & { label: string; onChange: (text: string) => void; disabled: boolean; isShown?: boolean };

/** Takes a password or a key, which whoever looks on can't read. */
export function SecretField({ label, onChange, disabled, isShown = false, style, ...rest }: SecretFieldProps) {
  // The caller's props come first so that they can't override the fixed ones; `style` is merged
  // last, so that its padding wins over that of `g.input`.
  return (
    <SectionTextInput
      {...rest}
      accessibilityLabel={label}
      placeholderTextColor={colors.muted}
      onChangeText={onChange}
      editable={!disabled}
      secureTextEntry={!isShown}
      autoCapitalize="none"
      autoCorrect={false}
      style={[g.input, style]}
    />
  );
}
