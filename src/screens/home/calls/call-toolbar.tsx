/*
 * Offers the choice between all calls and the missed ones, a button to clear the list, and the
 * hint about swiping to favourites. It keeps no state: the choice comes in as missedOnly and goes
 * out through onFilter, and clearing is only asked for through onClear, so the parent has to
 * confirm and delete.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { FavoriteSwipeHint } from '@/screens/people/rows/favorite-hint';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { groupProps } from '@/ui/kit/controls/group-props';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type CallHistoryToolbarProps = {
  missedOnly: boolean;
  onFilter: (missedOnly: boolean) => void;
  onClear: () => void;
  busy: boolean;
  /** At least one call is shown. */
  hasRows: boolean;
};

/** Chooses which calls are shown, and clears their list. */
export function CallHistoryToolbar({ missedOnly, onFilter, onClear, busy, hasRows }: CallHistoryToolbarProps) {
  // With no row shown there is nothing to clear, and while busy a second deletion must not start.
  const canClear = hasRows && !busy;
  // The trash button is left out while only missed calls are chosen, so the list can't be cleared
  // from that choice.
  return (
    <View style={styles.bar}>
      <View {...groupProps('radiogroup', t('Звонки'))} style={styles.filters}>
        {[false, true].map(choice => {
          // The choices are the values of missedOnly themselves: false stands for all calls, true
          // for the missed ones. Exactly one is therefore chosen.
          const isChosen = choice === missedOnly;
          // Also serves as the key, so the two titles have to differ in each language.
          const title = t(choice ? 'Пропущенные' : 'Все');
          return (
            <Pressable
              key={title}
              {...choiceProps('radio', isChosen)}
              accessibilityLabel={title}
              onPress={() => onFilter(choice)}
              style={({ pressed }) => [looks.filter, isChosen && looks.chosen, pressed && styles.pressed]}
            >
              <SectionText style={[looks.title, isChosen && looks.chosenTitle]}>{title}</SectionText>
            </Pressable>
          );
        })}
      </View>
      {!missedOnly && (
        <IconButton
          icon="trash"
          size={22}
          color={colors.muted}
          label={t('Очистить список звонков')}
          disabled={!canClear}
          onPress={onClear}
          style={({ pressed }) => [pressed && styles.pressed, !canClear && styles.faded]}
        />
      )}
      <View style={styles.hint}>
        <FavoriteSwipeHint compact />
      </View>
    </View>
  );
}

const looks = themedStyles(() => ({
  filter: {
    minHeight: 44,
    justifyContent: 'center',
    paddingHorizontal: uiSize(14),
    borderWidth: 1,
    borderRadius: uiSize(22),
    borderColor: colors.line,
    backgroundColor: colors.search,
  },
  chosen: { borderColor: colors.blue },
  title: { fontSize: uiSize(14), color: colors.text },
  chosenTitle: { fontWeight: '600', color: colors.blue },
}));

/**
 * The hint is pushed to the right by its automatic margin and limited to 42 percent, and the bar
 * wraps when its parts don't fit.
 */
const styles = StyleSheet.create({
  filters: { flexDirection: 'row', gap: uiSize(8) },
  bar: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: uiSize(8) },
  hint: { maxWidth: '42%', marginLeft: 'auto' },
  pressed: { opacity: 0.65 },
  faded: { opacity: 0.4 },
});
