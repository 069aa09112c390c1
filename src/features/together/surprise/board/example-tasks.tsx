/*
 * Offers a short list of sample tasks that can be reworded and reordered before they join the
 * draft. The changes stay in local state until the apply button hands the whole list to
 * `addTasks`, so going back drops them and leaves the draft as it was.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { RolesParts } from '../look/parts';
import { useRolesLook } from '../look/roles-look';
import { areTasks } from '../use-experiment-draft';
import { BoardPage, type EventView } from './board-page';
import { RolesEditableTask } from './editable-task';
import { moved } from './task-fields';
import { taskPicture } from './tasks';

/** Tasks to begin with: the user changes them, and takes them over into the new event. */
export function ExampleTasks({ event, go }: EventView) {
  const { pages, tasks: look } = useRolesLook();
  // Undefined until the first change, so the samples come from the translations until then. After
  // that the state holds the whole list, not just the changed line.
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
      picture={look.isHandle && taskPicture(index)}
      onEdit={text => setEdited(tasks.with(index, text))}
      onMove={by => setEdited(moved(tasks, index, by))}
    />
  ));
  const buttons = (
    <>
      <RolesButton
        id="roles-apply-example"
        label={t('Добавить эти дела')}
        disabled={!isFree || !areTasks(tasks)}
        onPress={() => {
          event.addTasks(tasks);
          // Only a blank title is filled in: one of spaces is replaced, while a title the user
          // wrote stays.
          if (!draft.title.trim()) edit({ title: t('Пикник') });
          // Without a scene this clears the asked one, which brings the form back.
          go();
        }}
      />
      <RolesButton kind="secondary" label={t('Назад')} onPress={() => go()} />
    </>
  );
  const hint = t('Измените названия перед добавлением');
  return (
    <BoardPage event={event} scene="example" title={t('Пример дел')} detail={hint}>
      <RolesParts page={pages.example} parts={{ hint: <RolesLabel>{hint}</RolesLabel>, tasks: list, buttons }} />
    </BoardPage>
  );
}
