/*
 * Draws the whole moderation page from the model's state: the alerts, the filter, the queue, and
 * the chosen report with its decision. Presses go to the model and come back as a new state; only
 * the text of the key field is kept here. Actions that would replace the chosen report pass
 * through `guarded`, which protects an unsaved draft, while refreshing and loading further pages
 * leave the draft alone and call the model directly.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { isHex } from '@/basics/record-checks';
import { t } from '@/core/i18n/language';
import type { ServerClient } from '@/net/api/client/server-client';
import { moderationReasonLabel } from '@/net/api/records/moderation';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { discardAdmin, useAdminBack } from '../form/back-action';
import { AdminChoices, AdminField } from '../form/fields';
import { AdminFailure, AdminSuccess } from '../form/page-parts';
import type { BackSlot } from '../section-props';
import { ActionRow } from './action-row';
import { alertCard } from './alert-card';
import { ListEnd } from './list-end';
import { type AdminModerationState, useAdminModeration } from './moderation-model';
import { ReportCard } from './report-card';
import { personName, queueLabel, shortTime, statusLabels, statusOptions } from './wording';

type AdminModerationProps = { client: ServerClient; onBack: () => void; backRef: BackSlot };

/** Where administrators decide about complaints. */
export function AdminModeration({ client, onBack, backRef }: AdminModerationProps) {
  // The model lives as long as `client` is the same object; another one starts over with an empty
  // queue and the filter `open`.
  const { model, state } = useAdminModeration(client);
  // Without `authorized` only the frame remains: the way back, the refresh button, and the
  // messages. `selected` and `detail` together give three cases: nothing chosen shows a hint, a
  // choice without detail shows a button that reads as loading or offers a retry, and a detail
  // shows the card.
  const { authorized, filter, page, alerts, selected, detail, loading, alertsLoading, detailLoading } = state;
  // The same condition as in the model, which checks it again by itself; here it greys out the
  // controls.
  const isHeld = state.saving || state.exporting;
  // Stops what must wait for a running load, such as refreshing, further pages and the export.
  // Choosing a filter or a report needs only `isHeld`, because these take over from older work
  // instead of waiting for it.
  const isBusy = isHeld || loading || alertsLoading;
  // What is typed, which may differ from `filter.user`, the key the queue was really asked for.
  // Typing alone loads nothing.
  const [userKey, setUserKey] = useState('');
  // Spaces around a pasted key and capital letters are forgiven; the button opens once `isHex`
  // accepts the result with length 64.
  const typedKey = userKey.trim().toLowerCase();
  // `dirty` is no part of the snapshot, but it is worked out from it, and each edit renders the
  // page again, so the value handed over here is current.
  const leave = useAdminBack(backRef, onBack, { dirty: model.dirty, busy: isHeld });

  /** A decision that isn't saved yet goes only when the administrator says so. */
  const guarded = (action: () => void) => {
    // Has to come first: during a save the draft still differs from the report, and the question
    // about discarding would come up for a decision that is on its way.
    if (isHeld) return;
    if (model.dirty) discardAdmin(action);
    else action();
  };
  // Used by the alert cards, the key field and the people on the report card. It widens the status
  // to `all`, so that decided complaints about or by somebody are found too; an empty `user` lifts
  // the key but leaves `all` in force.
  const filterBy = (user: string) =>
    guarded(() => {
      // Inside `guarded`, so the field keeps its text if the draft isn't given up.
      setUserKey(user);
      void model.setFilter({ status: 'all', user });
    });
  // Takes the key in force, not the one being typed, so a half-written key never gets into a
  // request.
  const filterByStatus = (status: AdminModerationState['filter']['status']) =>
    guarded(() => void model.setFilter({ status, user: filter.user }));

  return (
    <>
      <Button secondary disabled={isHeld} onPress={leave}>
        {t('Вернуться к поддержке')}
      </Button>
      <SectionText accessibilityRole="header" style={g.title}>
        {t('Жалобы на участников')}
      </SectionText>
      <SectionText style={g.small}>
        {t('Четыре разных автора за 30 дней — повод для проверки. Блокировка только по решению администратора.')}
      </SectionText>
      <Button secondary disabled={isBusy} onPress={() => void model.load()}>
        {t('Обновить')}
      </Button>
      {authorized && (
        <>
          <SectionText accessibilityRole="header" style={g.heading}>
            {t('Нужна проверка')}
          </SectionText>
          {alerts?.items.map(({ target, authors, lastAt }) => (
            <View key={target.accountId ?? target.publicKey} style={[g.card, alertCard]}>
              <SectionText style={g.heading}>{personName(target)}</SectionText>
              <SectionText style={g.body}>{t('Разных авторов: {0}', [authors])}</SectionText>
              <SectionText style={g.small}>{t('Последняя жалоба: {0}', [shortTime(lastAt)])}</SectionText>
              <Button compact secondary disabled={isHeld} onPress={() => filterBy(target.publicKey)}>
                {t('Все жалобы')}
              </Button>
            </View>
          ))}
          {alerts?.items.length === 0 && <SectionText style={g.small}>{t('Предупреждений пока нет.')}</SectionText>}
          {alerts?.nextCursor && (
            <Button compact secondary disabled={isBusy} onPress={() => void model.moreAlerts()}>
              {t('Показать ещё')}
            </Button>
          )}

          <AdminChoices
            label="Статус рассмотрения"
            value={filter.status}
            options={[...statusOptions, ['all', 'Все жалобы']]}
            onChange={filterByStatus}
            disabled={isHeld}
          />
          <AdminField
            label="Автор / получатель жалобы"
            value={userKey}
            onChange={setUserKey}
            limit={64}
            disabled={isHeld}
          />
          <ActionRow>
            <Button compact secondary disabled={isHeld || !isHex(typedKey, 64)} onPress={() => filterBy(typedKey)}>
              {t('Применить фильтр')}
            </Button>
            <Button compact secondary disabled={isHeld || filter.user === ''} onPress={() => filterBy('')}>
              {t('Сбросить фильтр')}
            </Button>
          </ActionRow>
          {filter.user !== '' && (
            <SectionText selectable style={g.small}>{`${t('Ключ пользователя')}: ${filter.user}`}</SectionText>
          )}

          {page?.items.map(({ id, target, reason, updatedAt, status }) => (
            <Button key={id} secondary disabled={isHeld} onPress={() => guarded(() => void model.select(id))}>
              {queueLabel(
                personName(target),
                t(moderationReasonLabel(reason)),
                shortTime(updatedAt),
                t(statusLabels[status]),
              )}
            </Button>
          ))}
          {page?.items.length === 0 && <SectionText style={g.small}>{t('Жалоб пока нет.')}</SectionText>}
          {page && (
            <ListEnd
              model={model}
              hasMore={page.nextCursor !== null}
              disabled={isBusy}
              exportLabel="Скачать показанные жалобы"
            />
          )}

          {selected === '' && <SectionText style={g.small}>{t('Выберите жалобу из очереди.')}</SectionText>}
          {selected !== '' && !detail && (
            <Button secondary disabled={detailLoading} onPress={() => void model.select(selected)}>
              {t(detailLoading ? 'Загрузка…' : 'Повторить загрузку')}
            </Button>
          )}
          {detail && <ReportCard model={model} state={state} detail={detail} onFilter={filterBy} />}
        </>
      )}
      {loading && <SectionText style={g.small}>{t('Загрузка…')}</SectionText>}
      <AdminSuccess text={state.notice} />
      <AdminFailure text={state.error} />
    </>
  );
}
