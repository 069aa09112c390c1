/*
 * Lists the challenges of a group under a single main action, which either begins a new one or
 * resumes the saved draft. The session supplies both the index of threads and the state of the
 * draft, and the draft decides the heading, the action and whether the part about it appears. A
 * press on a row opens that thread by a reference to its root entry.
 */
import { t } from '@/core/i18n/language';
import { challengeSummary } from '@/model/activities/challenge/presentation';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { stepKey } from '@/model/activities/chat-steps';
import { entryRef } from '@/model/activities/packet-text';
import { showAlert } from '@/platform/alert-dialog';
import { type ChallengeAction, ChallengeButton } from '../look/button';
import { Glyph } from '../look/glyph';
import { ChallengeNotice } from '../look/notice';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRow } from '../look/row';
import { Words } from '../look/words';
import { StepStill } from '../media/step-medium';
import { beginChallenge, resumeChallenge } from '../session/new-challenge';
import { openThread } from '../session/use-challenge-session';
import { DRAFT_UNREADABLE } from '../session/use-saved-draft';
import { SessionPage, type SessionProps } from './session-page';
import { notLaunchedLine, useChallengeUpdates } from './updates';

/** The challenges of a group, and the way to a new one: or to the one that was begun and isn't out yet. */
export function ListPage({ session }: SessionProps) {
  const { name, index } = session;
  const { draft, started, isUnreadable, isLoading } = session.draft.saved;
  // The thread that belongs to the draft is left out, because SavedDraft shows it. It is compared
  // by identity, so `started` has to be the very object that the index holds. A Map keeps the
  // order of insertion, so reversing puts the thread added last on top; the index itself stays
  // untouched, as filter has made a new array.
  const threads = [...index.threads.values()].filter(thread => thread !== started).reverse();
  // A draft takes precedence over the list, but only for the heading: with a draft and three other
  // threads the scene is 'draft', and the three rows are still drawn.
  const [scene, title] = draft
    ? (['draft', t('Сохранённый черновик')] as const)
    : threads.length
      ? (['list', t('Наши челенджи')] as const)
      : (['empty', t('Пока нет челенджей')] as const);
  useChallengeUpdates(session);
  // Disabled until the saved draft has been loaded, as before that nobody knows whether there is
  // one to resume. One that can't be read has to be discarded first.
  const begin: ChallengeAction = {
    id: 'challenge-new',
    label: t('Новый челендж'),
    primary: true,
    disabled: isLoading || isUnreadable,
    onPress: () => beginChallenge(session),
  };
  // Undefined without a draft, and then `resume ?? begin` falls back to beginning, so the page has
  // exactly one action.
  const resume: ChallengeAction | undefined = draft && {
    id: 'challenge-resume',
    label: t('Продолжить сохранённый челендж'),
    primary: true,
    onPress: () => resumeChallenge(session, draft),
  };
  return (
    <SessionPage session={session} scene={scene} title={title} subtitle={name} actions={[resume ?? begin]}>
      {scene === 'empty' && <ChallengeNotice kind="empty" title={title} caption={t('Первый кадр добавит автор.')} />}
      {isUnreadable && (
        <Words accessibilityRole="alert" centred>
          {t(DRAFT_UNREADABLE)}
        </Words>
      )}
      <SavedDraft session={session} />
      {threads.map(thread => (
        <ChallengeRow
          key={stepKey(thread.root)}
          id={`challenge-thread-${stepKey(thread.root)}`}
          title={thread.root.packet.title}
          subtitle={stateOf(thread, session.own)}
          onPress={() => openThread(session, entryRef(thread.root.entry))}
        />
      ))}
    </SessionPage>
  );
}

function stateOf(thread: ChallengeThread, own: string): string {
  const { completed, total, finished, launched } = challengeSummary(thread);
  // Being finished outweighs being launched. A launched, unfinished thread with 2 of 5 completed
  // reads as “2 / 5 · выполнили”; one that wasn't launched gets a line that also depends on who is
  // looking.
  const state = finished ? t('Челендж завершён') : launched ? t('выполнили') : notLaunchedLine(thread, own);
  return `${completed} / ${total} · ${state}`;
}

/** One that can't be read can be thrown away as well: else nothing new could ever begin here. */
function SavedDraft({ session }: SessionProps) {
  const { chat, work } = session;
  const { saved } = session.draft;
  const { draft, started, isUnreadable } = saved;
  // If the draft is merely unreadable there is no title to show, but the button for discarding it
  // still appears.
  if (!draft && !isUnreadable) return null;
  // Discarding is asked about first, and the removal then runs through `work.perform`; the button
  // is disabled while the session is busy. What has already been sent stays in the chat, as the
  // question says.
  return (
    <>
      {started && (
        <PhotoFrame>
          <StepStill chat={chat} entry={started.root.entry} />
        </PhotoFrame>
      )}
      {draft && (
        <ChallengeRow
          id="challenge-saved-title"
          title={draft.plan.title}
          leading={<Glyph name="clapper" />}
          isCompact
        />
      )}
      {started && (
        <ChallengeRow
          id="challenge-saved-state"
          title={t('Первый шаг сохранён')}
          leading={<Glyph name="check" />}
          isCompact
        />
      )}
      <ChallengeButton
        id="challenge-discard"
        label={t('Очистить')}
        isSmall
        disabled={work.isBusy}
        onPress={() =>
          showAlert(t('Удалить черновик?'), t('То, что уже отправлено, останется в чате.'), [
            { text: t('Отмена'), style: 'cancel' },
            { text: t('Очистить'), style: 'destructive', onPress: () => void work.perform(saved.remove) },
          ])
        }
      />
    </>
  );
}
