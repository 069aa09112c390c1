/*
 * Shows the task of a challenge with its rules, its author and how many have answered. Which
 * actions are offered depends on the look, with or without tabs, and on whether it is this
 * person's turn. Ending a challenge or seeing its example isn't done here: those buttons only open
 * the pages for it.
 */
import { t } from '@/core/i18n/language';
import { canContributeChallenge, canFinishChallenge } from '@/model/activities/challenge/turns';
import { stepAuthor } from '@/model/activities/chat-steps';
import { type ChallengeAction, ChallengeButton } from '../look/button';
import { useChallengeLook } from '../look/challenge-look';
import { Glyph } from '../look/glyph';
import { ChallengeRow } from '../look/row';
import { Words } from '../look/words';
import { beginAnswer } from '../session/own-step';
import { answeredLine } from './counts';
import { playAction } from './play';
import { SessionPage, type ThreadProps } from './session-page';
import { modeOf } from './setup-pages';
import { ThreadTabs } from './thread-tabs';

/** What was asked for, by whom and how. */
export function DetailsPage({ session, thread }: ThreadProps) {
  const { own, nameOf, open, back } = session;
  const { relay } = useChallengeLook();
  const { title, description, mode } = thread.root.packet;
  // The packet holds just the mode; its title and rule are looked up, and translated only when
  // drawn.
  const rules = modeOf(mode);
  const isOwnTurn = canContributeChallenge(thread, own);
  const take: ChallengeAction = {
    id: 'challenge-take',
    label: t('Добавить свой шаг'),
    primary: true,
    onPress: () => beginAnswer(session),
  };
  // Used only by a look without tabs, where it is the way back from this page.
  const relayAction: ChallengeAction = { id: 'challenge-relay', label: t('Эстафета'), onPress: back };
  // Only a look with tabs offers the own step here. On one's own turn that step comes first as the
  // primary action and playAction gets false; otherwise playAction stands alone and gets true. A
  // look without tabs shows the relay and play actions whoever's turn it is.
  const tabActions = [...(isOwnTurn ? [take] : []), playAction(session, !isOwnTurn)];
  return (
    <SessionPage
      session={session}
      scene="queue"
      title={title}
      subtitle={answeredLine(thread)}
      actions={relay.hasTabs ? tabActions : [relayAction, playAction(session, false)]}
    >
      {relay.hasTabs && <ThreadTabs session={session} />}
      <Words accessibilityRole="header" size={9.4} bold>
        {title}
      </Words>
      <Words>{description}</Words>
      <ChallengeRow
        id="challenge-detail-order"
        title={t(rules.title)}
        subtitle={t(rules.rule)}
        leading={<Glyph name="list" />}
      />
      <Words>{answeredLine(thread)}</Words>
      <Words>{nameOf(stepAuthor(thread.root))}</Words>
      {thread.example && (
        <ChallengeButton
          id="challenge-example"
          label={t('Посмотреть пример')}
          isSmall
          onPress={() => open('example')}
        />
      )}
      {canFinishChallenge(thread, own) && (
        <ChallengeButton id="challenge-finish" label={t('Завершить челендж')} isSmall onPress={() => open('finish')} />
      )}
    </SessionPage>
  );
}
