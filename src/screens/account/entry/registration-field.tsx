import type { ComponentProps, ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { registrationAppearance } from '@/ui/kit/pages/registration-appearance';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { FieldIssue } from '../look/notices';
import type { FormText } from './form-rules';
import type { AccountEntry } from './use-account-entry';

type RegistrationFieldProps = Omit<ComponentProps<typeof SectionTextInput>, 'value' | 'onChangeText' | 'children'> & {
  entry: AccountEntry;
  field: FormText;
  label: string;
  /** A button in the field's right end, and what it has to say below. */
  children?: ReactNode;
};

/** A field of the registration form with what is wrong in it. */
export function RegistrationField({ entry, field, label, children, ...rest }: RegistrationFieldProps) {
  const { isLocked } = entry.call;
  return (
    <View style={styles.field}>
      <SectionTextInput
        matchIos
        placeholder={label}
        {...rest}
        accessibilityLabel={label}
        placeholderTextColor={colors.muted}
        autoCorrect={false}
        value={entry.texts[field]}
        onChangeText={text => entry.edit(field, text)}
        editable={!entry.isBusy && !isLocked}
        style={[looks.input, isLocked && looks.lockedInput, !!children && styles.withButton]}
      />
      {children}
      <FieldIssue text={entry.issues[field]} />
    </View>
  );
}

/** Shows and hides what was typed, in both password fields. */
export function PasswordEye({ entry }: { entry: AccountEntry }) {
  const { isPasswordShown } = entry;
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t(isPasswordShown ? 'Скрыть пароль' : 'Показать пароль')}
      onPress={entry.togglePassword}
      style={styles.eye}
    >
      <Icon name="eye" size={20} color={isPasswordShown ? colors.blue : colors.muted} />
    </Pressable>
  );
}

const looks = themedStyles(() => {
  const { input, lockedInput } = registrationAppearance(uiSize, colors);
  return { input, lockedInput };
});

const styles = StyleSheet.create({
  field: { gap: uiSize(4) },
  withButton: { paddingRight: 46 },
  eye: {
    position: 'absolute',
    right: 0,
    top: 0,
    width: 44,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
  },
});
