/*
 * Shows the button that leads to the complaints and, below it, a card of the people with alerts.
 * The model is used for alerts alone, so the queue is never requested here; the alerts are looked
 * up at once and then again after each pause while the app is active. A failed look adds its error
 * and a button to repeat it, beside whatever alerts are already held.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ServerClient } from '@/net/api/client/server-client';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { alertCard } from './alert-card';
import { useAdminModeration } from './moderation-model';
import { personName } from './wording';

/**
 * `disabled` blocks both ways to open the page, but not the retry, which waits only for a running
 * request.
 */
type AdminModerationSummaryProps = { client: ServerClient; onOpen: () => void; disabled?: boolean };

/** The way to the complaints, and about whom there are many. */
export function AdminModerationSummary({ client, onOpen, disabled = false }: AdminModerationSummaryProps) {
  const { model, state } = useAdminModeration(client, true);
  const { authorized, alerts, alertsLoading, error } = state;
  return (
    <>
      <Button secondary disabled={disabled} onPress={onOpen}>
        {t('Жалобы на участников')}
      </Button>
      {authorized && alerts !== undefined && alerts.items.length > 0 && (
        <View style={[g.card, alertCard]}>
          <SectionText style={g.heading}>{t('Нужна проверка')}</SectionText>
          {alerts.items.map(({ target, authors }) => (
            <SectionText key={target.accountId ?? target.publicKey} style={g.body}>
              {`${personName(target)} · ${t('Разных авторов: {0}', [authors])}`}
            </SectionText>
          ))}
          <Button compact secondary disabled={disabled} onPress={onOpen}>
            {t('Все жалобы')}
          </Button>
        </View>
      )}
      {error !== '' && (
        <>
          <SectionText accessibilityRole="alert" style={g.small}>
            {t(error)}
          </SectionText>
          <Button compact secondary disabled={alertsLoading} onPress={() => void model.loadAlertsOnly()}>
            {t('Повторить загрузку')}
          </Button>
        </>
      )}
    </>
  );
}
