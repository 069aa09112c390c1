/*
 * Shows a running challenge as a list of its participants, with the steps done so far and a way to
 * add the own one. The page works out whether it is the user's turn and then picks one spot to ask
 * for the step: the own row, a button under the list, or the page's main action. Whichever it is,
 * the press ends in `beginAnswer`. The list matches people to their steps and scrolls to the
 * author of the step selected in the playback.
 */
import { useEffect, useRef } from 'react';
import { FlatList, Pressable, StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { canContributeChallenge } from '@/model/activities/challenge/turns';
import { stepAuthor } from '@/model/activities/chat-steps';
import { type ChallengeAction, ChallengeButton } from '../look/button';
import { useChallengeLook, useUnits } from '../look/challenge-look';
import { ChallengeRoad } from '../look/road';
import { Words } from '../look/words';
import { hasAnswered } from '../sending/send-challenge';
import { beginAnswer } from '../session/own-step';
import { answeredLine } from './counts';
import { Participant } from './participant';
import { playAction } from './play';
import { SessionPage, type ThreadProps } from './session-page';
import { ThreadTabs } from './thread-tabs';

/** In a longer list the own row is easily missed: then the page asks for the step as well. */
const SHORT_LIST = 8;

/** Who has answered, and whose turn it is. */
export function RelayPage({ session, thread }: ThreadProps) {
  const { own, work } = session;
  const answer = () => beginAnswer(session);
  const { relay } = useChallengeLook();
  const { contributions, participants, root } = thread;
  const isOwnTurn = canContributeChallenge(thread, own);
  // Eight participants still leave the request to the own row; with nine it becomes an action of
  // the page. A look with tabs never uses the row, as it has its own button under the list.
  const asksInRow = !relay.hasTabs && participants.length <= SHORT_LIST;
  const take: ChallengeAction = { id: 'challenge-take', label: t('Добавить свой шаг'), primary: true, onPress: answer };
  // Playing is the primary action only while the user has no step to add. With tabs it gives way
  // altogether during an own turn, so that the button under the list stands alone.
  const actions = relay.hasTabs && isOwnTurn ? [] : [playAction(session, !isOwnTurn)];
  return (
    <SessionPage
      session={session}
      scene="queue"
      title={root.packet.title}
      subtitle={`${answeredLine(thread)} · ${ownState(thread, own)}`}
      isFixed
      progress={<ChallengeRoad total={participants.length} done={contributions.length} />}
      actions={isOwnTurn && !relay.hasTabs && !asksInRow ? [take, ...actions] : actions}
    >
      {relay.hasTabs && <ThreadTabs session={session} />}
      <People session={session} thread={thread} asksInRow={asksInRow} />
      {relay.hasTabs ? (
        isOwnTurn && (
          <ChallengeButton
            id="challenge-take"
            label={t('Добавить шаг')}
            icon="camera"
            disabled={work.isBusy}
            onPress={answer}
          />
        )
      ) : (
        <Pressable
          testID="challenge-details"
          accessibilityRole="button"
          onPress={() => session.open('details')}
          style={styles.details}
        >
          <Words style={{ textDecorationLine: 'underline' }}>{t('Детали')}</Words>
        </Pressable>
      )}
    </SessionPage>
  );
}

/**
 * Tried from the most pressing case down. Whoever began the challenge counts as having a step
 * through the root, without `hasAnswered` being asked. At the end, those still present are told to
 * wait and others are addressed as onlookers.
 */
function ownState(thread: ChallengeThread, own: string): string {
  if (canContributeChallenge(thread, own)) return t('Ваш ход');
  if (stepAuthor(thread.root) === own || hasAnswered(thread, own)) return t('Твой шаг уже в цепочке');
  return t(thread.present.includes(own) ? 'Ждём твоей очереди' : 'Посмотри, как растёт наша цепочка');
}

/** Opens where the step is that was looked at last. */
function People({ session, thread, asksInRow }: ThreadProps & { asksInRow: boolean }) {
  const { participants, contributions } = thread;
  const { selected } = session.playback;
  const unit = useUnits();
  const list = useRef<FlatList<string>>(null);
  // Turns the steps into a lookup by author, so that each row needn't search the list: steps by C
  // and A give C 0 and A 1. Whoever is not in it gets `undefined`, which `Participant` reads as
  // not done.
  const places = new Map(contributions.map((step, place) => [stepAuthor(step), place]));
  // Gives 0 when nothing is selected and -1 when the author is no longer among the participants.
  // Neither scrolls, so the list stays at its top.
  const index = selected ? participants.indexOf(stepAuthor(selected)) : 0;
  useEffect(() => {
    // Far rows may not be measured yet, and then this call fails. The list's failure handler jumps
    // to an estimate instead: with rows of 60 on average, index 20 leads to 1200.
    if (index > 0) list.current?.scrollToIndex({ index, viewPosition: 0.5, animated: false });
  }, [index]);
  return (
    <FlatList
      ref={list}
      testID="challenge-viewer-roster"
      data={participants}
      keyExtractor={key => key}
      initialNumToRender={8}
      maxToRenderPerBatch={8}
      windowSize={3}
      onScrollToIndexFailed={({ averageItemLength }) =>
        list.current?.scrollToOffset({ offset: averageItemLength * index, animated: false })
      }
      style={styles.list}
      contentContainerStyle={{ gap: unit(3) }}
      renderItem={({ item }) => (
        <Participant session={session} thread={thread} person={item} place={places.get(item)} asksInRow={asksInRow} />
      )}
    />
  );
}

/**
 * The list takes the height that is left on the page but keeps at least 140, so it can't be
 * squeezed to nothing. The underlined word gets an area of 44 by 44 to touch.
 */
const styles = StyleSheet.create({
  list: { flex: 1, minHeight: 140 },
  details: { alignSelf: 'flex-end', minWidth: 44, minHeight: 44, alignItems: 'center', justifyContent: 'center' },
});
