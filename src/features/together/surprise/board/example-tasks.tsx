import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel, RolesSheet } from '../look/cards';
import { useRolesSkin } from '../look/skin';
import { areTasks } from '../use-experiment-draft';
import { BoardPage, type EventView } from './board-page';
import { RolesEditableTask } from './editable-task';
import { moved } from './event-form';
import { taskPictures } from './tasks';

/** Tasks to begin with: the user changes them, and takes them over into the new event. */
export function ExampleTasks({ event, go }: EventView) {
  const { id } = useRolesSkin();
  const [edited, setEdited] = useState<readonly string[]>();
  const tasks = edited ?? [t('Принести чай'), t('Взять плед'), t('Нарезать фрукты')];
  const { draft, edit, isFree } = event;
  const list = tasks.map((task, index) => (
    <RolesEditableTask
      // biome-ignore lint/suspicious/noArrayIndexKey: what is written goes from line to line, the lines stay
      key={index}
      label={t('Дела {0}', [index + 1])}
      value={task}
      index={index}
      count={tasks.length}
      editable={isFree}
      picture={id === 'print' ? taskPictures[index % taskPictures.length] : undefined}
      onEdit={text => setEdited(tasks.with(index, text))}
      onMove={by => setEdited(moved(tasks, index, by))}
    />
  ));
  const actions = (
    <>
      {id !== 'workshop' && <View style={styles.free} />}
      <RolesButton
        id="roles-apply-example"
        label={t('Добавить эти дела')}
        disabled={!isFree || !areTasks(tasks)}
        onPress={() => {
          event.addTasks(tasks);
          if (!draft.title.trim()) edit({ title: t('Пикник') });
          go();
        }}
      />
      <RolesButton secondary label={t('Назад')} onPress={() => go()} />
    </>
  );
  const hint = t('Измените названия перед добавлением');
  return (
    <BoardPage event={event} scene="example" title={t('Пример дел')} detail={hint}>
      {id === 'theatre' ? (
        <RolesSheet>
          <RolesLabel>{hint}</RolesLabel>
          {list}
          {actions}
        </RolesSheet>
      ) : (
        <>
          <RolesCard>{list}</RolesCard>
          {actions}
        </>
      )}
    </BoardPage>
  );
}

const styles = StyleSheet.create({ free: { flexGrow: 1 } });
