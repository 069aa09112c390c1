/*
 * Fills the activity's update content with the group's challenges, the latest first, each with its
 * title, how it stands and when something last happened in it. The hook takes what it needs from
 * the session and hands the list over as an element. The list works out times and order anew
 * whenever it renders and keeps no state.
 */
import { View } from 'react-native';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { challengeSummary } from '@/model/activities/challenge/presentation';
import type { ChallengeIndex, ChallengeThread } from '@/model/activities/challenge/threads';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { useActivityUpdateContent } from '../../frame/activity-host';
import type { ChallengeSession } from '../session/use-challenge-session';
import { answeredLine } from './counts';

/**
 * The cut comes after the sorting, so a group with 25 challenges loses the 5 that have been quiet
 * longest.
 */
const MOST = 20;
const dayAndTime = dateWriter({ day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' });

/** The bell leads to what is new in the challenges of the group. */
export function useChallengeUpdates({ index, name, own }: ChallengeSession): void {
  useActivityUpdateContent(<ChallengeUpdates index={index} groupName={name} own={own} />);
}

type UpdatesProps = { index: ChallengeIndex; groupName: string; own: string };

/** The challenges of a group in which something happened last. */
export function ChallengeUpdates({ index, groupName, own }: UpdatesProps) {
  // Spread into a new array, so sorting leaves the index as it is. The time is computed once for
  // each thread and serves both the order and the line shown.
  const latest = [...index.threads.values()]
    .map(thread => ({ thread, time: latestTime(thread) }))
    .sort((one, other) => other.time - one.time)
    .slice(0, MOST);
  return (
    <>
      <SectionText style={{ fontWeight: '700', color: colors.ink }}>{groupName}</SectionText>
      {latest.map(({ thread, time }) => (
        <View key={stepKey(thread.root)}>
          <SectionText style={{ fontWeight: '600', color: colors.ink }}>{thread.root.packet.title}</SectionText>
          <SectionText style={{ color: colors.muted }}>{challengeState(thread, own)}</SectionText>
          <SectionText style={{ color: colors.muted }}>{dayAndTime(time)}</SectionText>
        </View>
      ))}
      {!latest.length && (
        <SectionText style={{ color: colors.muted }}>
          {`${t('Пока нет челенджей')}. ${t('Первый кадр добавит автор.')}`}
        </SectionText>
      )}
    </>
  );
}

/** How a challenge stands, in a line. */
function challengeState(thread: ChallengeThread, own: string): string {
  // The order of the tests counts: a challenge that is both finished and uncertain is still shown
  // as syncing, and one not launched gets its own line before either is looked at.
  const { uncertain, finished, launched } = challengeSummary(thread);
  if (!launched) return notLaunchedLine(thread, own);
  if (uncertain) return t('Челендж ещё синхронизируется. Попробуйте чуть позже.');
  return finished ? t('Челендж завершён') : answeredLine(thread);
}

/** Only its owner can know that it wasn't published. */
export function notLaunchedLine({ root }: ChallengeThread, own: string): string {
  return stepAuthor(root) === own
    ? t('Челендж пока не опубликован. Продолжите с сохранённого шага.')
    : t('Челендж ещё синхронизируется. Попробуйте чуть позже.');
}

function latestTime({ root, launch, completion, contributions }: ChallengeThread): number {
  // A launch or completion that is undefined counts as 0: with a root at 100 and contributions at
  // 140 and 120 the result is 140.
  const steps = [root, launch, completion, ...contributions];
  return steps.reduce((latest, step) => Math.max(latest, step?.entry.message.time ?? 0), 0);
}
