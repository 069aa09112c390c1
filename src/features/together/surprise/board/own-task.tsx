import { StyleSheet, View } from 'react-native';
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
import { RolesConfirm } from './confirm';
import { PlanLine, planOf } from './plan';

type OwnTaskProps = EventView & {
  step: ExperimentStep;
  /** The user is asked whether to give it back. */
  isReleasing: boolean;
};

/** A task that the user has taken. */
export function OwnTask({ step, isReleasing, ...view }: OwnTaskProps) {
  const { event, unfolded, toggle, go } = view;
  const { id } = useRolesSkin();
  const { thread, isBlocked, isBusy } = event;
  const name = t('Моё дело');
  const owner = `${t('Ответственный')} · ${t('Вы')}`;
  const detail = {
    workshop: [thread?.root.packet.title, planOf(event).when].filter(Boolean).join(' · '),
    print: `${t('Ответственный')} — ${t('Вы')}`,
    theatre: '',
    garden: '',
  };
  const isNamed = id === 'print' || (id === 'garden' && !isReleasing);
  const actions = !isReleasing && (
    <>
      <RolesButton
        id="roles-release"
        label={t('Освободить дело')}
        secondary={id !== 'workshop'}
        disabled={isBlocked}
        onPress={() => go('release', step)}
      />
      {hasRoom(event) && (
        <RolesButton
          label={`+ ${t('Добавить дело')}`}
          variant={id === 'garden' ? 'soft' : undefined}
          secondary={id !== 'print'}
          disabled={isBlocked}
          onPress={() => toggle('add')}
        />
      )}
    </>
  );
  return (
    <BoardPage
      event={event}
      scene={isReleasing ? 'release' : 'mine'}
      title={isNamed ? step.title : name}
      navTitle={name}
      detail={detail[id]}
    >
      {id === 'theatre' && !isReleasing ? (
        <RolesSheet>
          <RolesLabel bold>{step.title}</RolesLabel>
          <RolesLabel>{owner}</RolesLabel>
          <View style={styles.free} />
          {actions}
        </RolesSheet>
      ) : (
        <>
          {id === 'theatre' && (
            <View style={styles.centred}>
              <RolesArt kind="blanket" width={165} height={91} />
              <RolesLabel bold outside style={styles.title}>
                {step.title}
              </RolesLabel>
              <RolesLabel outside>{owner}</RolesLabel>
            </View>
          )}
          {id === 'workshop' && (
            <RolesCard style={styles.centred}>
              <RolesArt kind={step.index === 1 ? 'blanket' : 'detail'} width={120} height={76} />
              <RolesLabel bold style={styles.title}>
                {step.title}
              </RolesLabel>
              <RolesLabel>{owner}</RolesLabel>
            </RolesCard>
          )}
          {id === 'garden' && (
            <RolesCard kind="owner">
              <RolesRow title={name} detail={t('Вы взяли это дело.')} leading={<OwnAvatar event={event} />} />
            </RolesCard>
          )}
          {id === 'print' && !isReleasing && (
            <RolesCard>
              <PlanLine event={event} />
            </RolesCard>
          )}
          {actions}
          <View style={styles.free} />
        </>
      )}
      {unfolded.add && <AddTaskCard event={event} />}
      {isReleasing && (
        <RolesConfirm
          id="roles-confirm-release"
          scene="release"
          navTitle={name}
          title={t('Освободить моё дело?')}
          detail={t('Другой участник сможет его взять.')}
          accept={t('Освободить дело')}
          cancel={t('Оставить себе')}
          disabled={isBlocked}
          busy={isBusy}
          onAccept={() => {
            event.act('release', step);
            go('mine', step);
          }}
          onCancel={() => go('mine', step)}
        />
      )}
    </BoardPage>
  );
}

function OwnAvatar({ event: { people, own } }: Pick<EventView, 'event'>) {
  const person = people.find(({ publicKey }) => publicKey === own);
  return <Avatar name={person?.name ?? ''} photo={person?.photo} size={43} />;
}

const styles = StyleSheet.create({
  free: { flexGrow: 1 },
  centred: { alignItems: 'center', gap: 8 },
  title: { textAlign: 'center' },
});
