import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from './appearance';

type TopicFieldProps = {
  id: string;
  placeholder: string;
  value: string;
  editable: boolean;
  onChange: (topic: string) => void;
};

/** Where people say what a photo is about. */
export function TopicField({ id, placeholder, value, editable, onChange }: TopicFieldProps) {
  const { ink, muted, line, paper } = usePhotoPointLook();
  return (
    <SectionTextInput
      testID={id}
      accessibilityLabel={t('Тема обсуждения')}
      placeholder={placeholder}
      placeholderTextColor={muted}
      maxLength={80}
      editable={editable}
      value={value}
      // A phone leaves the line breaks of what is pasted, and a topic can't have any.
      onChangeText={text => onChange(text.replace(/[\r\n]+/g, ' '))}
      style={[styles.field, { color: ink, borderColor: line, backgroundColor: paper }]}
    />
  );
}

const styles = StyleSheet.create({
  field: {
    minHeight: uiSize(48),
    paddingHorizontal: uiSize(12),
    borderWidth: 1,
    borderRadius: uiSize(10),
    fontSize: uiSize(17),
  },
});
