/*
 * Two text fields for a group's title and description, with label, placeholder and length limit
 * fixed here, while the value and its changes belong to the caller.
 */
import type { ComponentProps } from 'react';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

type ProfileInputProps = Pick<
  ComponentProps<typeof SectionTextInput>,
  'autoFocus' | 'editable' | 'value' | 'onChangeText' | 'style'
>;

/** What a group is called. */
export function GroupTitleInput({ style, ...rest }: ProfileInputProps) {
  // The caller's props are spread first so that the fixed ones win; the style comes last in its
  // list and can override the common look.
  return (
    <SectionTextInput
      {...rest}
      accessibilityLabel={t('Название чата')}
      placeholder={t('Название чата')}
      placeholderTextColor={colors.muted}
      maxLength={80}
      style={[g.input, style]}
    />
  );
}

/** What a group is about. */
export function GroupDescriptionInput({ style, ...rest }: ProfileInputProps) {
  // Built like the title, but with several lines and room for 500 characters instead of 80.
  return (
    <SectionTextInput
      {...rest}
      multiline
      accessibilityLabel={t('Описание чата')}
      placeholder={t('Описание — необязательно')}
      placeholderTextColor={colors.muted}
      maxLength={500}
      style={[g.input, style]}
    />
  );
}
