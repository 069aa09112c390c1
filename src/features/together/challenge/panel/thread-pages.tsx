/*
 * Leads a member through a challenge of the group, from the relay with its participants to the
 * details and the question of ending it early. A thread in doubt is held back by a notice until
 * the member chooses to see it anyway. Who may answer or finish is asked of the model on each
 * render, so the pages follow the thread as it changes. Moving between pages, answering and
 * finishing go through the session, and a step is picked in its playback before the viewer opens.
 */
import { useState } from 'react';
import { FlatList, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { canContributeChallenge, canFinishChallenge } from '@/model/activities/challenge/steps';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import { AvatarPicture } from '@/ui/kit/people/avatar-picture';
import { type ChallengeAction, ChallengeButton } from '../look/button';
import { useChallengeLook, useUnits } from '../look/challenge-look';
import { ChallengeNotice } from '../look/notice';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRoad } from '../look/road';
import { ChallengeRow } from '../look/row';
import { Words } from '../look/words';
import { StepStill } from '../media/step-medium';
import { hasAnswered } from '../sending/send-challenge';
import type { ChallengeSession } from '../session/use-challenge-session';
import { FinishedPage } from './carry-pages';
import { answeredLine } from './counts';
import { SessionPage, type ThreadProps } from './session-page';
import { modeOf } from './setup-pages';

/** A challenge of the group: who has answered, and whose turn it is; at its end the steps that can be carried on. */
export function ThreadPage(props: ThreadProps) {
  useLanguage();
  const { session, thread } = props;
  const [known, setKnown] = useState<string>();
  // One of the three is enough to hold the page back, even for a completed thread. Pressing the
  // button clears none of them; it only lets this root's key pass the test below.
  const isDoubtful = thread.incomplete || thread.conflict || thread.membersChanged;
  if (!isDoubtful || known === stepKey(thread.root)) {
    return thread.completed ? <FinishedPage {...props} /> : <RelayPage {...props} />;
  }
  // A change of members is tested first, so it wins over the general line when the thread is
  // incomplete or in conflict as well.
  const title = thread.membersChanged
    ? t('Состав чата изменился')
    : t('Челендж ещё синхронизируется. Попробуйте чуть позже.');
  const view: ChallengeAction = {
    id: 'challenge-view-history',
    label: t('К списку'),
    primary: true,
    onPress: () => setKnown(stepKey(thread.root)),
  };
  return (
    <SessionPage session={session} scene="roster" title={thread.root.packet.title} actions={[view]}>
      <ChallengeNotice scene="roster" title={title} caption={t('Сохранённые шаги доступны для просмотра.')} />
    </SessionPage>
  );
}

/**
 * The turn is asked for first, so a member who may answer now is told so even if they began the
 * challenge. Next come those whose step is in the chain; the rest are split into participants who
 * still wait and onlookers who aren't in `participants`.
 */
function ownState(thread: ChallengeThread, own: string): string {
  if (canContributeChallenge(thread, own)) return t('Ваш ход');
  if (stepAuthor(thread.root) === own || hasAnswered(thread, own)) return t('Твой шаг уже в цепочке');
  return t(thread.participants.includes(own) ? 'Ждём твоей очереди' : 'Посмотри, как растёт наша цепочка');
}

/**
 * Sets `isPlaying` in either case: a pressed person opens paused even if playback was running
 * before, while the play action passes true. Both are set before the page opens, since the viewer
 * takes its step from playback.
 */
const viewer = (session: ChallengeSession, place: number, isPlaying = false) => {
  session.playback.show(place);
  session.playback.setPlaying(isPlaying);
  session.open('viewer');
};

function RelayPage({ session, thread }: ThreadProps) {
  useLanguage();
  const { own, answer } = session;
  const { contributions, participants, root } = thread;
  const unit = useUnits();
  const isOwnTurn = canContributeChallenge(thread, own);
  // Places count from 0: with contributions by A and then B, A gives 0, B gives 1, and a
  // participant C who hasn't answered gives undefined. If an author occurred twice, the later
  // place would stand.
  const places = new Map(contributions.map((step, place) => [stepAuthor(step), place]));
  const take: ChallengeAction = {
    id: 'challenge-take',
    label: t('Добавить свой шаг'),
    primary: true,
    onPress: answer,
  };
  // On the member's own turn adding a step is the primary action and this one comes second;
  // otherwise it is primary and stands alone.
  const play: ChallengeAction = {
    id: 'challenge-play',
    label: t('Смотреть цепочку'),
    primary: !isOwnTurn,
    onPress: () => viewer(session, 0, true),
  };
  return (
    <SessionPage
      session={session}
      scene="queue"
      title={root.packet.title}
      subtitle={`${answeredLine(thread)} · ${ownState(thread, own)}`}
      isFixed
      actions={isOwnTurn ? [take, play] : [play]}
    >
      <ChallengeRoad total={participants.length} done={contributions.length} />
      <FlatList
        testID="challenge-viewer-roster"
        data={participants}
        keyExtractor={key => key}
        initialNumToRender={8}
        maxToRenderPerBatch={8}
        windowSize={3}
        style={styles.list}
        contentContainerStyle={{ gap: unit(3) }}
        renderItem={({ item }) => (
          <Participant session={session} thread={thread} person={item} place={places.get(item)} />
        )}
      />
      <Pressable
        testID="challenge-details"
        accessibilityRole="button"
        onPress={() => session.open('details')}
        style={styles.details}
      >
        <Words style={{ textDecorationLine: 'underline' }}>{t('Детали')}</Words>
      </Pressable>
    </SessionPage>
  );
}

