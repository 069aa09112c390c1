/*
 * Offers a bare text field and two dressed versions of it, one in a thin frame and one for
 * searching. Both wrap RolesField, which sets the ink, the type size and the label, and add only
 * what surrounds the text. The value stays with the caller.
 */
import type { ComponentProps } from 'react';
import { StyleSheet, View } from 'react-native';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { RolesGlyph } from './glyph';
import { RolesSurface } from './pictures';
import { useRolesLook } from './roles-look';

type FieldProps = Pick<
  ComponentProps<typeof SectionTextInput>,
  'value' | 'onChangeText' | 'maxLength' | 'editable' | 'returnKeyType' | 'autoCapitalize' | 'style'
> & { label: string; id?: string | undefined };

/** A text field without any ground of its own. */
export function RolesField({ label, id, style, ...rest }: FieldProps) {
  // The label serves twice: as the placeholder, which vanishes with the first letter, and as the
  // name that screen readers keep. The style of the caller comes last, so it wins over the one set
  // here.
  const { ink, muted, px } = useRolesLook();
  return (
    <SectionTextInput
      {...rest}
      matchIos
      testID={id}
      accessibilityLabel={label}
      placeholder={label}
      placeholderTextColor={muted}
      style={[styles.field, { color: ink, fontSize: px(17), paddingVertical: px(8) }, style]}
    />
  );
}

/**
 * `style` is left out of the props because this sets its own, which would replace one passed in.
 */
export function RolesInput(props: Omit<FieldProps, 'style'>) {
  const { line, px } = useRolesLook();
  // The height doesn't fall below 40: where px(46) comes to 38, the field still gets 40.
  const frame = { borderColor: line, borderRadius: px(9), paddingHorizontal: px(12), minHeight: Math.max(40, px(46)) };
  return <RolesField {...props} style={[styles.input, frame]} />;
}

export function RolesSearch({ label, value, onChangeText }: Pick<FieldProps, 'label' | 'value' | 'onChangeText'>) {
  const { search, px } = useRolesLook();
  // Here the least height is 44, whatever the look asks for.
  const size = { minHeight: Math.max(44, px(search)), paddingHorizontal: px(15), gap: px(10) };
  return (
    <View style={[styles.search, size]}>
      <RolesSurface kind="search" />
      <RolesGlyph kind="search" />
      <RolesField
        label={label}
        value={value}
        onChangeText={onChangeText}
        returnKeyType="search"
        autoCapitalize="none"
        style={styles.searched}
      />
    </View>
  );
}

/**
 * `minWidth: 0` lets the search field become narrower than a browser's own width for an input;
 * else it could push out of the row.
 */
const styles = StyleSheet.create({
  // Else a browser draws the surface over it.
  field: { position: 'relative' },
  input: { borderWidth: StyleSheet.hairlineWidth, backgroundColor: '#fff8e83b' },
  search: { flexDirection: 'row', alignItems: 'center' },
  searched: { flex: 1, minWidth: 0 },
});
