/*
 * Decides what a member sees on opening a challenge: its finished page, its relay, or a notice
 * while steps are lacking. A thread that isn't incomplete goes straight on to one of the first
 * two. Otherwise the notice offers a single action: the author of an unlaunched start without
 * conflict may take up its preparation again, anybody else may go on to what has been saved.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { stepAuthor, stepKey } from '@/model/activities/chat-steps';
import type { ChallengeAction } from '../look/button';
import { ChallengeNotice } from '../look/notice';
import { takeUpChallenge } from '../session/new-challenge';
import { FinishedPage } from './finished-page';
import { RelayPage } from './relay-page';
import { SessionPage, type ThreadProps } from './session-page';

/** A challenge of the group: who has answered, and whose turn it is; at its end the steps that can be carried on. */
export function ThreadPage(props: ThreadProps) {
  const { session, thread } = props;
  const { own } = session;
  const { saved } = session.draft;
  const [known, setKnown] = useState<string>();
  if (!thread.incomplete || known === stepKey(thread.root)) {
    return thread.completed ? <FinishedPage {...props} /> : <RelayPage {...props} />;
  }
  // Its draft was thrown away, or was left on another device.
  const isOwnStart = !thread.launch && !thread.conflict && stepAuthor(thread.root) === own;
  // Disabled while the saved draft is loading or when there is one, so a start isn't taken up
  // beside another draft.
  const action: ChallengeAction = isOwnStart
    ? {
        id: 'challenge-take-up',
        label: t('Продолжить подготовку'),
        primary: true,
        disabled: saved.isLoading || !!saved.draft,
        onPress: () => void takeUpChallenge(session, thread),
      }
    : {
        id: 'challenge-view-history',
        label: t('К списку'),
        primary: true,
        // Holding the root's key instead of a flag ties the consent to this challenge: another
        // incomplete thread shows its notice first.
        onPress: () => setKnown(stepKey(thread.root)),
      };
  const title = isOwnStart ? thread.root.packet.title : t('Челендж ещё синхронизируется. Попробуйте чуть позже.');
  const caption = isOwnStart
    ? t('Челендж пока не опубликован. Продолжите с сохранённого шага.')
    : t('Сохранённые шаги доступны для просмотра.');
  return (
    <SessionPage session={session} scene="roster" title={title} actions={[action]}>
      <ChallengeNotice kind="roster" title={title} caption={caption} />
    </SessionPage>
  );
}
