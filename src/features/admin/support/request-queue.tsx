/*
 * Lists the people who wrote, narrowed by a waiting/all choice and a search, and opens a talk
 * through mailbox.select when one is pressed. The queue itself comes from the mailbox's state,
 * while the choice and the search are local and are lost when the component goes.
 */
import { useState } from 'react';
import { usePart } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminChoices, AdminField } from '../form/fields';
import { personName, queueLabel } from '../moderation/wording';
import type { AdminHelpOverview } from './help-records';
import type { SupportMailbox } from './support-mailbox';

/** Who has written, and who still waits for an answer. */
export function RequestQueue({ mailbox }: { mailbox: SupportMailbox }) {
  // select returns without effect in both of these cases, so the buttons are disabled for the same
  // ones.
  const { overview, isLocked } = usePart(mailbox, state => ({
    overview: state.overview,
    isLocked: state.sending || state.unconfirmed !== undefined,
  }));
  const [shown, setShown] = useState<'pending' | 'all'>('pending');
  const [search, setSearch] = useState('');
  const query = search.toLowerCase();
  // Stays undefined until an overview has come, so that the notice about an empty list isn't shown
  // while loading. An empty search matches everybody, as each string includes ''. With 'pending'
  // chosen, an entry whose pending is 0 is hidden even if its name matches.
  const entries = overview?.items.filter(
    ({ latest, pending, name, login }) =>
      latest && (shown === 'all' || pending > 0) && [name, login].some(text => text.toLowerCase().includes(query)),
  );
  return (
    <>
      {overview && <SectionText style={g.small}>{aboutAnswers(overview)}</SectionText>}
      <AdminChoices
        label="Очередь обращений"
        value={shown}
        options={[
          ['pending', 'Ожидают ответа'],
          ['all', 'Весь журнал'],
        ]}
        onChange={setShown}
      />
      <AdminField label="Найти обращение по имени или логину" value={search} onChange={setSearch} />
      {entries?.map(entry => (
        <Button
          key={entry.publicKey}
          secondary
          disabled={isLocked}
          onPress={() => void mailbox.select(entry.publicKey)}
        >
          {queueLabel(
            personName(entry),
            entry.pending > 0 ? t('Без ответа: {0}', [entry.pending]) : t('Ответ отправлен'),
          )}
        </Button>
      ))}
      {entries?.length === 0 && (
        <SectionText style={g.small}>
          {t(search ? 'Ничего не найдено' : shown === 'all' ? 'Обращений пока нет.' : 'Нет обращений без ответа.')}
        </SectionText>
      )}
    </>
  );
}

/**
 * Without an email the first sentence is dropped and the second says that support isn't set up;
 * without retentionDays the last one is dropped.
 */
function aboutAnswers({ email, retentionDays }: AdminHelpOverview): string {
  const parts = [
    email &&
      t('Когда кто-то пишет в поддержку, на {0} приходит письмо: не чаще раза в час и без текста обращения.', [email]),
    t(
      email === undefined
        ? 'Служба поддержки не настроена.'
        : 'Ответ отсюда приходит пользователю в чат «Служба поддержки».',
    ),
    retentionDays !== undefined && t('Журнал сообщений и ответов хранится {0} дней.', [retentionDays]),
  ];
  // Parts left out are undefined or false here: filtering them before the join keeps such words
  // and double spaces out of the text.
  return parts.filter(Boolean).join(' ');
}
