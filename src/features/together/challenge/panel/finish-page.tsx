/*
 * Asks for a confirmation before a challenge is ended early, and shows how far it has come. The
 * look decides how the question appears: with its buttons on the card or in the actions of the
 * page, and with or without a dimmed backdrop. Confirming hands over to finishEarly; this page
 * sends nothing itself.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { canFinishChallenge } from '@/model/activities/challenge/turns';
import { type ChallengeAction, ChallengeButton } from '../look/button';
import { useChallengeLook, useUnits } from '../look/challenge-look';
import { ChallengePageHeading } from '../look/heading';
import { ChallengeNotice } from '../look/notice';
import { ChallengeRoad } from '../look/road';
import { Words } from '../look/words';
import { finishEarly } from '../session/own-step';
import { answeredLine } from './counts';
import { SessionPage, type ThreadProps } from './session-page';

/** Asks whether the challenge is to end before everybody has answered. */
export function FinishPage({ session, thread }: ThreadProps) {
  const { own, back } = session;
  // While work is going on both buttons are disabled, so a second press can't start the ending
  // again.
  const { isBusy } = session.work;
  const { finish: dress, paperInk } = useChallengeLook();
  const unit = useUnits();
  const title = t('Завершить раньше?');
  // Built once for two possible places. With hasButtonsOnCard the page gets an empty list and the
  // card draws them, otherwise the page does, so they never appear twice. The confirming one also
  // asks canFinishChallenge on each render, since the thread may change while the question is
  // open.
  const actions: ChallengeAction[] = [
    { id: 'challenge-finish-cancel', label: t('Назад'), disabled: isBusy, onPress: back },
    {
      id: 'challenge-finish-confirm',
      label: t('Завершить'),
      primary: true,
      disabled: isBusy || !canFinishChallenge(thread, own),
      onPress: () => void finishEarly(session),
    },
  ];
  return (
    <SessionPage
      session={session}
      scene="finish"
      title={title}
      isQuestion
      actions={dress.hasButtonsOnCard ? [] : actions}
      backdrop={dress.hasBackdrop && <Backdrop />}
    >
      <View style={dress.hasButtonsOnCard && styles.middle}>
        <ChallengeNotice
          kind="finish"
          title={title}
          caption={answeredLine(thread)}
          onClose={dress.hasBackdrop ? back : undefined}
        >
          <ChallengeRoad total={thread.participants.length} done={thread.contributions.length} />
          <Words centred colour={paperInk}>
            {t('Сохранённые шаги доступны для просмотра.')}
          </Words>
          {dress.hasButtonsOnCard && (
            <View style={[styles.row, { gap: unit(4) }]}>
              {actions.map(action => (
                <ChallengeButton key={action.id} {...action} isShared />
              ))}
            </View>
          )}
        </ChallengeNotice>
      </View>
    </SessionPage>
  );
}

/** The page from which one came, as if it went on behind the question. */
function Backdrop() {
  // Mere decoration: it is hidden from screen readers and takes no touches, so only the question
  // in front can be heard or pressed.
  return (
    <View aria-hidden importantForAccessibility="no-hide-descendants" style={styles.backdrop}>
      <ChallengePageHeading scene="empty" title="" />
      <View style={styles.veil} />
    </View>
  );
}

/**
 * The veil fills the same area as the backdrop and is drawn after the heading, which is why it
 * darkens it.
 */
const styles = StyleSheet.create({
  middle: { flexGrow: 1, justifyContent: 'center' },
  row: { flexDirection: 'row', alignSelf: 'stretch' },
  backdrop: { position: 'absolute', top: 0, left: 0, right: 0, bottom: 0, pointerEvents: 'none' },
  veil: { position: 'absolute', top: 0, left: 0, right: 0, bottom: 0, backgroundColor: '#00000080' },
});
