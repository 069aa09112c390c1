/*
 * Shows the complaint journal of one account as two lists: what it complained about and what
 * others complained about in it. Both lists are picked by journalRole out of the same loaded page,
 * so more loaded entries can lengthen either. The buttons call the model from useAdminUserReports,
 * and the screen is drawn from the state that comes with it. Headings, entries and the end of the
 * list need `authorized`; the loading line, the failure and the notice stand outside that
 * condition.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ServerClient } from '@/net/api/client/server-client';
import { type ModerationJournalItem, moderationReasonLabel } from '@/net/api/records/moderation';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { useAdminBack } from '../form/back-action';
import { AdminFailure, AdminPageHead, AdminSuccess } from '../form/page-parts';
import { WrittenText } from '../form/written-text';
import { ListEnd } from '../moderation/list-end';
import { personName, shortTime } from '../moderation/wording';
import type { BackSlot } from '../section-props';
import { journalEntryKey, journalRole, useAdminUserReports } from './complaint-journal-model';
import { type AdminUser, accountName } from './user-list';

type AdminUserReportsProps = { client: ServerClient; user: AdminUser; onBack: () => void; backRef: BackSlot };

/** What an account has complained about, and what others have complained about in it. */
export function AdminUserReports({ client, user, onBack, backRef }: AdminUserReportsProps) {
  const { model, state } = useAdminUserReports(client, user);
  const { authorized, loading, exporting, error, notice, page } = state;
  // Loading and exporting both lock the buttons, but only an export is reported as busy to the
  // page head and to the way back.
  const isBusy = loading || exporting;
  const leave = useAdminBack(backRef, onBack, { busy: exporting });
  const entries = (role: 'author' | 'subject') => {
    // Undefined until a page is there. Then neither the sentence for an empty list nor any card is
    // drawn, because `undefined === 0` is false.
    const items = page?.items.filter(item => journalRole(item, user) === role);
    if (items?.length === 0) {
      // A null cursor means that no further page follows, and only then may the text say that
      // there are no such complaints. If 20 entries are loaded, all of them written by this
      // account, and a cursor is left, the second list says just that the loaded ones hold none.
      const isWhole = page?.nextCursor === null;
      return (
        <SectionText style={g.small}>
          {t(isWhole ? 'Нет записей о жалобах.' : 'В загруженных записях таких жалоб нет.')}
        </SectionText>
      );
    }
    return items?.map(item => <EntryCard key={journalEntryKey(item)} entry={item} />);
  };

  return (
    <>
      <AdminPageHead title="Журнал жалоб" busy={exporting} onLeave={leave} />
      <View>
        <SectionText style={g.heading}>{accountName(user)}</SectionText>
        <SectionText selectable style={g.small}>
          {user.publicKey}
        </SectionText>
      </View>
      <Button secondary disabled={isBusy} onPress={() => void model.load()}>
        {t('Обновить')}
      </Button>
      {authorized && (
        <>
          <SectionText accessibilityRole="header" style={g.heading}>
            {t('Жалобы пользователя')}
          </SectionText>
          {entries('author')}
          <SectionText accessibilityRole="header" style={g.heading}>
            {t('Жалобы на пользователя')}
          </SectionText>
          {entries('subject')}
          {page && (
            <ListEnd
              model={model}
              hasMore={page.nextCursor !== null}
              disabled={isBusy}
              exportLabel="Скачать журнал жалоб"
            />
          )}
        </>
      )}
      {loading && <SectionText style={g.body}>{t('Загрузка…')}</SectionText>}
      <AdminFailure text={error} />
      <AdminSuccess text={notice} />
    </>
  );
}

/**
 * Names both the reporter and the target, whichever list it stands in, so a card can be read
 * without its heading.
 */
function EntryCard({ entry }: { entry: ModerationJournalItem }) {
  const { reason, createdAt, reporter, target, groupTitle, text, reportId } = entry;
  return (
    <View style={g.card}>
      <SectionText style={g.heading}>{t(moderationReasonLabel(reason))}</SectionText>
      <SectionText style={g.small}>{shortTime(createdAt)}</SectionText>
      <SectionText style={g.body}>{`${t('Автор жалобы')}: ${personName(reporter)}`}</SectionText>
      <SectionText style={g.body}>{`${t('На кого пожаловались')}: ${personName(target)}`}</SectionText>
      <SectionText style={g.small}>{`${t('Общий чат')}: ${groupTitle}`}</SectionText>
      <WrittenText text={text} />
      <SectionText selectable style={g.small}>{`ID: ${reportId}`}</SectionText>
    </View>
  );
}
