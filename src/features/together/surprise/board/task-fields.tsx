/*
 * Edits the list of tasks in the draft. No list is kept here: each change builds a new array and
 * passes it to `edit`, which leaves the old one untouched. `moved` does the reordering and also
 * serves the page with the sample tasks.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { EXPERIMENT_MAX_ITEMS } from '@/model/activities/experiment/packet';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { useRolesLook } from '../look/roles-look';
import type { EventView } from './board-page';
import { RolesEditableTask } from './editable-task';

/** The tasks of an event that is being written. */
export function TaskFields({ event, go }: Pick<EventView, 'event' | 'go'>) {
  const { px } = useRolesLook();
  const { draft, edit, isFree } = event;
  // The last remaining line can't be removed, so the list never becomes empty from here, and the
  // button for another one goes away at `EXPERIMENT_MAX_ITEMS`. A new line starts as an empty
  // string.
  const { items } = draft;
  return (
    <View style={{ gap: px(6) }}>
      <View style={styles.row}>
        <RolesLabel bold>{t('Дела')}</RolesLabel>
        <RolesButton
          kind="link"
          id="experiment-example"
          label={t('Пример дел')}
          disabled={!isFree}
          onPress={() => go('example')}
        />
      </View>
      {items.map((item, index) => (
        <RolesEditableTask
          // biome-ignore lint/suspicious/noArrayIndexKey: what is written goes from line to line, the lines stay
          key={index}
          id={`experiment-item-${index}`}
          label={t('Дела {0}', [index + 1])}
          value={item}
          index={index}
          count={items.length}
          editable={isFree}
          onEdit={text => edit({ items: items.with(index, text) })}
          onMove={by => edit({ items: moved(items, index, by) })}
          onRemove={items.length > 1 ? () => edit({ items: items.toSpliced(index, 1) }) : undefined}
        />
      ))}
      {items.length < EXPERIMENT_MAX_ITEMS && (
        <RolesButton
          kind="secondary"
          id="experiment-add-item"
          label={`+ ${t('Добавить дело')}`}
          disabled={!isFree}
          onPress={() => edit({ items: [...items, ''] })}
        />
      )}
    </View>
  );
}

/** The list with an entry in its neighbour's place, and that in the entry's. */
export function moved(items: readonly string[], index: number, by: -1 | 1): readonly string[] {
  // Past either end there is no neighbour and the same list comes back. An empty line is still a
  // neighbour, hence the comparison with undefined and not a check for truth.
  const neighbour = items[index + by];
  // Moving index 0 of a, b, c by 1 first gives a, a, c and then b, a, c; the neighbour was read
  // beforehand, so overwriting it loses nothing.
  return neighbour === undefined ? items : items.with(index + by, items[index]!).with(index, neighbour);
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
});
