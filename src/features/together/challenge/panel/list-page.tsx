import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { challengeSummary } from '@/model/activities/challenge/presentation';
import { stepKey } from '@/model/activities/chat-steps';
import { entryRef } from '@/model/activities/packet-text';
import { showAlert } from '@/platform/alert-dialog';
import { useActivityUpdateContent } from '../../frame/activity-host';
import type { ChallengeAction } from '../look/button';
import { ChallengeNotice } from '../look/notice';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRow } from '../look/row';
import { Words } from '../look/words';
import { StepStill } from '../media/step-medium';
import { DRAFT_UNREADABLE } from '../session/use-saved-draft';
import { SessionPage, type SessionProps } from './session-page';
import { ChallengeUpdates } from './updates';

/** The challenges of a group, and the way to a new one: or to the one that was begun and isn't out yet. */
export function ListPage({ session }: SessionProps) {
  useLanguage();
  const { chat, name, index, saved, started, openThread } = session;
  const { draft, isUnreadable, isLoading } = saved;
  const threads = [...index.threads.values()].filter(thread => thread !== started).reverse();
  const scene = draft ? 'draft' : 'empty';
  const title = draft ? t('Сохранённый черновик') : threads.length ? t('Наши челенджи') : name;
  useActivityUpdateContent(<ChallengeUpdates index={index} groupName={name} />);
  const discard: ChallengeAction = {
    id: 'challenge-discard',
    label: t('Очистить'),
    onPress: () =>
      showAlert(t('Удалить черновик?'), t('То, что уже отправлено, останется в чате.'), [
        { text: t('Отмена'), style: 'cancel' },
        { text: t('Очистить'), style: 'destructive', onPress: () => void session.discard() },
      ]),
  };
  const begin: ChallengeAction = {
    id: 'challenge-new',
    label: t('Новый челендж'),
    primary: true,
    disabled: isLoading,
    onPress: session.begin,
  };
  const resume: ChallengeAction | undefined = draft && {
    id: 'challenge-resume',
    label: t('Продолжить сохранённый челендж'),
    primary: true,
    onPress: () => session.resume(draft),
  };
  return (
    <SessionPage
      session={session}
      scene={scene}
      title={title}
      subtitle={title === name ? undefined : name}
      actions={resume ? [resume, discard] : isUnreadable ? [discard] : [begin]}
    >
      {!draft && !threads.length && (
        <ChallengeNotice scene="empty" title={t('Пока нет челенджей')} caption={t('Первый кадр добавит автор.')} />
      )}
      {isUnreadable && (
        <Words accessibilityRole="alert" centred>
          {t(DRAFT_UNREADABLE)}
        </Words>
      )}
      {started && (
        <PhotoFrame width={166} height={96}>
          <StepStill chat={chat} entry={started.root.entry} />
        </PhotoFrame>
      )}
      {draft && (
        <ChallengeRow
          id="challenge-saved-title"
          title={draft.plan.title}
          subtitle={started && t('Первый шаг сохранён')}
        />
      )}
      {threads.map(thread => {
        const { title, completed, total, finished, launched } = challengeSummary(thread);
        const state = finished
          ? t('Челендж завершён')
          : launched
            ? t('выполнили')
            : t('Челендж пока не опубликован. Продолжите с сохранённого шага.');
        return (
          <ChallengeRow
            key={stepKey(thread.root)}
            id={`challenge-thread-${stepKey(thread.root)}`}
            title={title}
            subtitle={`${completed} / ${total} · ${state}`}
            onPress={() => openThread(entryRef(thread.root.entry))}
          />
        );
      })}
    </SessionPage>
  );
}
