/*
 * Draws one row for each region of the state: a checkbox that decides whether it is covered, and a
 * button that deletes it. The rows keep nothing themselves. A press goes to `editing` with the
 * region's id, and the change shows once a new `state` comes in.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { type CleanCopyEditing, type CleanCopyState, isEditable } from './editing';
import { regionName } from './region-names';

type RegionListProps = { editing: CleanCopyEditing; state: CleanCopyState };

/** What can be covered, in words: whoever doesn't see the photo chooses here. */
export function RegionList({ editing, state }: RegionListProps) {
  // One flag for the whole list: it blocks both buttons of a row and fades the row, so that
  // neither can act while the state can't be edited.
  const disabled = !isEditable(state);
  // Keys and presses go by the id, which stays with its region. The number that is shown and
  // spoken comes from the place, so deleting the second of three turns the third into "2".
  return state.regions.map((region, index) => (
    <View key={region.id} style={[styles.row, disabled && styles.faded]}>
      <Pressable
        testID={`clean-copy-toggle-${region.id}`}
        {...choiceProps('checkbox', region.selected)}
        disabled={disabled}
        onPress={() => editing.toggle(region.id)}
        style={styles.name}
      >
        <SectionText aria-hidden style={[styles.mark, { color: colors.blue }]}>
          {region.selected ? '☑' : '☐'}
        </SectionText>
        <SectionText style={[styles.text, { color: colors.ink }]}>{regionName(region, index)}</SectionText>
      </Pressable>
      <Pressable
        testID={`clean-copy-delete-${region.id}`}
        accessibilityRole="button"
        accessibilityLabel={`${t('Удалить плашку')} ${index + 1}`}
        disabled={disabled}
        onPress={() => editing.remove(region.id)}
        style={styles.remove}
      >
        <SectionText style={[styles.cross, { color: colors.red }]}>×</SectionText>
      </Pressable>
    </View>
  ));
}

/**
 * The name takes the whole width that the cross leaves, so a press anywhere on it toggles. The
 * minimum sizes keep the small cross easy to hit.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center' },
  name: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: uiSize(10), minHeight: 46 },
  mark: { fontSize: uiSize(20) },
  text: { flexShrink: 1, fontSize: uiSize(15) },
  remove: { minWidth: 44, minHeight: 46, alignItems: 'center', justifyContent: 'center' },
  cross: { fontSize: uiSize(24) },
  faded: { opacity: 0.45 },
});
