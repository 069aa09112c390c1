/*
 * Shows a task that the user holds, and on top of it the question whether to give it back. Both
 * scenes share the portrait and the row that says it is taken; the remaining parts belong to the
 * plain scene alone. Pressing release only changes the scene through `go`, and the claim itself is
 * given up after the confirmation. The look decides which parts appear, how the buttons are styled
 * and which detail stands under the title.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ExperimentStep } from '@/model/activities/experiment/threads';
import { Avatar } from '@/ui/kit/people/avatar';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { RolesParts } from '../look/parts';
import { RolesArt } from '../look/pictures';
import { useRolesLook } from '../look/roles-look';
import { RolesRow } from '../look/row';
import { AddTaskCard, hasRoom } from './add-task';
import { BoardPage, type EventView } from './board-page';
import { RolesConfirm } from './confirm';
import { PlanLine, planOf } from './when-and-where';

type OwnTaskProps = EventView & {
  /**
   * Expected to be claimed by the user: the texts here say so without checking the claims.
   */
  step: ExperimentStep;
  /** The user is asked whether to give it back. */
  isReleasing: boolean;
};

/** A task that the user has taken. */
export function OwnTask({ step, isReleasing, ...view }: OwnTaskProps) {
  const { event, unfolded, toggle, go } = view;
  const { headings, pages, ownTask } = useRolesLook();
  const { thread, isBlocked, isBusy } = event;
  const scene = isReleasing ? 'release' : 'mine';
  const name = t('Моё дело');
  // The look names one of these, or none. Filtering drops an empty half together with its dot: a
  // title "Picnic" without a time gives "Picnic", not "Picnic · ".
  const details = {
    event: [thread?.root.packet.title, planOf(event).when].filter(Boolean).join(' · '),
    holder: `${t('Ответственный')} — ${t('Вы')}`,
  };
  const task = {
    portrait: <Portrait step={step} />,
    taken: <RolesRow title={name} detail={t('Вы взяли это дело.')} leading={<OwnAvatar event={event} />} />,
  };
  return (
    <BoardPage
      event={event}
      scene={scene}
      title={headings[scene].isNamedByTask ? step.title : name}
      navTitle={name}
      detail={ownTask.detail && details[ownTask.detail]}
    >
      {isReleasing ? (
        <RolesParts page={pages.release} parts={task} />
      ) : (
        <RolesParts
          page={pages.mine}
          parts={{
            ...task,
            words: (
              <>
                <RolesLabel bold>{step.title}</RolesLabel>
                <RolesLabel>{ownerLine()}</RolesLabel>
              </>
            ),
            plan: <PlanLine event={event} />,
            release: (
              <RolesButton
                id="roles-release"
                label={t('Освободить дело')}
                kind={ownTask.release}
                disabled={isBlocked}
                onPress={() => go('release', step)}
              />
            ),
            add: hasRoom(event) && (
              <RolesButton
                label={`+ ${t('Добавить дело')}`}
                kind={ownTask.add}
                disabled={isBlocked}
                onPress={() => toggle('add')}
              />
            ),
          }}
        />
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
            // Giving back comes first, then the scene returns to the task, which closes the
            // question. The panel shows this page only while the user is among the claims, so once
            // the release has taken effect the board follows without another call.
            event.act('release', step);
            // Passing the step keeps it selected; the panel finds the task again by its id.
            go('mine', step);
          }}
          onCancel={() => go('mine', step)}
        />
      )}
    </BoardPage>
  );
}

/**
 * A function and not a constant, so that the words are translated when drawn and not once when the
 * module loads.
 */
const ownerLine = () => `${t('Ответственный')} · ${t('Вы')}`;

/** The task as a picture, in looks that have some. */
function Portrait({ step: { index, title } }: { step: ExperimentStep }) {
  const { portrait } = useRolesLook().ownTask;
  // Looks without a portrait leave this part empty.
  if (!portrait) return null;
  // A task beyond the end of the list gets the first picture: with three pictures, indexes 3 and 4
  // both show number 0. The list must therefore not be empty.
  const { pictures, size, isOnPage } = portrait;
  const [width, height] = size;
  return (
    <View style={styles.centred}>
      <RolesArt kind={(pictures[index] ?? pictures[0])!} width={width} height={height} />
      <RolesLabel bold outside={isOnPage} style={styles.title}>
        {title}
      </RolesLabel>
      <RolesLabel outside={isOnPage}>{ownerLine()}</RolesLabel>
    </View>
  );
}

/**
 * The user may be missing from `people`; the avatar then gets an empty name and no photo.
 */
function OwnAvatar({ event: { people, own } }: Pick<EventView, 'event'>) {
  const person = people.find(({ publicKey }) => publicKey === own);
  return <Avatar name={person?.name ?? ''} photo={person?.photo} size={43} />;
}

const styles = StyleSheet.create({
  centred: { alignItems: 'center', gap: 8 },
  title: { textAlign: 'center' },
});
