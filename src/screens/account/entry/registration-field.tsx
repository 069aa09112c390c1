/*
 * Draws one text field of the registration form and ties it to the shared state by the name in
 * `field`. That name picks the text to show and the issue below it, and goes along with edits and
 * with leaving the field.
 */
import type { ComponentProps, ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { registrationAppearance } from '@/ui/kit/pages/registration-appearance';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { FieldIssue } from '../look/notices';
import { besideEye } from '../look/password-eye';
import type { FormText } from './form-rules';
import type { RegistrationState } from './use-registration-form';

/**
 * The omitted props belong to the form or the label. The rest is spread after `placeholder`, so a
 * caller can replace that, but not what follows the spread, such as `onBlur`, `editable` or
 * `style`.
 */
type RegistrationFieldProps = Omit<ComponentProps<typeof SectionTextInput>, 'value' | 'onChangeText' | 'children'> & {
  form: RegistrationState;
  field: FormText;
  label: string;
  /** A button in the field's right end, and what it has to say below. */
  children?: ReactNode;
};

/** A field of the registration form with what is wrong in it. */
export function RegistrationField({ form, field, label, children, ...rest }: RegistrationFieldProps) {
  const { texts, isBusy } = form.entry;
  // A locked call stops editing in any field drawn by this component, not just the phone, and
  // changes its look; `isBusy` only stops the editing.
  const { isLocked } = form.call;
  return (
    <View style={styles.field}>
      <SectionTextInput
        matchIos
        placeholder={label}
        {...rest}
        accessibilityLabel={label}
        placeholderTextColor={colors.muted}
        autoCorrect={false}
        value={texts[field]}
        onChangeText={text => form.edit(field, text)}
        onBlur={() => form.leaveField(field)}
        editable={!isBusy && !isLocked}
        style={[looks.input, isLocked && looks.lockedInput, !!children && besideEye]}
      />
      {children}
      <FieldIssue text={form.issues[field]} />
    </View>
  );
}

const looks = themedStyles(() => {
  const { input, lockedInput } = registrationAppearance(uiSize, colors);
  return { input, lockedInput };
});

const styles = StyleSheet.create({
  field: { gap: uiSize(4) },
});
