/*
 * Lets an administrator write a text, choose its audience, look at the recipients and then
 * confirm. The hook holds the draft, the preview and the sending; this page only draws them and
 * passes edits back. Without a preview the button asks the server for the recipients, and with one
 * the card offers to send or to go back to editing. After a failed send that leaves the letters
 * prepared, the same button repeats them.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { useAdminBack } from '../form/back-action';
import { AdminChoices, AdminField } from '../form/fields';
import { AdminFailure, AdminPageHead, AdminSuccess } from '../form/page-parts';
import type { AdminSectionProps } from '../section-props';
import { LONGEST_BROADCAST } from './announcement';
import { ADMIN_BROADCAST_UNAVAILABLE, ADMIN_BROADCAST_UNAVAILABLE_MESSAGE } from './availability';
import { useBroadcast } from './use-broadcast';

/** Writes to all users, or to those of one region or city. */
export function AdminBroadcast({ client, onBack, backRef }: AdminSectionProps) {
  const broadcast = useBroadcast(client);
  const { draft, preview, isBusy, isPrepared, failure, notice, edit } = broadcast;
  const { filter, text } = draft;
  // Once letters are sealed the draft must stay as it is, since a repeat sends those letters and
  // an edited text would no longer match them. The card's buttons look at `isBusy` alone, so
  // repeating and going back remain possible.
  const isLocked = isBusy || isPrepared;
  // Merges into the present filter, so other fields survive a change of scope: going from 'city'
  // to 'all' hides the region and city but keeps their values in the draft.
  const change = (changes: Partial<typeof filter>) => edit({ ...draft, filter: { ...filter, ...changes } });
  // Leaving counts as losing work when there is text or a prepared broadcast; a changed audience
  // alone does not count.
  const leave = useAdminBack(backRef, onBack, { dirty: text.trim() !== '' || isPrepared, busy: isBusy });
  // The region field shows for both 'region' and 'city', the city field for 'city' alone. An empty
  // list of recipients still shows its card with an explanation, but sending is disabled, as
  // `prepareBroadcast` throws when there is nobody to seal for.
  return (
    <>
      <AdminPageHead title="Сообщение пользователям" busy={isBusy} onLeave={leave} />
      <SectionText style={g.small}>
        {t(
          ADMIN_BROADCAST_UNAVAILABLE
            ? ADMIN_BROADCAST_UNAVAILABLE_MESSAGE
            : 'Сообщение придёт в персональный чат с администратором. Текст шифруется для каждого получателя. Недоставленные сообщения хранятся до 7 суток.',
        )}
      </SectionText>
      <AdminChoices
        label="Аудитория"
        value={filter.scope}
        options={[
          ['all', 'Все пользователи'],
          ['region', 'По региону'],
          ['city', 'По городу'],
        ]}
        disabled={isLocked}
        onChange={scope => change({ scope })}
      />
      {filter.scope !== 'all' && (
        <AdminField label="Регион" value={filter.region} disabled={isLocked} onChange={region => change({ region })} />
      )}
      {filter.scope === 'city' && (
        <AdminField label="Город" value={filter.city} disabled={isLocked} onChange={city => change({ city })} />
      )}
      <AdminField
        multiline
        label="Текст сообщения"
        value={text}
        limit={LONGEST_BROADCAST}
        disabled={isLocked}
        onChange={text => edit({ ...draft, text })}
      />
      {preview ? (
        <View style={g.card}>
          <SectionText accessibilityRole="header" style={g.heading}>
            {t('Получателей: {0}', [preview.recipients.length])}
          </SectionText>
          <SectionText style={g.small}>
            {preview.recipients.map(({ login }) => login).join(', ') || t('Нет пользователей с такой территорией.')}
          </SectionText>
          <SectionText style={g.body}>{text}</SectionText>
          <Button
            disabled={ADMIN_BROADCAST_UNAVAILABLE || isBusy || preview.recipients.length === 0}
            onPress={() => void broadcast.send()}
          >
            {t(isPrepared ? 'Повторить эту рассылку' : 'Подтвердить отправку')}
          </Button>
          <Button secondary disabled={isBusy} onPress={broadcast.reset}>
            {t('Изменить сообщение')}
          </Button>
        </View>
      ) : (
        <Button
          disabled={ADMIN_BROADCAST_UNAVAILABLE || isBusy || text.trim() === ''}
          onPress={() => void broadcast.check()}
        >
          {t('Проверить получателей')}
        </Button>
      )}
      <AdminFailure key={failure?.id} text={failure?.text ?? ''} />
      <AdminSuccess text={notice} />
    </>
  );
}
