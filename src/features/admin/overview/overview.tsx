/*
 * Shows one of two views of a server, chosen by `minimal`: the full figures, or just the journal
 * of its administrators. Both reads are set up on each render, but the one that doesn't apply
 * yields undefined without asking the server, so its part of the page stays out. A reply goes
 * through its parser before it reaches the figures or the journal below. The chosen number of
 * hours drives the read, the charts and the export alike.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { shareAdminJSON } from '../export-file';
import { useAdminBack } from '../form/back-action';
import { AdminChoices } from '../form/fields';
import { AdminFailure, AdminPageHead } from '../form/page-parts';
import { useAdminRead } from '../form/periodic-read';
import type { AdminSectionProps } from '../section-props';
import { ProtectionJournal } from './protection-journal';
import { ServerFigures } from './server-figures';
import { parseJournal, parseOverview } from './server-records';

/**
 * Both reads are given this as their period: 15 seconds.
 */
const PERIOD_MS = 15_000;

/** How the server does. Of the one abroad only the journal of its administrators is kept. */
export function AdminOverviewPanel({ client, minimal, onBack, backRef }: AdminSectionProps) {
  // Kept as a number for the requests and the charts. The choices below work with strings, so it
  // is turned into '24' and back.
  const [hours, setHours] = useState(24);
  const { isBusy, run } = useTask();
  const [failure, say] = useNotice();
  // The read closes over `hours`, so it has to stand among the dependencies; otherwise the figures
  // would go on being those of the former period.
  const overview = useAdminRead(
    async () => (minimal ? undefined : parseOverview(await client.adminOverview(hours))),
    [client, minimal, hours],
    PERIOD_MS,
  );
  // The mirror image of the read above: it asks only when `minimal` is set. The journal takes no
  // period, so `hours` plays no part.
  const journal = useAdminRead(
    async () => (minimal ? parseJournal(await client.adminJournal()) : undefined),
    [client, minimal],
    PERIOD_MS,
  );
  const leave = useAdminBack(backRef, onBack, { busy: isBusy });
  // The export is fetched whole before it is shared, and covers the same hours as the figures on
  // the page. The minimal one has no period. Failures go to `say`, which fills the notice under
  // the button.
  const save = () =>
    run(async () => {
      if (minimal) await shareAdminJSON('rivu-eea-journal', await client.adminJournalExport());
      else await shareAdminJSON('rivu-metadata', await client.adminExport(hours));
    }, say);
  return (
    <>
      <AdminPageHead
        title={minimal ? 'Журнал защиты администрирования' : 'Пользователи, трафик и состояние сервера'}
        busy={isBusy}
        onLeave={leave}
      />
      {!minimal && (
        <AdminChoices
          label="Период"
          value={String(hours)}
          options={[
            ['1', 'Час'],
            ['24', 'Сутки'],
            ['168', 'Неделя'],
            ['720', '30 дней'],
          ]}
          disabled={isBusy}
          onChange={chosen => setHours(Number(chosen))}
        />
      )}
      <Button secondary disabled={isBusy} onPress={() => void save()}>
        {t(isBusy ? 'Готовим журнал…' : minimal ? 'Скачать минимальный журнал (JSON)' : 'Скачать журнал (JSON)')}
      </Button>
      {failure && <AdminFailure key={failure.id} text={failure.text} />}
      <Button
        secondary
        onPress={() => {
          // Both can be refreshed without looking at `minimal`, since one of them merely yields
          // undefined again.
          overview.refresh();
          journal.refresh();
        }}
      >
        {t('Обновить')}
      </Button>
      <SectionText style={g.small}>
        {t(
          minimal
            ? 'Активность пользователей, IP-адреса, собеседники и статистика звонков в журнал не входят. Согласия доступны в отдельном реестре.'
            : 'Выгрузка содержит текущий список аккаунтов, действия администраторов, минутные измерения VPS и счётчики трафика за выбранный период. Пароли, коды и содержимое переписки в файл не входят.',
        )}
      </SectionText>
      {overview.data && <ServerFigures overview={overview.data} hours={hours} />}
      {journal.data && <ProtectionJournal journal={journal.data} />}
      <TransientNotice accessibilityRole="alert" style={g.error}>
        {t(overview.error || journal.error)}
      </TransientNotice>
    </>
  );
}
