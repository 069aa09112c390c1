import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ExperimentStep } from '@/model/activities/experiment/threads';
import type { RoleButton } from '../../frame/looks/role-dress';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { RolesParts } from '../look/parts';
import { RolesArt } from '../look/pictures';
import { useRolesLook } from '../look/roles-look';
import { RolesRow } from '../look/row';
import { AddTaskCard, hasRoom } from './add-task';
import { BoardPage, type EventView } from './board-page';
import { Members } from './members';
import { Tabs } from './tabs';
import { GivenTaskRow, stepId, TaskRow } from './tasks';
import { PlanLine, planOf } from './when-and-where';

/** The tasks of an event, which people take and give back. */
export function Board(view: EventView) {
  const { event, unfolded, toggle } = view;
  const { pages, tasks, plan } = useRolesLook();
  const steps = event.thread?.steps ?? [];
  const { when, where } = planOf(event);
  const hasTasks = !unfolded.members;
  const taken = steps.filter(({ claims }) => claims.length === 1).length;
  const toggleMembers = () => toggle('members');
  // Tasks that stand apart have captions of their own.
  const caption = hasTasks ? !tasks.open && t('Нужно сделать') : t('Участники');
  return (
    <BoardPage
      event={event}
      scene="board"
      title={event.thread?.root.packet.title ?? t('Сговорились')}
      detail={[when, where].filter(Boolean).join(' · ')}
      detailNode={plan === 'words' ? undefined : <PlanLine event={event} />}
    >
      <RolesParts
        page={pages.board}
        ids={{ list: 'surprise-role-list' }}
        parts={{
          tabs: <Tabs titles={[t('Дела'), t('Участники')]} chosen={hasTasks ? 0 : 1} onChange={toggleMembers} />,
          plan: <PlanLine event={event} members={{ isShown: !hasTasks, toggle: toggleMembers }} />,
          caption: caption && <RolesLabel bold>{caption}</RolesLabel>,
          list: hasTasks ? <TaskGroups {...view} steps={steps} /> : <Members event={event} />,
          progress: hasTasks && (
            <RolesLabel small>{t('Роли распределены: {0} из {1}', [taken, steps.length])}</RolesLabel>
          ),
          more: (
            <>
              {hasTasks && hasRoom(event) && (
                <RolesButton
                  kind="link"
                  id="roles-add-task"
                  label={`+ ${t('Добавить дело')}`}
                  disabled={event.isBlocked}
                  onPress={() => toggle('add')}
                />
              )}
              {unfolded.add && <AddTaskCard event={event} />}
            </>
          ),
          close: <CloseButton {...view} />,
        }}
      />
    </BoardPage>
  );
}

/** An event in which everybody knows what to do. */
export function CompleteBoard(view: EventView) {
  const { event } = view;
  const { pages, tasks } = useRolesLook();
  return (
    <BoardPage
      event={event}
      scene="complete"
      title={t(tasks.complete)}
      navTitle={event.thread?.root.packet.title}
      detail={t('У каждого дела есть исполнитель.')}
      plan={<PlanLine event={event} />}
    >
      <RolesParts
        page={pages.complete}
        ids={{ list: 'experiment-ready' }}
        parts={{
          praise: (
            <RolesRow
              title={t('У каждого дела есть исполнитель.')}
              trailing={<RolesArt kind="success" width={84} height={44} />}
            />
          ),
          list: (
            <>
              <RolesLabel bold>{t('Распределение дел')}</RolesLabel>
              {event.thread?.steps.map(step => (
                <GivenTaskRow key={stepId(step)} {...view} step={step} />
              ))}
            </>
          ),
          close: <CloseButton {...view} kind={tasks.close} />,
        }}
      />
    </BoardPage>
  );
}

/** Some looks tell apart what is still to be done. */
function TaskGroups({ steps, ...view }: EventView & { steps: readonly ExperimentStep[] }) {
  const { open } = useRolesLook().tasks;
  const rows = (shown: readonly ExperimentStep[]) =>
    shown.map(step => <TaskRow key={stepId(step)} {...view} step={step} />);
  if (!open) return rows(steps);
  const isOpen = ({ claims }: ExperimentStep) => claims.length !== 1 || (open.hasOwn && claims[0] === view.event.own);
  const groups = [
    { title: t(open.title), shown: steps.filter(isOpen) },
    { title: t('Уже взяты'), shown: steps.filter(step => !isOpen(step)) },
  ];
  return groups.map(
    ({ title, shown }) =>
      shown.length > 0 && (
        <View key={title}>
          <RolesLabel bold>{title}</RolesLabel>
          {rows(shown)}
        </View>
      ),
  );
}

function CloseButton({ event, close, kind = 'link' }: EventView & { kind?: RoleButton }) {
  return (
    <RolesButton kind={kind} id="experiment-close" label={t('К событиям')} disabled={event.isBusy} onPress={close} />
  );
}
