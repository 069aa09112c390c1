import type { ComponentProps, ReactNode } from 'react';
import { t } from '@/core/i18n/language';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { SAVED } from '../../shared/use-held-up';
import { useChallengeLook } from '../look/challenge-look';
import { ChallengePage } from '../look/page';
import { Words } from '../look/words';
import type { ChallengeSession } from '../session/use-challenge-session';

export type SessionProps = { session: ChallengeSession };
export type ThreadProps = SessionProps & { thread: ChallengeThread };

type SessionPageProps = SessionProps & ComponentProps<typeof ChallengePage> & { children?: ReactNode };

/** Who was chosen for a new challenge, and can't take part any more. */
export function GoneNote({ session: { draft, nameOf } }: SessionProps) {
  const gone = draft.gone.map(nameOf);
  if (!gone.length) return null;
  return (
    <Words accessibilityRole="alert" centred>
      {t('Больше не в чате: {0}', [gone.join(', ')])}
    </Words>
  );
}

/** What is being done, or still waits. */
function workOf({ draft, work, isHeldUp }: ChallengeSession): string | undefined {
  if (draft.saved.isLoading) return t('Восстанавливаем сохранённый шаг…');
  if (work.isBusy) return work.progress ? `${t('Отправляем')} · ${work.progress}` : t('Готовим медиа…');
  return isHeldUp ? t(SAVED) : undefined;
}

/** A page of the open challenge: it says what is being done, and what went wrong. Meanwhile nothing else can be begun. */
export function SessionPage({ session, children, actions, ...page }: SessionPageProps) {
  const { alarm } = useChallengeLook();
  const { isBusy, error } = session.work;
  const work = workOf(session);
  return (
    <ChallengePage {...page} actions={actions?.map(action => ({ ...action, disabled: isBusy || !!action.disabled }))}>
      {children}
      {work && (
        <Words accessibilityLiveRegion="polite" centred>
          {work}
        </Words>
      )}
      {error !== '' && (
        <Words accessibilityRole="alert" centred bold colour={alarm}>
          {t(error)}
        </Words>
      )}
    </ChallengePage>
  );
}
