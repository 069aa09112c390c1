/*
 * Holds the controls of the idea catalogue: a button, a chip that can be chosen and a filter with
 * a menu. The first two keep no state of their own. The filter remembers just whether its menu is
 * open; the chosen value belongs to the caller, who gets a new one through `onChange` and must
 * pass it back as `value` for the display to change.
 */
import { type ReactNode, useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { pressedProps } from '@/ui/kit/controls/choice-props';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { AnchoredMenu } from '@/ui/kit/windows/anchored-menu';
import { Plate } from '../look/plate';
import { cataloguePalette, cataloguePictures } from './catalogue-look';

const { surface, line, ink, accent, onAccent, soft } = cataloguePalette;

type IdeaButtonProps = { label: string; onPress: () => void; disabled?: boolean; secondary?: boolean };

/**
 * Disabled and pressed look alike, both faded to 0.55. The outlined kind has neither picture nor
 * background, so what lies behind it shows through.
 */
export function IdeaButton({ label, onPress, disabled = false, secondary = false }: IdeaButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        secondary ? styles.outlined : styles.filled,
        (disabled || pressed) && styles.faded,
      ]}
    >
      {!secondary && <Plate source={cataloguePictures.button} />}
      <SectionText style={[styles.label, { color: secondary ? ink : onAccent }]}>{label}</SectionText>
    </Pressable>
  );
}

type IdeaChipProps = { label: string; isChosen: boolean; onPress: () => void };

/**
 * `filled` stands after `chip` in the style list and so overrides its background and border
 * colour.
 */
export function IdeaChip({ label, isChosen, onPress }: IdeaChipProps) {
  return (
    <Pressable
      accessibilityRole="button"
      {...pressedProps(isChosen)}
      onPress={onPress}
      style={[styles.chip, isChosen && styles.filled]}
    >
      {isChosen && <Plate source={cataloguePictures.button} />}
      <SectionText style={[styles.small, { color: isChosen ? onAccent : ink }]}>{label}</SectionText>
    </Pressable>
  );
}

type IdeaFilterProps = {
  /** Translated, as `everything`. */
  label: string;
  everything: string;
  values: readonly string[];
  value: string;
  onChange: (value: string) => void;
  /**
   * For display alone: the menu hands the raw value to `onChange`. It isn't called for the empty
   * text, which is shown as `everything`.
   */
  nameOf: (value: string) => string;
};

/** Sorts out ideas by one of their marks, if there are any. */
export function IdeaFilter({ label, everything, values, value, onChange, nameOf }: IdeaFilterProps): ReactNode {
  // The menu is anchored to this view. `collapsable={false}` keeps it a native view on Android,
  // where a plain wrapper may be flattened away and leave nothing to measure.
  const anchor = useRef<View>(null);
  const [isOpen, setOpen] = useState(false);
  // Must come after the hooks, which React needs in the same order at every render, also when the
  // values vanish and come back.
  if (!values.length) return null;
  // A value that is no longer offered is shown as `everything`. This matches `foundIdeas`, where
  // such a place or language excludes nothing.
  const chosen = values.includes(value) ? value : '';
  return (
    <>
      <View ref={anchor} collapsable={false}>
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={label}
          aria-expanded={isOpen}
          onPress={() => setOpen(!isOpen)}
          style={[styles.chip, styles.filter]}
        >
          <Icon name="place" size={18} color={ink} />
          <SectionText style={styles.small}>{`${chosen ? nameOf(chosen) : everything}  ▾`}</SectionText>
        </Pressable>
      </View>
      <AnchoredMenu anchor={anchor} open={isOpen} onDismiss={() => setOpen(false)} label={label} style={styles.menu}>
        {['', ...values].map(each => (
          <Pressable
            key={each}
            role="menuitem"
            aria-current={each === chosen}
            accessibilityState={{ selected: each === chosen }}
            onPress={() => {
              // The first entry passes the empty text, which lifts the filter. Pressing the
              // current entry reports it again and closes the menu as well.
              onChange(each);
              setOpen(false);
            }}
            style={[styles.entry, each === chosen && styles.current]}
          >
            <SectionText style={styles.small}>{each ? nameOf(each) : everything}</SectionText>
          </Pressable>
        ))}
      </AnchoredMenu>
    </>
  );
}

/**
 * `filled` serves both the button and the chosen chip. Its border colour matters for the chip, as
 * the filled button has no border.
 */
const styles = StyleSheet.create({
  button: {
    minHeight: 46,
    alignItems: 'center',
    justifyContent: 'center',
    padding: 10,
    borderRadius: 14,
    overflow: 'hidden',
  },
  filled: { backgroundColor: accent, borderColor: accent },
  outlined: { borderWidth: 1, borderColor: line },
  faded: { opacity: 0.55 },
  label: { fontSize: 16, fontWeight: '600', textAlign: 'center' },
  chip: {
    minHeight: 44,
    justifyContent: 'center',
    paddingHorizontal: 14,
    borderWidth: 1,
    borderColor: line,
    borderRadius: 22,
    overflow: 'hidden',
    backgroundColor: soft,
  },
  filter: { flexDirection: 'row', alignItems: 'center', gap: 8 },
  small: { fontSize: 15, color: ink },
  menu: { borderWidth: 1, borderColor: line, borderRadius: 12, backgroundColor: surface },
  entry: { minHeight: 44, justifyContent: 'center', paddingHorizontal: 14 },
  current: { backgroundColor: soft },
});
