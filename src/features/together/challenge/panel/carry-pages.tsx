import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { canFinishChallenge } from '@/model/activities/challenge/steps';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { AvatarPicture } from '@/ui/kit/people/avatar-picture';
import { ChallengeButton } from '../look/button';
import { useUnits } from '../look/challenge-look';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRow } from '../look/row';
import { Words } from '../look/words';
import { StepStill } from '../media/step-medium';
import type { ChallengeSession } from '../session/use-challenge-session';
import { answeredLine, peopleLine, stepLine } from './counts';
import { SessionPage, type ThreadProps } from './session-page';
import { usePaged } from './use-paged';

function selectedLine({ playback: { clip, selected }, nameOf }: ChallengeSession, count: number): string {
  return selected ? `${nameOf(stepAuthor(selected))} · ${stepLine(clip, count)}` : '';
}

/** A challenge that has ended: its steps can be seen, and one of them can begin another one elsewhere. */
export function FinishedPage({ session, thread }: ThreadProps) {
  useLanguage();
  const { chat, own, playback, open, finish, isBusy, targets } = session;
  const { selected } = playback;
  const hasTargets = targets().length > 0;
  return (
    <SessionPage
      session={session}
      scene="carry"
      title={t('Челендж завершён')}
      subtitle={answeredLine(thread)}
      actions={[
        {
          id: 'challenge-play',
          label: t('Смотреть цепочку'),
          onPress() {
            playback.setPlaying(true);
            open('viewer');
          },
        },
        {
          id: 'challenge-continue',
          label: t('Подготовить черновик'),
          primary: true,
          disabled: !selected || !hasTargets,
          onPress: () => open('select', 'groups'),
        },
      ]}
    >
      <Words accessibilityRole="header" size={9.4} bold centred>
        {thread.root.packet.title}
      </Words>
      {!thread.completion && canFinishChallenge(thread, own) && (
        <ChallengeButton
          id="challenge-retry-completion"
          label={t('Продолжить отправку')}
          primary
          disabled={isBusy}
          onPress={() => void finish()}
        />
      )}
      <Words accessibilityRole="header" size={9.4} bold>
        {t('В другую группу')}
      </Words>
      {selected && (
        <ChallengeRow
          id="challenge-final-step"
          title={t('Выбранный шаг')}
          subtitle={selectedLine(session, thread.contributions.length)}
          leading={
            <PhotoFrame width={46} height={34}>
              <StepStill chat={chat} entry={selected.entry} />
            </PhotoFrame>
          }
          onPress={() => open('select')}
        />
      )}
      {!hasTargets && <Words>{t('Выберите другой общий чат')}</Words>}
    </SessionPage>
  );
}

/** Which step is carried on. */
export function SelectPage({ session, thread }: ThreadProps) {
  useLanguage();
  const { chat, nameOf, playback, open } = session;
  const { contributions } = thread;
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
                <PhotoFrame width={72} height={62}>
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
  useLanguage();
  const { nameOf, playback, targets, targetId, setTarget, carryTo } = session;
  const unit = useUnits();
  const choices = targets();
  const target = choices.find(({ id }) => id === targetId);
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
          onPress: () => void carryTo(target!),
        },
      ]}
    >
      {choices.map(({ id, name, participants, chat }) => (
        <ChallengeRow
          key={id}
          id={`challenge-target-${id}`}
          title={name}
          subtitle={peopleLine(participants.length)}
          leading={<AvatarPicture name={name} photo={chat.summary?.photo} size={unit(22)} />}
          choice="radio"
          isSelected={id === targetId}
          onPress={() => setTarget(id)}
        />
      ))}
      {!choices.length && <Words>{t('Выберите другой общий чат')}</Words>}
    </SessionPage>
  );
}

const styles = StyleSheet.create({
  grid: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'space-between', rowGap: 10 },
  cell: { width: '48.7%' },
});
