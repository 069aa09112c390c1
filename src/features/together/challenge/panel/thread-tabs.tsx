/*
 * Draws two tabs, relay and details, that switch the session between them. The session's `page`
 * alone tells which is selected, so nothing is remembered here. The details are reached by `open`,
 * but the way to the relay is `back`, which relies on the details having been opened from there.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { useChallengeLook } from '../look/challenge-look';
import { Words } from '../look/words';
import type { SessionProps } from './session-page';

/** Beside the people there are the rules. */
export function ThreadTabs({ session }: SessionProps) {
  const { page, open, back } = session;
  const { accent } = useChallengeLook();
  const isDetails = page === 'details';
  // The selected tab gets no press handler, so a second press can't open the details again or go
  // back a page too far.
  const tab = (id: string, title: string, isSelected: boolean, press: () => void) => (
    <Pressable
      {...choiceProps('radio', isSelected)}
      testID={id}
      onPress={isSelected ? undefined : press}
      style={[styles.tab, isSelected && { borderBottomColor: accent }]}
    >
      <Words size={9.4} bold={isSelected}>
        {title}
      </Words>
    </Pressable>
  );
  return (
    <View style={styles.tabs}>
      {tab('challenge-relay', t('Эстафета'), !isDetails, back)}
      {tab('challenge-details', t('Детали'), isDetails, () => open('details'))}
    </View>
  );
}

const styles = StyleSheet.create({
  tabs: { flexDirection: 'row' },
  tab: {
    flex: 1,
    minHeight: 44,
    alignItems: 'center',
    justifyContent: 'center',
    borderBottomWidth: 2,
    borderBottomColor: 'transparent',
  },
});
