import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ExperimentStep } from '@/model/activities/experiment/threads';
import { Avatar } from '@/ui/kit/people/avatar';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel, RolesSheet } from '../look/cards';
import { RolesArt } from '../look/pictures';
import { RolesRow } from '../look/row';
import { useRolesSkin } from '../look/skin';
import { AddTaskCard, hasRoom } from './add-task';
import { BoardPage, type EventView } from './board-page';
import { PlanLine, planOf } from './plan';
import { GivenTaskRow, stepId, TaskRow } from './tasks';

/** The tasks of an event, which people take and give back. */
export function Board(view: EventView) {
  const { event, unfolded, toggle } = view;
  const { id } = useRolesSkin();
  const steps = event.thread?.steps ?? [];
  const { when, where } = planOf(event);
  const isPrint = id === 'print';
  const hasTasks = !unfolded.members;
  const taken = steps.filter(({ claims }) => claims.length === 1).length;
  const list = hasTasks ? <TaskGroups {...view} steps={steps} /> : <Members event={event} />;
  const progress = hasTasks && (
    <RolesLabel small>{t('Роли распределены: {0} из {1}', [taken, steps.length])}</RolesLabel>
  );
  const below = (
    <>
      {hasTasks && hasRoom(event) && (
        <RolesButton
          compact
          secondary
          variant="link"
          id="roles-add-task"
          label={`+ ${t('Добавить дело')}`}
          disabled={event.isBlocked}
          onPress={() => toggle('add')}
        />
      )}
      {unfolded.add && <AddTaskCard event={event} />}
      <View style={styles.free} />
      <CloseButton {...view} />
    </>
  );
  return (
    <BoardPage
      event={event}
      scene="board"
      title={event.thread?.root.packet.title ?? t('Сговорились')}
      detail={[when, where].filter(Boolean).join(' · ')}
      detailNode={id === 'garden' || id === 'theatre' ? <PlanLine event={event} /> : undefined}
    >
      {id === 'theatre' ? (
        <RolesSheet id="surprise-role-list">
          <Tabs {...view} />
          {progress}
          {list}
          {below}
          <Trunk side="left" />
        </RolesSheet>
      ) : (
        <>
          {isPrint ? (
            <PlanLine event={event} members={{ isShown: unfolded.members, toggle: () => toggle('members') }} />
          ) : (
            <Tabs {...view} />
          )}
          <RolesCard id="surprise-role-list">
            {!(isPrint && hasTasks) && <RolesLabel bold>{t(hasTasks ? 'Нужно сделать' : 'Участники')}</RolesLabel>}
            {list}
            {progress}
          </RolesCard>
          {below}
        </>
      )}
    </BoardPage>
  );
}

/** An event in which everybody knows what to do. */
export function CompleteBoard(view: EventView) {
  const { event } = view;
  const { id } = useRolesSkin();
  const list = (
    <>
      <RolesLabel bold>{t('Распределение дел')}</RolesLabel>
      {event.thread?.steps.map(step => (
        <GivenTaskRow key={stepId(step)} {...view} step={step} />
      ))}
    </>
  );
  const end = (
    <>
      <View style={styles.free} />
      <CloseButton {...view} isMain={id === 'workshop'} />
    </>
  );
  return (
    <BoardPage
      event={event}
      scene="complete"
      title={t(id === 'garden' ? 'Все дела распределены' : 'Все дела разобраны')}
      navTitle={event.thread?.root.packet.title}
      detail={t('У каждого дела есть исполнитель.')}
      prelude={id === 'print' ? { top: 221, height: 34, node: <PlanLine event={event} /> } : undefined}
    >
      {id === 'workshop' && (
        <RolesCard>
          <RolesRow
            title={t('У каждого дела есть исполнитель.')}
            trailing={<RolesArt kind="success" width={84} height={44} />}
          />
        </RolesCard>
      )}
      {id === 'theatre' ? (
        <RolesSheet id="experiment-ready">
          {list}
          {end}
          <Trunk side="right" />
        </RolesSheet>
      ) : (
        <>
          <RolesCard id="experiment-ready">{list}</RolesCard>
          {end}
        </>
      )}
    </BoardPage>
  );
}

