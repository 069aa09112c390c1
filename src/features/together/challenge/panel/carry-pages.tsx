/*
 * Two pages for carrying a step of one challenge into another group: first the step is chosen,
 * then the group, and then a draft is prepared from both. Neither page holds the choice itself.
 * The step lives in the session's playback and the group in its destination, so other pages that
 * use the same session see the same choice. The list of groups is exported for use elsewhere.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { GroupFace } from '../look/face';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRow } from '../look/row';
import { Words } from '../look/words';
import { StepStill } from '../media/step-medium';
import { carryStep } from '../session/new-challenge';
import { answeredLine, peopleLine, stepLine } from './counts';
import { SessionPage, type SessionProps, type ThreadProps } from './session-page';
import { usePaged } from './use-paged';

/** Which step is carried on. */
export function SelectPage({ session, thread }: ThreadProps) {
  const { chat, nameOf, playback, open } = session;
  const { contributions } = thread;
  // `first` is the index in contributions of the first step shown, so `first + at` is the index
  // that playback works with. With first = 4, the cell at = 1 stands for index 5, is titled with
  // 6, and is the selected one if clip is 5.
  const { shown, place: first, pager } = usePaged(contributions, 'challenge-carry-steps', playback.clip);
  return (
    <SessionPage
      session={session}
      scene="select"
      title={t('Выберите шаг')}
      subtitle={`${stepLine(playback.clip, contributions.length)} · ${answeredLine(thread)}`}
      actions={[
        {
          id: 'challenge-select-carry',
          label: t('Какой общий чат позовём следующим?'),
          primary: true,
          // Nothing is handed over: the groups page reads the selected step from playback.
          onPress: () => open('groups'),
        },
      ]}
    >
      <View style={styles.grid}>
        {shown.map((step, at) => (
          <View key={stepKey(step)} style={styles.cell}>
            <ChallengeRow
              id={`challenge-carry-step-${first + at}`}
              title={`${first + at + 1} · ${nameOf(stepAuthor(step))}`}
              choice="radio"
              isSelected={first + at === playback.clip}
              isStacked
              trailing={false}
              leading={
                <PhotoFrame>
                  <StepStill chat={chat} entry={step.entry} />
                </PhotoFrame>
              }
              onPress={() => playback.show(first + at)}
            />
          </View>
        ))}
      </View>
      {pager}
    </SessionPage>
  );
}

/** Into which group it is carried. */
export function GroupsPage({ session }: ThreadProps) {
  const { chat, nameOf, playback, destination } = session;
  const choices = destination.targetsFrom(chat);
  // The remembered id is looked up among the groups on offer now. If it isn't among them it counts
  // as no choice, and the button below stays disabled.
  const target = choices.find(({ id }) => id === destination.targetId);
  const { selected } = playback;
  return (
    <SessionPage
      session={session}
      scene="groups"
      title={t('Выберите общий чат')}
      subtitle={selected && `${t('Автор шага')} · ${nameOf(stepAuthor(selected))}`}
      actions={[
        {
          id: 'challenge-prepare-carry',
          label: t('Подготовить черновик'),
          primary: true,
          disabled: !target,
          // The assertion rests on `disabled: !target` just above: without a target there is no
          // press.
          onPress: () => void carryStep(session, target!),
        },
      ]}
    >
      <Destinations session={session} />
      {!choices.length && <Words>{t('Выберите другой общий чат')}</Words>}
    </SessionPage>
  );
}

/** The groups into which a step can go, of which one is chosen. */
export function Destinations({ session: { chat, destination } }: SessionProps) {
  // The `chat` taken out in the map is that of the target group and hides the session's own, which
  // serves only to ask for the targets. The photo must come from the inner one. With no targets
  // this renders nothing, and the pages put their own words there.
  return destination
    .targetsFrom(chat)
    .map(({ id, name, participants, chat }) => (
      <ChallengeRow
        key={id}
        id={`challenge-target-${id}`}
        title={name}
        subtitle={peopleLine(participants.length)}
        leading={<GroupFace name={name} photo={chat.summary?.photo} />}
        choice="radio"
        isSelected={id === destination.targetId}
        onPress={() => destination.setTarget(id)}
      />
    ));
}

const styles = StyleSheet.create({
  grid: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'space-between', rowGap: 10 },
  cell: { width: '48.7%' },
});
