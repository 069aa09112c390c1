import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { ChallengeButton } from '../look/button';
import { Words } from '../look/words';

/** A longer list is shown in parts. */
export const AT_ONCE = 24;

type Paged<Item> = { shown: Item[]; place: number; pager: ReactNode };

/** A part of a long list, at first that with the item `at`, and what leads to the others. `place` is that of its first item. */
export function usePaged<Item>(items: readonly Item[], id: string, at = 0): Paged<Item> {
  const [wanted, setPage] = useState(() => Math.floor(at / AT_ONCE));
  const count = Math.max(1, Math.ceil(items.length / AT_ONCE));
  const page = Math.min(wanted, count - 1);
  const place = page * AT_ONCE;
  const pager = count > 1 && (
    <View style={styles.pager}>
      <ChallengeButton
        id={`${id}-previous`}
        label="‹"
        isSmall
        disabled={page === 0}
        onPress={() => setPage(page - 1)}
      />
      <Words>{`${page + 1} / ${count}`}</Words>
      <ChallengeButton
        id={`${id}-next`}
        label="›"
        isSmall
        disabled={page === count - 1}
        onPress={() => setPage(page + 1)}
      />
    </View>
  );
  return { shown: items.slice(place, place + AT_ONCE), place, pager };
}

const styles = StyleSheet.create({
  pager: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
});
