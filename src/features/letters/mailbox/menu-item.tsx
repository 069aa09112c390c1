/*
 * Gives the mailbox menus a common row and a common box, both coloured by the envelope palette. A
 * row keeps no state and only passes its press on; closing the menu is left to the caller.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import type { EnvelopePalette } from '../looks/envelope-look';

type MailboxMenuItemProps = {
  /** Translated. */
  label: string;
  palette: EnvelopePalette;
  onPress: () => void;
  disabled?: boolean;
  /** The one that holds now. */
  selected?: boolean;
  /** Before the label. */
  children?: ReactNode;
  testID?: string;
};

/** A row in the menus of a mailbox. */
export function MailboxMenuItem(props: MailboxMenuItemProps) {
  // `selected` has no default: menus without a current choice leave it undefined, so their rows
  // make no claim about being current or not.
  const { label, palette, onPress, disabled = false, selected, children, testID } = props;
  return (
    <Pressable
      testID={testID}
      role="menuitem"
      accessibilityLabel={label}
      aria-current={selected}
      accessibilityState={{ selected }}
      disabled={disabled}
      onPress={onPress}
      style={[styles.item, selected && { backgroundColor: palette.soft }]}
    >
      {children}
      <SectionText matchIos style={[styles.label, { color: disabled ? palette.muted : palette.ink }]}>
        {label}
      </SectionText>
    </Pressable>
  );
}

/** The box around them. */
export function menuBox({ surface, line }: EnvelopePalette) {
  // Clipping keeps the square fill of a selected row inside the rounded corners. Styles listed
  // after this box override it, as in the draft menu, whose card has a radius of 14 instead of 12.
  return {
    backgroundColor: surface,
    borderColor: line,
    borderWidth: 1,
    borderRadius: 12,
    overflow: 'hidden',
    boxShadow: '0px 6px 18px #00000030',
  } as const;
}

const styles = StyleSheet.create({
  item: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    minHeight: 44,
    paddingHorizontal: 14,
    paddingVertical: 8,
  },
  label: { flexShrink: 1, fontSize: 16, lineHeight: 21 },
});
