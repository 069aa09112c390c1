/*
 * Draws the parts of a list in which people are chosen: a row with picture, name and check mark, a
 * scrolling frame of limited height, and a search field. None of them holds state: the caller
 * passes in who is chosen and what the query is, and hears of presses and typing through
 * callbacks. Narrowing the list down to the query is the caller's work too.
 */
import type { ReactNode } from 'react';
import { Pressable, ScrollView, StyleSheet } from 'react-native';
import { pressedProps } from '@/ui/kit/controls/choice-props';
import { Icon } from '@/ui/kit/icons/icon';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type PersonRowProps = {
  /** What choosing them means, read out. */
  label: string;
  name: string;
  photo?: string | undefined;
  isChosen: boolean;
  disabled: boolean;
  onPress: () => void;
};

/** One of those to whom, or of whom, something can be sent. */
export function PersonRow({ label, name, photo, isChosen, disabled, onPress }: PersonRowProps) {
  // The spread stands before `disabled` and `onPress`, so these two win over anything of the same
  // name in it.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      {...pressedProps(isChosen)}
      disabled={disabled}
      onPress={onPress}
      style={[styles.row, isChosen && { backgroundColor: colors.blueLight }]}
    >
      <Avatar name={name} photo={photo} size={35} />
      <SectionText numberOfLines={1} style={[styles.name, { color: colors.ink }]}>
        {name}
      </SectionText>
      {isChosen && <Icon name="check" size={20} color={colors.blue} />}
    </Pressable>
  );
}

export function PersonList({ children }: { children: ReactNode }) {
  // With `handled`, a tap on a row counts at once while the keyboard is open, instead of only
  // closing it.
  return (
    <ScrollView nestedScrollEnabled keyboardShouldPersistTaps="handled" style={styles.list}>
      {children}
    </ScrollView>
  );
}

type PersonSearchProps = {
  /** Translated, as `placeholder`. */
  label: string;
  placeholder: string;
  query: string;
  disabled?: boolean;
  onChange: (query: string) => void;
};

/** Where such a list is searched. */
export function PersonSearch({ label, placeholder, query, disabled = false, onChange }: PersonSearchProps) {
  return (
    <SectionTextInput
      accessibilityLabel={label}
      placeholder={placeholder}
      placeholderTextColor={colors.muted}
      value={query}
      editable={!disabled}
      onChangeText={onChange}
      style={looks.search}
    />
  );
}

const looks = themedStyles(() => ({
  search: {
    minHeight: uiSize(44),
    paddingHorizontal: uiSize(14),
    borderRadius: uiSize(14),
    fontSize: uiSize(15),
    color: colors.ink,
    backgroundColor: colors.background,
  },
}));

/**
 * Evaluated once, when the module loads, so a colour of the theme put here would stay as it was
 * then. Such colours go into `looks` or inline.
 */
const styles = StyleSheet.create({
  // What is done with the chosen one stands below, always in sight.
  list: { flexGrow: 0, maxHeight: uiSize(270) },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    minHeight: uiSize(48),
    paddingHorizontal: uiSize(8),
    borderRadius: uiSize(14),
  },
  name: { flex: 1, fontSize: uiSize(16) },
});
