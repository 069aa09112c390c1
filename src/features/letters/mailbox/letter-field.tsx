import type { ComponentProps } from 'react';
import { StyleSheet } from 'react-native';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { useExcludeSwipeReply } from '@/ui/kit/windows/swipe-back';
import type { EnvelopePalette } from '../looks/envelope-look';

type LetterFieldProps = Omit<ComponentProps<typeof SectionTextInput>, 'accessibilityLabel'> & {
  /** Translated. It stands in the empty field, too, unless there is a `placeholder`. */
  label: string;
  palette: EnvelopePalette;
};

/** Where people write in a mailbox. A finger that marks words there doesn't leave the page. */
export function LetterField({ label, palette, style, ...rest }: LetterFieldProps) {
  const exclude = useExcludeSwipeReply();
  return (
    <SectionTextInput
      matchIos
      accessibilityLabel={label}
      placeholder={label}
      placeholderTextColor={palette.muted}
      onTouchStart={exclude}
      {...rest}
      style={[
        styles.field,
        { color: palette.ink, borderColor: palette.line, backgroundColor: palette.surface },
        rest.multiline && styles.words,
        style,
      ]}
    />
  );
}

const styles = StyleSheet.create({
  field: {
    minHeight: 48,
    paddingHorizontal: 12,
    paddingVertical: 10,
    borderWidth: 1,
    borderRadius: 12,
    fontSize: 17,
    lineHeight: 24,
  },
  words: { minHeight: 145, textAlignVertical: 'top' },
});