type ParticipantProps = ThreadProps & {
  person: string;
  /** Of their step. */
  place: number | undefined;
};

/**
 * A row leads somewhere in two cases: a person who has answered opens the viewer at their step,
 * and the member's own row starts an answer when it is their turn. Other rows get no press
 * handler.
 */
function Participant({ session, thread, person, place }: ParticipantProps) {
  useLanguage();
  const { chat, own, nameOf, photoOf, answer, isBusy } = session;
  const unit = useUnits();
  const isOwnTurn = person === own && canContributeChallenge(thread, own);
  // 0 is a valid place, that of the first step, hence the comparison with undefined instead of a
  // test for truth; it reads as step 1.
  const state = place === undefined ? (isOwnTurn ? t('Ваш ход') : t('Ожидает')) : `${t('Шаг')} ${place + 1}`;
  return (
    <ChallengeRow
      id={`challenge-queue-person-${person}`}
      title={nameOf(person)}
      subtitle={state}
      leading={<AvatarPicture name={nameOf(person)} photo={photoOf(person)} size={unit(22)} />}
      trailing={
        place !== undefined && (
          <PhotoFrame width={44} height={30}>
            <StepStill chat={chat} entry={thread.contributions[place]!.entry} />
          </PhotoFrame>
        )
      }
      isSelected={isOwnTurn}
      disabled={isBusy}
      onPress={place !== undefined ? () => viewer(session, place) : isOwnTurn ? answer : undefined}
    />
  );
}

/** What was asked for, by whom and how. */
export function DetailsPage({ session, thread }: ThreadProps) {
  useLanguage();
  const { own, nameOf, open, back } = session;
  const { title, description, mode } = thread.root.packet;
  // Title and rule of the mode come as texts still to be translated, so both go through `t` below.
  const rules = modeOf(mode);
  return (
    <SessionPage
      session={session}
      scene="queue"
      title={t('Детали')}
      subtitle={answeredLine(thread)}
      actions={[{ id: 'challenge-relay', label: t('Эстафета'), onPress: back }]}
    >
      <Words accessibilityRole="header" size={9.4} bold>
        {title}
      </Words>
      <Words>{description}</Words>
      <ChallengeRow id="challenge-detail-order" title={t(rules.title)} subtitle={t(rules.rule)} />
      <Words>{nameOf(stepAuthor(thread.root))}</Words>
      {thread.example && (
        <ChallengeButton id="challenge-example" label={t('Посмотреть пример')} onPress={() => open('example')} />
      )}
      {canFinishChallenge(thread, own) && (
        <ChallengeButton id="challenge-finish" label={t('Завершить челендж')} onPress={() => open('finish')} />
      )}
    </SessionPage>
  );
}

/** Asks whether the challenge is to end before everybody has answered. */
export function FinishPage({ session, thread }: ThreadProps) {
  useLanguage();
  // The details offer finishing only to those who may finish. The same test disables the
  // confirming button here, as the thread can change while the question stands open.
  const { own, back, finish } = session;
  const title = t('Завершить раньше?');
  return (
    <SessionPage
      session={session}
      scene="finish"
      title={title}
      isQuestion
      actions={[
        { id: 'challenge-finish-cancel', label: t('Назад'), onPress: back },
        {
          id: 'challenge-finish-confirm',
          label: t('Завершить'),
          primary: true,
          disabled: !canFinishChallenge(thread, own),
          onPress: () => void finish(),
        },
      ]}
    >
      <View style={styles.middle}>
        <ChallengeNotice scene="finish" title={title} caption={answeredLine(thread)}>
          <ChallengeRoad total={thread.participants.length} done={thread.contributions.length} />
          <FinishedNote />
        </ChallengeNotice>
      </View>
    </SessionPage>
  );
}

function FinishedNote() {
  useLanguage();
  const { paperInk } = useChallengeLook();
  return (
    <Words centred colour={paperInk}>
      {t('Сохранённые шаги доступны для просмотра.')}
    </Words>
  );
}

const styles = StyleSheet.create({
  list: { flex: 1, minHeight: 140 },
  details: { alignSelf: 'flex-end', minWidth: 44, minHeight: 44, alignItems: 'center', justifyContent: 'center' },
  middle: { flexGrow: 1, justifyContent: 'center' },
});
