/*
 * Draws the administrators' journal from records that are already parsed, and keeps no state of
 * its own. The entries stay in the order in which they came, each with its time, its action, the
 * two parties and the time of its removal.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { actionLabel } from './journal-labels';
import type { AdminJournalPage } from './server-records';
import { formatAdminTime } from './wording';

/** All that the server abroad remembers of its administrators, and for how long. */
export function ProtectionJournal({ journal: { items, hasMore } }: { journal: AdminJournalPage }) {
  // The parser turns a missing actor or subject into an empty string, which is shown here as a
  // dash. With no entries, just the text about the term of storage is left, unless `hasMore` adds
  // its note.
  return (
    <>
      <SectionText style={g.small}>
        {t(
          'Срок хранения — 30 дней с момента действия. Это политика сервиса; GDPR не задаёт единого обязательного срока.',
        )}
      </SectionText>
      {items.map(({ id, time, event, actor, subject, expires }) => (
        <View key={id} style={g.card}>
          <SectionText style={g.label}>{`${formatAdminTime(time)} · ${t(actionLabel(event))}`}</SectionText>
          <SectionText selectable style={g.small}>
            {`${actor || '—'} · ${subject || '—'}`}
          </SectionText>
          <SectionText style={g.small}>{`${t('Удаляется')}: ${formatAdminTime(expires)}`}</SectionText>
        </View>
      ))}
      {hasMore && (
        <SectionText style={g.small}>
          {t('Показаны первые 500 записей. Полный журнал доступен в выгрузке.')}
        </SectionText>
      )}
    </>
  );
}