/** Some looks tell apart what is still to be taken. */
function TaskGroups({ steps, ...view }: EventView & { steps: readonly ExperimentStep[] }) {
  const { id } = useRolesSkin();
  const rows = (shown: readonly ExperimentStep[]) =>
    shown.map(step => <TaskRow key={stepId(step)} {...view} step={step} />);
  if (id === 'workshop' || id === 'garden') return rows(steps);
  const isOpen = ({ claims }: ExperimentStep) =>
    claims.length !== 1 || (id === 'print' && claims[0] === view.event.own);
  const groups = [
    { title: t(id === 'print' ? 'Нужно сделать' : 'Нужны исполнители'), shown: steps.filter(isOpen) },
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

function Members({ event }: Pick<EventView, 'event'>) {
  const { thread, people, own, nameOf, isFree } = event;
  const taking = thread?.present ?? [];
  const others = people.filter(({ publicKey }) => !taking.includes(publicKey));
  const personOf = (key: string) => people.find(({ publicKey }) => publicKey === key);
  return (
    <>
      {taking.map(key => (
        <RolesRow
          key={key}
          variant="contact"
          title={key === own ? t('Вы') : nameOf(key)}
          detail={personOf(key)?.isStranger ? t('нет у тебя в контактах') : undefined}
          leading={<Avatar name={nameOf(key)} photo={personOf(key)?.photo} size={32} />}
        />
      ))}
      {others.length > 0 && (
        <>
          <RolesLabel small id="experiment-newcomers">
            {t('Пришли позже: {0}', [others.map(({ name }) => name).join(', ')])}
          </RolesLabel>
          <RolesButton
            compact
            secondary
            variant="link"
            id="experiment-begin-anew"
            label={t('Начать заново со всеми')}
            disabled={!isFree}
            onPress={() => event.beginNew(thread)}
          />
        </>
      )}
    </>
  );
}

function Tabs({ unfolded, toggle }: EventView) {
  const { id, px, accent, on, ink, line } = useRolesSkin();
  const isLined = id === 'theatre';
  const tabs = [
    { title: t('Дела'), isChosen: !unfolded.members },
    { title: t('Участники'), isChosen: unfolded.members },
  ];
  return (
    <View accessibilityRole="tablist" style={[styles.tabs, { gap: px(isLined ? 0 : 8) }]}>
      {tabs.map(({ title, isChosen }) => (
        <Pressable
          key={title}
          accessibilityRole="tab"
          aria-selected={isChosen}
          onPress={() => !isChosen && toggle('members')}
          style={[
            styles.tab,
            isLined
              ? { borderBottomWidth: isChosen ? 2 : StyleSheet.hairlineWidth, borderColor: isChosen ? accent : line }
              : { borderRadius: px(20) },
            !isLined && isChosen && { backgroundColor: id === 'workshop' ? '#af6630' : accent },
          ]}
        >
          <RolesLabel
            style={{ fontWeight: '600', color: isChosen && !isLined ? (id === 'workshop' ? '#fff8e9' : on) : ink }}
          >
            {title}
          </RolesLabel>
        </Pressable>
      ))}
    </View>
  );
}

function CloseButton({ event, close, isMain = false }: EventView & { isMain?: boolean }) {
  const look = isMain ? {} : ({ compact: true, secondary: true, variant: 'link' } as const);
  return (
    <RolesButton {...look} id="experiment-close" label={t('К событиям')} disabled={event.isBusy} onPress={close} />
  );
}

/** Stands in a lower corner of the theatre's sheet. */
function Trunk({ side }: { side: 'left' | 'right' }) {
  const { px } = useRolesSkin();
  const [kind, width, height, space] = side === 'left' ? ['trunkLeft', 157, 88, 54] : ['trunkRight', 167, 123, 85];
  return (
    <>
      <View style={{ height: px(Number(space)) }} />
      <RolesArt
        folder="roles-surfaces"
        kind={String(kind)}
        width={Number(width)}
        height={Number(height)}
        style={[styles.placed, { [side]: -px(4), bottom: -px(3) }]}
      />
    </>
  );
}

const styles = StyleSheet.create({
  free: { flexGrow: 1 },
  tabs: { flexDirection: 'row' },
  tab: { flex: 1, minHeight: 44, alignItems: 'center', justifyContent: 'center' },
  placed: { position: 'absolute' },
});
